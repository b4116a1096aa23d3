// The service program as others see it: under the service manager, by hand, and asked for room by an installer.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "lifecycle/install_seal.h"
#include "lifecycle/installation_gate.h"
#include "lifecycle/orphans.h"
#include "lifecycle/system_files.h"
#include "platform/errors.h"
#include "platform/identity.h"
#include "platform/linux/service_records.h"
#include "platform/pipes.h"
#include "platform/processes.h"
#include "platform/service_manager.h"
#include "platform/sessions.h"
#include "state/state_folder.h"
#include "support/logind.h"
#include "support/run.h"
#include "support/scratch.h"
#include "support/soon.h"
#include "support/trust.h"

using namespace testing;
using namespace qz;
using namespace qz::platform;

namespace {

using test::soon;

// Runs the real programs that lie beside the test's own image. The platform's root and the state
// folder are moved into a scratch folder by variables, which the children inherit. The folder is
// declared first because the variables are made from its path.
struct ServiceProgram : Test {
    test::ScratchDir dir;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", dir.path()}, state{"QZ_CLIENT_DIR", dir / "state"},
        display{"DISPLAY", std::nullopt};
    const Path programs = own_image().parent_path();

    // The environment is taken at the moment of the launch, so a variable has to be set before it.
    // An absolute name replaces the folder of programs, which is how copies elsewhere are started.
    Launch program(const Path& name, std::vector<std::string> arguments = {}) {
        return {.program = programs / name,
                .arguments = std::move(arguments),
                .environment = own_environment(),
                .dies_with_us = true};
    }
    struct Run {
        Child child;
        Path output;
        // Its exit code and what it wrote.
        std::pair<int, std::string> end() {
            // Without an exit code the result is -1, which no test here expects, so a program that
            // hangs or is killed does not pass for one that ended by itself.
            EXPECT_TRUE(child.wait(20s));
            return {child.exit_code().value_or(-1), test::read_text(output)};
        }
    };
    Run run(std::vector<std::string> arguments) { return run(programs / "q-service", std::move(arguments)); }
    Run run(const Path& service, std::vector<std::string> arguments) {
        // Each run writes to a file of its own: two may be alive at once.
        static int runs = 0;
        const auto file = dir / ("output" + std::to_string(++runs));
        const Handle output(open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
        auto launch = program(service, std::move(arguments));
        launch.output = output.get();
        return {start(launch).value(), file};
    }
};

TEST_F(ServiceProgram, Says_why_it_does_not_run_by_hand) {
    const auto [code, text] = run({}).end();
    EXPECT_EQ(code, 1);
    // Only the ends of the message are compared; the reason between them comes from the system.
    EXPECT_THAT(
        text, AllOf(StartsWith("Служба не запущена диспетчером: "), EndsWith(". Для проверки: q-service --console\n")));
    const auto [refused, why] = run({"install"}).end();
    EXPECT_EQ(refused, 1);
    EXPECT_THAT(why, StartsWith("Отдельная команда q-service install отключена"));
}

TEST_F(ServiceProgram, Removes_nothing_unless_it_is_the_installed_one) {
    const auto installed = dir / "programs/Q-Zandrel/q-service";
    // The registered image is there but is not the program that is run, so neither the file nor
    // the registration may be touched.
    test::write_text(installed, "another build");
    ASSERT_TRUE(create_service("QService", {.command = '"' + installed.string() + '"'}));
    const auto [code, text] = run({"remove", "--quiet"}).end();
    EXPECT_EQ(code, 1);
    EXPECT_THAT(text, EndsWith("; установленный образ службы на месте; сиротское снятие не применяется\n"));
    EXPECT_EQ(test::read_text(installed), "another build");
    EXPECT_TRUE(service_config("QService"));
}

TEST_F(ServiceProgram, Runs_one_console_host_for_a_state_folder) {
    auto one = run({"--console"}), other = run({"--console"});
    ASSERT_TRUE(soon([&] { return one.child.ended() || other.child.ended(); }));
    // Both start at the same time and either may win; after the swap, one is the loser.
    if (other.child.ended()) std::swap(one, other);
    EXPECT_EQ(one.end(),
              std::pair(0, std::string("консольный хост Q-Zandrel уже запущен на этом каталоге состояния\n")));
    EXPECT_FALSE(other.child.ended());
}

struct Services : ServiceProgram {
    // The port comes from the process number, so that tests run side by side seldom share one:
    // process 12345 gets 22345, and the range is 20000 to 29999.
    test::ScratchVariable control{"QZ_CONTROL_ADDR", "127.0.0.1:1"},
        lan_port{"QZ_LAN_PORT", std::to_string(20000 + getpid() % 10000)};
    std::optional<Child> manager;

    // Returns only when the manager's pipe takes connections, so that what a test asks next finds
    // it at work.
    void start_manager() {
        manager = start(program("q-service-manager")).value();
        Loop loop;
        ASSERT_TRUE(soon([&] { return connect_pipe(loop, "Q-Zandrel-Services").has_value(); }));
    }
    void enrol(bool automatic = true) { enrol(automatic, programs / "q-service"); }
    void enrol(bool automatic, const Path& image) {
        ASSERT_TRUE(create_service(
            "QService", {.automatic = automatic, .command = '"' + image.string() + '"', .restart_after = {10, 10}}));
    }
    // Without their certificates and keys it runs, but never gets to serve anybody.
    void trust_servers() {
        for (const auto* file : {"control.cert.der", "relay.cert.der", "server.ed25519.pub"})
            test::write_text(dir / "state" / file, as_text(test::trust_file(file)));
    }
    // The pipe for programs stands for a service that has come up completely; the state running is
    // reached without it.
    static bool serves_programs() {
        Loop loop;
        return soon([&] { return connect_pipe(loop, "Q-Zandrel-Client").has_value(); });
    }
    // For a registered service only: for a missing one there is no status to take the value of.
    bool becomes(std::uint32_t state) {
        return soon([&] { return service_status("QService").value().state == state; });
    }
};

TEST_F(Services, A_registered_service_starts_stops_and_starts_again_after_a_crash) {
    trust_servers();
    enrol();
    EXPECT_EQ(service_status("QService")->state, service_stopped) << "no manager, no service";
    start_manager();
    ASSERT_TRUE(becomes(service_running));
    // Kept to tell the restarted process from the one about to be killed.
    const auto first = service_status("QService")->process;
    EXPECT_EQ(start_service("QService").error().code, 1056);

    ASSERT_TRUE(Process::hold(first)->kill());
    ASSERT_TRUE(soon([&] {
        const auto now = service_status("QService").value();
        // The state alone would not do: just after the kill the manager may still show the old
        // process as running.
        return now.state == service_running && now.process != first;
    }));

    ASSERT_TRUE(serves_programs());
    // Held before the stop, so that the wait below is for this very process and not for whatever
    // the status names later.
    const auto second = Process::hold(service_status("QService")->process).value();
    EXPECT_TRUE(stop_service("QService"));
    EXPECT_TRUE(second.wait(20s));
    EXPECT_TRUE(becomes(service_stopped));
    // Leaves time for a mistaken restart to show itself.
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(service_status("QService")->process, 0u) << "it was told to stop";
    EXPECT_EQ(stop_service("QService").error().code, service_not_running);
    EXPECT_TRUE(start_service("QService"));
    EXPECT_TRUE(becomes(service_running));
}

TEST_F(Services, One_that_cant_be_started_is_tried_again) {
    // Nothing lies at this path yet, so the first attempts to start it must fail.
    const auto image = dir / "service";
    enrol(true, image);
    start_manager();
    // The manager's log names the service once an attempt has failed. Only then is the program put
    // in place, and nobody asks for a start after that.
    ASSERT_TRUE(soon([&] { return test::read_text(dir / "state/logs/q-service-manager.log").contains("QService: "); }));
    copy_file(programs / "q-service", image);
    EXPECT_TRUE(becomes(service_running));
}

// As when something else on the PC has taken all memory or all handles.
TEST_F(Services, One_that_crashes_while_there_is_no_room_for_anything_starts_again) {
#if __has_feature(address_sanitizer)
    GTEST_SKIP() << "the sanitizer needs handles itself";
#endif
    enrol();
    start_manager();
    ASSERT_TRUE(becomes(service_running));
    const auto service = Process::hold(service_status("QService")->process).value();
    rlimit usual{};
    ASSERT_EQ(prlimit(pid_t(manager->id()), RLIMIT_NOFILE, nullptr, &usual), 0);
    // A soft limit of 0 lets the manager open nothing new while what it has open stays open. The
    // hard limit is left alone, so the usual one can be put back.
    const rlimit none{.rlim_cur = 0, .rlim_max = usual.rlim_max};
    ASSERT_EQ(prlimit(pid_t(manager->id()), RLIMIT_NOFILE, &none, nullptr), 0);
    ASSERT_TRUE(service.kill());
    // Long enough for the manager to notice the death and to try a restart while it can open
    // nothing.
    std::this_thread::sleep_for(1s);
    ASSERT_EQ(prlimit(pid_t(manager->id()), RLIMIT_NOFILE, &usual, nullptr), 0);
    EXPECT_TRUE(soon([&] {
        const auto now = service_status("QService").value();
        return now.state == service_running && now.process != service.id();
    }));
}

// Who hangs is ended by the manager: it answers where all its work is done.
TEST_F(Services, One_answers_its_manager_only_while_it_can_work) {
    Loop loop;
    // Here the test plays the manager. The pipe has to be open, and the variable that leads to it
    // set, before the service starts.
    auto manager = PipeServer::open(loop, manager_pipe, PipeUsers::administrators).value();
    const test::ScratchVariable named("QZ_SERVICE_CONTROL", manager_pipe);
    const auto service = start(program("q-service")).value();
    const auto wait = [&](auto task) { return test::drive(loop, within(20s, std::move(task))).value(); };
    auto pipe = wait(manager.accept()).value();
    // Holds what was read beyond the end of a line, so the same string has to go into each
    // read_line() on this pipe.
    std::string rest;
    // The service speaks first: it asks what to do and reports its status before any question is
    // put.
    EXPECT_EQ(wait(read_line(pipe, rest)), Json({{"do", "serve"}}));
    const auto begun = wait(read_line(pipe, rest));
    EXPECT_TRUE(begun.at("report").get<ServiceStatus>().controls & answers_questions);
    EXPECT_TRUE(wait(write_line(pipe, {{"control", ServiceLink::question}})));
    // The answer to a question is the last report again, unchanged.
    EXPECT_EQ(wait(read_line(pipe, rest)), begun);
}

// Without handles left it could start no service again.
TEST_F(Services, The_manager_hears_no_user_more_than_his_share) {
    start_manager();
    Loop loop;
    std::vector<Pipe> silent;
    // More connections than one user is allowed, none of which says a word.
    for (int i = 0; i < 40; ++i) silent.push_back(connect_pipe(loop, "Q-Zandrel-Services").value());
    const auto hung_up = [](Pipe& pipe) {
        char byte;
        // Zero means that the other side has closed. On an open pipe with nothing to read recv()
        // gives -1, and MSG_DONTWAIT keeps it from waiting.
        return recv(pipe.native_handle(), &byte, 1, MSG_DONTWAIT) == 0;
    };
    // It is the latest that is turned away, not those who came before.
    EXPECT_TRUE(soon([&] { return hung_up(silent.back()); }));
    EXPECT_FALSE(hung_up(silent.front())) << "there is still time to say something";
}

TEST_F(Services, The_state_folder_keeps_what_was_in_it_before_the_first_protected_start) {
    const auto folder = dir / "state", log = folder / "logs/q-service.log";
    test::write_text(folder / "control.cert.der", "the server's");
    enrol();
    start_manager();
    ASSERT_TRUE(becomes(service_running));
    ASSERT_TRUE(soon([&] { return !test::read_text(log).empty(); })) << "its first line comes before anything else";
    ASSERT_TRUE(stop_service("QService"));
    ASSERT_TRUE(becomes(service_stopped));

    // The test's own process passes for the local system during this one call, to take the folder
    // over as a protected start would. What the unprotected run left has to survive it.
    pretend_local_system(true);
    EXPECT_TRUE(host_steps::prepare_state_dir(folder, true));
    pretend_local_system(false);
    EXPECT_EQ(test::read_text(folder / "control.cert.der"), "the server's");
    EXPECT_THAT(test::read_text(log), HasSubstr("служба запущена"));
}

TEST_F(Services, A_removed_service_goes_once_it_has_stopped) {
    EXPECT_EQ(service_status("QService").error().code, service_missing);
    enrol(false);
    // The name alone decides, whatever the new configuration says.
    EXPECT_EQ(create_service("QService", {}).error().code, service_exists);
    start_manager();
    EXPECT_EQ(service_status("QService")->state, service_stopped) << "it does not start by itself";
    ASSERT_TRUE(start_service("QService"));
    ASSERT_TRUE(becomes(service_running));
    EXPECT_TRUE(remove_service("QService"));
    // While its process runs, a removed service stays in the records as doomed; the stop below
    // lets the manager finish the removal.
    EXPECT_EQ(service_config("QService").error().code, service_doomed);
    EXPECT_TRUE(stop_service("QService"));
    EXPECT_TRUE(soon([&] { return service_config("QService").error().code == service_missing; }));
}

TEST_F(Services, A_removed_service_can_be_forgotten_when_its_manager_crashed_first) {
    enrol();
    start_manager();
    ASSERT_TRUE(becomes(service_running));
    ASSERT_TRUE(remove_service("QService"));
    ASSERT_TRUE(manager->kill());
    // The manager has to be gone for certain, or it could finish the removal itself and the test
    // would show nothing.
    ASSERT_TRUE(manager->wait(20s));
    EXPECT_EQ(service_config("QService").error().code, service_doomed);
    // With no manager left to do it, a second removal takes the doomed entry out directly.
    EXPECT_TRUE(remove_service("QService"));
    EXPECT_EQ(service_config("QService").error().code, service_missing);
}

TEST_F(Services, One_whose_program_was_deleted_is_an_orphan_once_it_has_stopped) {
    const auto folder = dir / "programs/Q-Zandrel", image = folder / "q-service";
    create_directories(folder);
    copy_file(programs / "q-service", image);
    enrol(true, image);
    start_manager();
    ASSERT_TRUE(becomes(service_running));
    // On Linux a running program outlives its file, so the service goes on with no image at its
    // path.
    std::filesystem::remove(image);
    EXPECT_EQ(lifecycle::find_orphans(folder).error().text,
              "QService: служба не подтверждена остановленной; сиротское снятие запрещено");
    const std::vector<std::string> orphans{"QService"};
    // Checked again at the removal itself, for a service may have started since it was found to be
    // an orphan.
    EXPECT_THAT(lifecycle::remove_orphans(orphans).error().text, HasSubstr("запущена в окне снятия"));

    ASSERT_TRUE(stop_service("QService"));
    // Waits for the process to be gone, which is what the search for orphans goes by.
    ASSERT_TRUE(soon([&] { return service_status("QService")->process == 0; }));
    EXPECT_EQ(lifecycle::find_orphans(folder), orphans);
    EXPECT_TRUE(lifecycle::remove_orphans(orphans));
    EXPECT_EQ(service_config("QService").error().code, service_missing);
}

TEST_F(Services, A_manager_that_ends_takes_its_services_along) {
    enrol();
    start_manager();
    ASSERT_TRUE(becomes(service_running));
    const auto service = Process::hold(service_status("QService")->process).value();
    // SIGTERM asks the manager to end in order, unlike the kill() of the tests above. The service
    // is not waited for afterwards: it must already have ended when the manager does.
    kill(manager->id(), SIGTERM);
    EXPECT_TRUE(manager->wait(20s));
    EXPECT_TRUE(service.ended()) << "stopped in order before";
}

TEST_F(Services, The_manager_says_when_it_is_ready_and_follows_who_is_at_the_screen) {
    test::Logind logind;
    const auto ready = dir / "ready";
    // The test takes the place of systemd. Its socket has to be bound before the manager starts,
    // since a datagram to a missing one is lost.
    const Handle says(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    // One byte less than there is room for, so that the path keeps its closing zero.
    ready.native().copy(address.sun_path, sizeof address.sun_path - 1);
    ASSERT_EQ(bind(says.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    {
        // Set only for this start, so that programs started later do not inherit it.
        const test::ScratchVariable notify("NOTIFY_SOCKET", ready);
        manager = start(program("q-service-manager")).value();
    }
    char text[64] = {};
    ASSERT_GT(recv(says.get(), text, sizeof text - 1, 0), 0);
    // The watchdog's time is in microseconds: 20000000 is 20 s.
    EXPECT_STREQ(text, "READY=1\nWATCHDOG=1\nWATCHDOG_USEC=20000000");
    Loop loop;
    // Tried once, without soon(): whoever has said that he is ready must already take connections.
    EXPECT_TRUE(connect_pipe(loop, "Q-Zandrel-Services"));

    logind.sign_in("9", geteuid(), "anna");
    // A sleeping process with chosen variables stands in for a desktop, which the manager knows by
    // the environment of the programs that run in it.
    const auto program_with = [&](std::vector<std::string> environment) {
        return start({.program = "/bin/sleep",
                      .arguments = {"60"},
                      .environment = std::move(environment),
                      .dies_with_us = true})
            .value();
    };
    const auto desktop = [&](const char* session, const char* display) {
        return program_with({std::string("XDG_SESSION_ID=") + session, std::string("DISPLAY=") + display});
    };
    // By this user's last desktop. With all that can be known, it stands out among whatever else runs here.
    const auto left_over = program_with({"DISPLAY=:78", "XAUTHORITY=/x", "WAYLAND_DISPLAY=x", "XDG_RUNTIME_DIR=/x",
                                         "DBUS_SESSION_BUS_ADDRESS=x", "PULSE_SERVER=x", "PULSE_COOKIE=x",
                                         "XDG_CURRENT_DESKTOP=x", "XDG_SESSION_TYPE=x", "LANG=C", "LC_ALL=C"});
    // Before any process names a session, the left-over one is the best to be found. Waiting for
    // it here proves that the later ones take its place.
    ASSERT_TRUE(soon([] { return console_session() && console_session()->display() == ":78"; }));
    const auto annas = desktop("9", ":79"), boriss = desktop("c10", ":80");
    // Compares what matters to users of the table and polls, since the manager hears of changes a
    // little later.
    const auto at_screen = [&](Session expected) {
        return soon([&] {
            const auto now = console_session();
            return now && now->id == expected.id && now->display() == expected.display() &&
                   now->user == expected.user && now->locked == expected.locked;
        });
    };
    Session anna{.id = 9, .user = geteuid(), .environment = {{"DISPLAY", ":79"}}};
    EXPECT_TRUE(at_screen(anna));
    logind.lock("9", true);
    anna.locked = true;
    EXPECT_TRUE(at_screen(anna));
    logind.sign_in("c10", geteuid(), "boris");
    // A session named with a c gets the highest bit, so that c10 becomes 2147483658 and is not
    // mistaken for session 10.
    EXPECT_TRUE(at_screen({.id = 1u << 31 | 10, .user = geteuid(), .environment = {{"DISPLAY", ":80"}}}));
    // Who is not at the screen stays in the list.
    EXPECT_EQ(sessions().size(), 2u);
    logind.bring_to_screen("9");
    EXPECT_TRUE(at_screen(anna));
    logind.sign_in_to_text_console("11", geteuid(), "anna");
    // The same user at a text console has a session without a display, even though the desktop of
    // session 9 still runs.
    EXPECT_TRUE(at_screen({.id = 11, .user = geteuid()})) << "her desktop is out of sight";
    logind.sign_out("11");
    logind.sign_out("9");
    // Only the session c10 is left, and nobody has brought it to the screen.
    EXPECT_TRUE(soon([] { return !console_session() && sessions().size() == 1; }));

    kill(manager->id(), SIGTERM);
    ASSERT_TRUE(manager->wait(20s));
    // With the manager gone, the answer comes from the asking process's own environment.
    test::ScratchVariable own("DISPLAY", ":81");
    EXPECT_EQ(console_session()->display(), ":81") << "nobody keeps the table any more";
}

TEST_F(Services, An_installer_is_told_yes_and_then_the_service_stops) {
    trust_servers();
    enrol();
    start_manager();
    // Asked only once the service is fully up, so that it is there to answer.
    ASSERT_TRUE(serves_programs());
    const auto service = Process::hold(service_status("QService")->process).value();
    EXPECT_EQ(lifecycle::request_install_seal(service), lifecycle::Seal::yielded);
    EXPECT_TRUE(service.wait(20s));
    std::this_thread::sleep_for(50ms);
    // The service ended by its own decision, and the manager may not take that for a crash,
    // although enrol() asked for restarts.
    EXPECT_EQ(service_status("QService")->process, 0u) << "it made room: nobody starts it again";
}

TEST_F(Services, One_that_an_earlier_installation_left_makes_room_for_the_next) {
    const auto image = dir / "programs/Q-Zandrel/qzandrel-service";
    create_directories(image.parent_path());
    copy_file(programs / "q-service", image);
    // Registered under another name than the one the program uses for itself, and with a restart
    // after a crash, which must not bring it back.
    ASSERT_TRUE(create_service("QZandrelService", {.command = '"' + image.string() + '"', .restart_after = {10}}));
    start_manager();
    Loop loop;
    const auto old = [] { return service_status("QZandrelService").value().process; };
    // The old service can be asked to leave only once its own barrier pipe, named by its process
    // number, is open.
    ASSERT_TRUE(soon([&] { return old() && connect_pipe(loop, lifecycle::barrier_pipe(old())); }));
    // Kept in a variable: the new host has to stay while its log is read.
    const auto next = run({"--console"});
    EXPECT_TRUE(soon([&] { return test::read_text(dir / "state/logs/q-service.log").contains("завершено 1, не"); }));
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(old(), 0u);
}

// A whole installation in the scratch folder, with the service and its manager running from there.
// Tests start from a running service, and removal has to deal with programs that are in use.
struct Installed : Services {
    const Path folder = dir / "programs/Q-Zandrel", menu = lifecycle::place_of(lifecycle::SystemFile::client_menu),
               autostart = lifecycle::place_of(lifecycle::SystemFile::autostart);

    void SetUp() override {
        if (geteuid() != 0) GTEST_SKIP() << "only root's folders count as the machine's";
        create_directories(folder);
        for (const auto* name : {"q-service", "q-service-manager"}) copy_file(programs / name, folder / name);
        // Copies of sleep take the places of the window and the clipboard keeper: they can be
        // started from the installed folder and stay until somebody ends them.
        for (const auto* name : {"q-zandrel-client", "q-clipboard-keeper"}) copy_file("/bin/sleep", folder / name);
        for (const auto& entry : {menu, autostart}) test::write_text(entry, "[Desktop Entry]");
        enrol(true, folder / "q-service");
        // From the installed folder and not by start_manager(), which would run the one beside the
        // test.
        manager = start(program(folder / "q-service-manager")).value();
        ASSERT_TRUE(becomes(service_running));
    }
    Run remove() { return run(folder / "q-service", {"remove", "--quiet"}); }
    void expect_nothing_left() {
        EXPECT_FALSE(std::filesystem::exists(menu) || std::filesystem::exists(autostart));
        EXPECT_EQ(service_config("QService").error().code, service_missing);
        EXPECT_TRUE(manager->ended());
    }
};

TEST_F(Installed, The_product_is_removed_whole_or_can_be_removed_again) {
    const auto window = start(program(folder / "q-zandrel-client", {"60"})).value(),
               keeper = start(program(folder / "q-clipboard-keeper", {"60"})).value();
    std::filesystem::remove(autostart);
    // The autostart entry becomes a folder with something in it, which cannot be deleted as a
    // file. The removal stops there, with its work half done.
    test::write_text(autostart / "in the way", "");
    const auto [code, text] = remove().end();
    EXPECT_EQ(code, 1);
    EXPECT_THAT(text, StartsWith(autostart.native()));
    EXPECT_TRUE(window.ended() && keeper.ended());
    EXPECT_TRUE(std::filesystem::exists(menu) && std::filesystem::exists(folder / "q-service"))
        << "with these it can be repeated";

    remove_all(autostart);
    copy_file("/bin/sleep", folder / "q-zandrel-client");  // installed anew meanwhile
    // A record of the earlier attempt that cannot be read must not stand in the way of the next.
    test::write_text(dir / "state/uninstall-removal.v1.json", "{damaged");
    EXPECT_EQ(remove().end(), std::pair(0, std::string()));
    expect_nothing_left();
    EXPECT_THAT(test::names_in(folder), IsEmpty());
}

TEST_F(Installed, A_removal_that_is_killed_again_and_again_still_comes_to_its_end) {
    // Each round gets 5 ms more than the last: 1, 6, 11 and so on. The kills thus fall at ever
    // later steps, and each run begins with what the one before left behind.
    for (auto patience = 1ms; std::filesystem::exists(folder / "q-service"); patience += 5ms) {
        const auto removal = remove();
        if (!removal.child.wait(patience)) (void)removal.child.kill();
        // The killed one must be gone before the next begins, or two would work on the same
        // folder.
        ASSERT_TRUE(removal.child.wait(20s));
    }
    expect_nothing_left();
    // The lock's file may stay after a kill; an empty folder passes as well.
    EXPECT_THAT(test::names_in(folder), Each(".qz-install.lock"));
}

TEST_F(Installed, Nothing_is_removed_while_an_installer_is_at_work) {
    // Held to the end of the test, as by an installer that is still copying.
    const auto installer = lifecycle::take_install_lock(folder);
    const auto [code, text] = remove().end();
    EXPECT_EQ(code, 1);
    EXPECT_THAT(text, StartsWith("установка уже выполняется"));
    // The refusal has to come before the first step: both entries are there and the service has
    // not even been stopped.
    EXPECT_TRUE(std::filesystem::exists(menu) && std::filesystem::exists(autostart) && becomes(service_running));
    // Nothing was removed, so the test itself stops the service and then its manager.
    EXPECT_TRUE(stop_service("QService"));
    kill(manager->id(), SIGTERM);
    EXPECT_TRUE(manager->wait(20s));
}

}  // namespace
