// Two PCs of one network, each with its own service program, without any server.
#include <gmock/gmock.h>

#include <boost/asio/write.hpp>
#include <random>

#include "proto/describe.h"
#include "support/service.h"

using namespace testing;
using namespace qz;

namespace {

namespace input = proto::input;

// The texts of notices and problems, also of those about one session.
bool says(const ServiceEvent& event, std::string_view text) {
    if (const auto* scoped = std::get_if<event::Scoped>(&event)) return says(*scoped->event, text);
    const auto* notice = std::get_if<event::Notice>(&event);
    const auto* problem = std::get_if<event::Problem>(&event);
    return (notice && notice->text.contains(text)) || (problem && problem->text.contains(text));
}
bool told(test::Window& window, std::string_view text) {
    return window.wait([&](const ServiceEvent& event) { return says(event, text); }).has_value();
}

bool nearly(std::uint32_t seen, std::uint32_t colour) {
    for (int shift : {0, 8, 16})
        if (std::abs(int(seen >> shift & 255) - int(colour >> shift & 255)) > 24) return false;
    return true;
}
// Whether the specialist comes to see the colour in the middle of the other screen.
bool sees(test::Window& window, std::uint32_t colour) {
    for (int i = 0; i < 50; ++i) {
        const auto picture = window.wait_picture();
        if (!picture) return false;
        const std::size_t middle = picture->height / 2 * picture->width + picture->width / 2;
        if (nearly(load_le<std::uint32_t>(picture->pixels->data() + 4 * middle) & 0xffffff, colour)) return true;
    }
    return false;
}

// The next event of this kind that a program on that screen gets.
template <class Event>
std::optional<Event> next_event(test::Visitor& program, int type) {
    for (int i = 0; i < 1000; ++i, std::this_thread::sleep_for(10ms))
        while (auto* event = xcb_poll_for_event(program)) {
            const auto copy = *reinterpret_cast<Event*>(event);
            free(event);
            if ((copy.response_type & 127) == type) return copy;
        }
    return {};
}

// How many files and threads the services of this test have.
std::size_t in_use() {
    std::size_t count = 0;
    for (const auto& process : platform::processes()) {
        if (process.parent != std::uint32_t(getpid()) || !process.name.starts_with("q-service")) continue;
        for (const char* kind : {"fd", "task"})
            count += test::names_in(fmt::format("/proc/{}/{}", process.id, kind)).size();
    }
    return count;
}

TEST(LanSession, ProgramsThatComeAndGoDisturbNobody) {
    test::Service pc, specialist;
    const auto person = pc.window(WindowRole::Client), admin = specialist.window(WindowRole::Admin);
    const auto screen = pc.visit();
    screen->fill(0, 0, 800, 600, 0xd02020);
    person->send(command::SetAccessPassword{SecretText("open sesame")});
    ASSERT_TRUE(told(*person, "Пароль доступа задан"));
    admin->send(command::Connect{fmt::format("127.0.0.1:{}", pc.lan_port)});
    const auto open = admin->wait<event::SeatStatus>([](const auto& status) { return status.needs_password; });
    ASSERT_TRUE(open);
    admin->send(command::Access{open->session, SecretText("open sesame")});
    ASSERT_TRUE(sees(*admin, 0xd02020));

    const auto steady = specialist.window(WindowRole::Client);
    ASSERT_TRUE(steady->wait<event::IdleLimit>());
    const auto before = in_use();
    const auto ready = test::read_text(specialist.folder / "output");
    const asio::ip::tcp::endpoint door(asio::ip::address_v4::loopback(),
                                       std::uint16_t(std::atoi(ready.substr(ready.rfind(':') + 1).c_str())));
    Loop loop;
    std::mt19937 random(1);
    std::vector<std::unique_ptr<test::Window>> others;
    std::deque<asio::ip::tcp::socket> rude;  // they speak no language that the service knows, and stay
    for (int i = 0; i < 200; ++i) {
        if (random() % 3) {
            others.push_back(specialist.window(WindowRole(random() % 2)));
        } else {
            rude.emplace_back(loop).connect(door);
            std::string noise(random() % 100, ' ');
            for (char& c : noise) c = char(random());
            boost::system::error_code ignored;
            asio::write(rude.back(), asio::buffer(noise), ignored);
        }
        if (others.size() > random() % 20) others.erase(others.begin() + random() % others.size());
        steady->send(command::SetIdleLimit{std::uint8_t(i)});
    }
    for (int i = 0; i < 200; ++i) ASSERT_EQ(steady->wait<event::IdleLimit>().value().minutes, i);
    screen->fill(0, 0, 800, 600, 0x2030d0);
    EXPECT_TRUE(sees(*admin, 0x2030d0));

    others.clear();
    rude.clear();
    for (int i = 0; i < 1000 && in_use() > before + 10; ++i) std::this_thread::sleep_for(10ms);
    EXPECT_LE(in_use(), before + 10);
}

TEST(LanSession, ASpecialistWorksOnAnotherPc) {
    test::Service pc, specialist;
    const auto person = pc.window(WindowRole::Client), admin = specialist.window(WindowRole::Admin);
    const auto screen = pc.visit();
    screen->window(0, 0, 800, 600, 0xd02020,
                   XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE);

    admin->send(command::Connect{fmt::format("127.0.0.1:{}", pc.lan_port)});
    ASSERT_TRUE(told(*admin, "на том ПК не задан пароль доступа"));
    ASSERT_TRUE(told(*person, "отклонён запрос: пароль доступа не задан"));

    person->send(command::SetAccessPassword{SecretText("open sesame")});
    ASSERT_TRUE(told(*person, "Пароль доступа задан"));
    admin->send(command::Connect{fmt::format("127.0.0.1:{}", pc.lan_port)});
    const auto open = admin->wait<event::SeatStatus>([](const auto& status) { return status.needs_password; });
    ASSERT_TRUE(open);
    const auto code = open->text.substr(open->text.rfind(' ') + 1);
    EXPECT_TRUE(told(*person, "Код сверки " + code));

    admin->send(command::Access{open->session, SecretText("open barley")});
    EXPECT_TRUE(told(*admin, "Неверный пароль доступа"));
    EXPECT_FALSE(admin->wait_picture(300ms));
    admin->send(command::Access{open->session, SecretText("open sesame")});
    EXPECT_TRUE(sees(*admin, 0xd02020));
    screen->window(0, 0, 800, 600, 0x2030d0, XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_KEY_PRESS);
    EXPECT_TRUE(sees(*admin, 0x2030d0));

    admin->send(command::Input{input::Button{1, true, 65535 / 4, 65535 / 2}});
    admin->send(command::Input{input::Button{1, false, 65535 / 4, 65535 / 2}});
    const auto click = next_event<xcb_button_press_event_t>(*screen, XCB_BUTTON_PRESS);
    ASSERT_TRUE(click);
    EXPECT_NEAR(click->root_x, 200, 1);
    EXPECT_NEAR(click->root_y, 300, 1);
    admin->send(command::Input{input::Key{'A', true}});
    admin->send(command::Input{input::Key{'A', false}});
    EXPECT_TRUE(next_event<xcb_key_press_event_t>(*screen, XCB_KEY_PRESS));

    admin->send(command::Hangup{open->session});
    EXPECT_TRUE(admin->wait<event::SessionClosed>());
    EXPECT_TRUE(told(*person, "Сеанс закрыт"));
    EXPECT_TRUE(person->wait<event::LiveSessions>([](const auto& live) { return live.sessions.empty(); }));
}

}  // namespace
