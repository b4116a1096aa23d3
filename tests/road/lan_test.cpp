// Two PCs of one network without any server: how they meet, and what disturbs them.
#include <gmock/gmock.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/write.hpp>
#include <deque>
#include <random>

#include "lan/messages.h"
#include "link/datagram_socket.h"
#include "road/people.h"

using namespace testing;
using namespace qz;
using test::told;

namespace {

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

TEST(Lan, ProgramsThatComeAndGoDisturbNobody) {
    test::People pcs(test::Road::lan);
    pcs.connect();

    const auto& specialist = pcs.specialist;
    const auto steady = specialist.window(Role::Client);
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
            others.push_back(specialist.window(Role(1 + random() % 2)));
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
    pcs.show(0x2030d0);
    EXPECT_TRUE(pcs.sees(0x2030d0));

    others.clear();
    rude.clear();
    EXPECT_TRUE(test::soon([&] { return in_use() <= before + 10; })) << in_use() << " after " << before;
}

// Somebody else on the network, who sends the PC all that he can forge about a session while that goes on.
class Stranger {
public:
    Stranger(std::uint16_t port, const std::string& session)
        : thread_([=](std::stop_token over) {
              Loop loop;
              link::UdpSocket socket(loop, {asio::ip::make_address("127.0.0.2"), 0});
              const link::Endpoint pc(asio::ip::make_address("127.0.0.1"), port);
              const lan::LanMsg forged[] = {lan::DiscoverV2{},          lan::CommitRequest{session, {}, {}, "Me"},
                                            lan::Reveal{session, {}},   lan::CheckCode{session, 123456},
                                            lan::Refuse{session, "no"}, lan::CommitRequest{"lan-0001", {}, {}, "Me"}};
              for (boost::system::error_code ignored; !over.stop_requested(); std::this_thread::sleep_for(1ms))
                  for (const auto& message : forged) socket.send_to(asio::buffer(lan::encode(message)), pc, 0, ignored);
          }) {}

private:
    std::jthread thread_;
};

TEST(Lan, AStrangerDisturbsNoSession) {
    test::People pcs(test::Road::lan);
    pcs.set_password("open sesame");
    const auto session = pcs.dial().session;
    const Stranger stranger(pcs.pc.lan_port, session);
    pcs.admin->send(command::Access{session, SecretText("open sesame")});
    for (const std::uint32_t colour : {0xd02020, 0x2030d0, 0x20c040}) {
        pcs.show(colour);
        EXPECT_TRUE(pcs.sees(colour));
    }
    pcs.admin->send(command::Hangup{session});
    EXPECT_TRUE(pcs.admin->wait<event::SessionClosed>());
    EXPECT_TRUE(told(*pcs.person, "Сеанс закрыт"));
}

TEST(Lan, APcThatStartedAnewCanBeDialledAtOnce) {
    test::TwoServices pcs;
    pcs.connect();
    pcs.pc.kill();
    pcs.pc.start();
    EXPECT_TRUE(test::soon(
        [&] {
            pcs.admin->send(command::Connect{pcs.address()});
            return pcs.admin->wait<event::SeatStatus>([](const auto& status) { return status.needs_password; }, 1s)
                .has_value();
        },
        8s));
}

TEST(Lan, AServiceThatIsStoppedKeepsWhatWasSaidAndDone) {
    test::TwoServices pcs;
    pcs.connect();
    pcs.admin->send(command::ChatSend{"Добрый день"});
    ASSERT_TRUE(pcs.person->wait<event::Chat>());
    ASSERT_TRUE(pcs.pc.stop());
    std::string kept;
    for (const auto& file : std::filesystem::directory_iterator(pcs.pc.folder / "state/sessions"))
        kept += test::read_text(file.path());
    EXPECT_THAT(kept, AllOf(HasSubstr("Собеседник: Добрый день"), HasSubstr("Завершён: ")));
}

TEST(Lan, PcsOfOneNetworkFindEachOther) {
    const auto network = test::cabled_networks();
    if (!network) GTEST_SKIP() << "this system allows no networks of one's own";
    test::Service pc(&network->at(0)), specialist(&network->at(1));
    const auto person = pc.window(Role::Client), admin = specialist.window(Role::Admin);
    pc.visit()->fill(0, 0, 800, 600, 0x20a020);

    admin->send(command::DiscoverLan{});
    const auto found = admin->wait<event::LanHosts>();
    ASSERT_TRUE(found);
    ASSERT_EQ(found->hosts.size(), 1u);
    EXPECT_EQ(found->hosts[0].address, "10.77.0.1:47230");

    person->send(command::SetAccessPassword{SecretText("open sesame")});
    ASSERT_TRUE(told(*person, "Пароль доступа задан"));
    test::enter(*admin, found->hosts[0].address);
    EXPECT_TRUE(test::sees(*admin, 0x20a020));
}

}  // namespace
