// What the window of the person at a PC knows of the specialists who call, through real services.
#include "desktop/link/window_link.h"

#include <gtest/gtest.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/write.hpp>

#include "channel/frame_stream.h"
#include "channel/program/service_link.h"
#include "proto/pc_number.h"
#include "proto/policy.h"
#include "support/road.h"

using namespace qz;
using desktop::WindowLink;
using desktop::WindowState;

namespace {

struct WindowLinkTest : testing::Test {
    test::TwoServices pcs{test::Road::relay};
    const Endpoint service = pcs.pc.endpoint(Role::Client);
    const test::ScratchVariable address{"QZ_LOCAL_ADDR", service.tcp},
        pass{"QZ_LOCAL_TOKEN", pcs.pc.folder / "state" / "gate"};
    std::atomic<int> changes = 0;
    WindowLink link{[this] { ++changes; }};

    bool becomes(const std::function<bool(const WindowState&)>& wanted) {
        return test::soon([&] { return wanted(link.state()); });
    }
    const std::string specialist = proto::digits_of(pcs.specialist.number());
    // The specialist calls; the id of his request.
    std::string request() {
        pcs.admin->send(command::Connect{pcs.address()});
        EXPECT_TRUE(becomes([](const auto& state) { return state.linked && state.requests.size() == 1; }));
        return link.state().requests.at(0).id;
    }
};

TEST_F(WindowLinkTest, FollowsASpecialistFromHisRequestToTheEnd) {
    const auto id = request();
    EXPECT_EQ(link.state().requests[0].number, specialist);
    EXPECT_TRUE(link.answer(command::ConsentMask{id, true, proto::policy::view}));
    EXPECT_FALSE(link.answer(command::ConsentMask{id, true, 15}));  // it has gone
    ASSERT_TRUE(becomes([&](const auto& state) {
        return state.sessions.size() == 1 && state.sessions[0].number == specialist && state.check_codes.contains(id);
    }));
    const auto session = link.state().sessions[0];
    EXPECT_EQ(session.id, id);
    EXPECT_EQ(session.rights, proto::policy::view);
    ASSERT_TRUE(pcs.admin->wait_picture());  // before his road is open nothing that he says leaves his PC
    pcs.admin->send(command::SetRecordingNotice{true});
    EXPECT_TRUE(becomes([](const auto& state) { return state.recorded; }));
    const auto before = changes.load();
    pcs.admin->send(command::Hangup{id});
    EXPECT_TRUE(becomes([](const auto& state) { return state.session_ended && !state.recorded; }));
    EXPECT_GT(changes, before);
}

TEST_F(WindowLinkTest, ARequestGoesWithWhoMadeIt) {
    pcs.admin->send(command::Hangup{request()});
    EXPECT_TRUE(becomes([](const auto& state) { return state.requests.empty(); }));
}

TEST_F(WindowLinkTest, DeclinesWhatNobodyAnswers) {
    request();
    advance_clock(59s);
    link.look_now();  // its timers know nothing of the moved clock
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(link.state().requests.size(), 1u);
    advance_clock(1s);
    link.look_now();
    EXPECT_TRUE(becomes([](const auto& state) { return state.requests.empty(); }));
    EXPECT_TRUE(test::told(*pcs.person, "Отказано"));
}

TEST_F(WindowLinkTest, SaysWhatCouldNotBeSent) {
    const auto id = request();
    pcs.pc.kill();
    ASSERT_TRUE(becomes([](const auto& state) { return !state.linked; }));
    EXPECT_FALSE(link.answer(command::ConsentAnswer{id, true, 0}));
    EXPECT_FALSE(link.send_if_linked(command::SetLockOnEnd{true}));
    EXPECT_EQ(link.state().requests.size(), 1u);
    EXPECT_EQ(link.state().link_text, "Восстанавливаем связь со службой…");
}

// Both know the greeting; what follows is new.
TEST(WindowLinkTo, AServiceOfAnotherVersionSaysSoAndAsksLessAndLess) {
    Loop loop;
    asio::ip::tcp::acceptor service(loop, {asio::ip::address_v4::loopback(), 0});
    const test::ScratchDir folder;
    test::write_text(folder / "gate", std::string(32, 'g'));
    const test::ScratchVariable address{"QZ_LOCAL_ADDR", fmt::format("127.0.0.1:{}", service.local_endpoint().port())},
        pass{"QZ_LOCAL_TOKEN", folder / "gate"};
    WindowLink link{[] {}};
    const auto meet = [&] {
        auto connection = service.accept();
        asio::write(connection, asio::buffer(pack_frame(ServiceEvent(event::Ready{"123456789", false, ""})).value()));
        asio::write(connection, asio::buffer(std::string_view("\x03\0\0\0\xfb\xff\x7f", 7)));
        ByteArray<64> hello;
        boost::system::error_code hung_up;
        while (!hung_up) connection.read_some(asio::buffer(hello), hung_up);
        return std::chrono::steady_clock::now();
    };
    const auto first = meet();
    EXPECT_TRUE(test::soon([&] { return link.state().link_text == ServiceLink::other_version; }));
    const auto second = meet();
    EXPECT_GT(second - first, 900ms);
    EXPECT_GT(meet() - second, 1800ms);
}

}  // namespace
