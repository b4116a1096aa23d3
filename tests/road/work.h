// What a specialist does on another PC, checked by what its person sees and gets.
#pragma once
#include "road/people.h"

namespace qz::test {

inline void sees_points_and_types(Window& admin, PersonsScreen& screen) {
    namespace input = proto::input;
    screen.show(0xd02020);
    ASSERT_TRUE(sees(admin, 0xd02020));
    // A second colour shows that the picture follows the screen and was not sent just once.
    screen.show(0x2030d0);
    EXPECT_TRUE(sees(admin, 0x2030d0));
    // Positions run from 0 to 65535 across the screen, whatever its size. 65535 / 4 is 16383,
    // which on a screen 1920 wide gives 479.98 and not exactly 480, hence the tolerance of 1
    // below.
    admin.send(command::Input{input::Button{1, true, 65535 / 4, 65535 / 2}});
    admin.send(command::Input{input::Button{1, false, 65535 / 4, 65535 / 2}});
    const auto click = screen.next_event<xcb_button_press_event_t>(XCB_BUTTON_PRESS);
    ASSERT_TRUE(click);
    EXPECT_NEAR(click->root_x, screen.width / 4, 1);
    EXPECT_NEAR(click->root_y, screen.height / 2, 1);
    admin.send(command::Input{input::Key{'A', true}});
    admin.send(command::Input{input::Key{'A', false}});
    EXPECT_TRUE(screen.next_event<xcb_key_press_event_t>(XCB_KEY_PRESS));
    EXPECT_TRUE(screen.next_event<xcb_key_release_event_t>(XCB_KEY_RELEASE));
}

inline void copies_text(const Service& specialist, const PersonsScreen& screen) {
    const auto here = specialist.clipboard(), there = screen.clipboard();
    // The two directions use different texts, so what the first leaves behind can't pass for the
    // second.
    EXPECT_TRUE(text_passes(*here, *there, "от специалиста"));
    EXPECT_TRUE(text_passes(*there, *here, "от человека"));
}

// `received`: what the file of this name holds at the PC.
inline void sends_file(Window& admin, const Service& specialist, const auto& received) {
    // Each line holds its own offset: "строка 0" takes 15 bytes with its line break, so "строка
    // 15" follows. No two lines are alike, and a lost, repeated or misplaced piece shows in the
    // comparison.
    std::string content;
    while (content.size() < 3'000'000) content += fmt::format("строка {}\n", content.size());
    const auto file = specialist.folder / "отчёт.txt";
    write_text(file, content);
    admin.send(command::SendFile{file});
    // Only a successful end matches. A transfer that finishes with an error is passed over, and
    // the wait then comes back empty.
    const auto end = admin.wait([](const ServiceEvent& event) {
        const auto* scoped = std::get_if<event::Scoped>(&event);
        const auto* progress = scoped ? std::get_if<event::FileProgress>(&*scoped->event) : nullptr;
        return progress && progress->finished && progress->ok;
    });
    EXPECT_TRUE(end);
    // Compared inside EXPECT_TRUE so that a difference doesn't print both texts of 3 MB.
    EXPECT_TRUE(received("отчёт.txt") == content);
}

// `allow`: what the person does when he is asked.
inline void runs_command(Window& admin, const std::string& session, const auto& allow) {
    namespace terminal = proto::terminal;
    const terminal::Id id{7};
    admin.send(command::Terminal{session, terminal::Open{terminal::version, id}});
    std::this_thread::sleep_for(1100ms);  // while the specialist presses something, nothing is allowed
    ASSERT_NO_FATAL_FAILURE(allow(to_hex(id)));
    // The wanted message type comes in as an empty tag, from which the lambda deduces `M`. The
    // result is empty when no such message arrives.
    const auto answer = [&]<class M>(std::type_identity<M>) {
        const auto event = admin.wait<event::TerminalOutput>(
            [](const auto& output) { return std::holds_alternative<M>(output.message); });
        return event ? std::optional(std::get<M>(event->message)) : std::nullopt;
    };
    ASSERT_TRUE(answer(std::type_identity<terminal::Consent>()));
    // The output is 42 only if a shell works out the sum, and the exit code 3 can't be mistaken
    // for a default of zero.
    admin.send(command::Terminal{session, terminal::Run{id, 1, 0, "echo $((6 * 7)); exit 3", 10'000, 1000}});
    const auto output = answer(std::type_identity<terminal::Output>());
    ASSERT_TRUE(output);
    EXPECT_EQ(as_text(output->data), "42\n");
    const auto status = answer(std::type_identity<terminal::Status>());
    ASSERT_TRUE(status);
    EXPECT_EQ(status->exit_code, 3u);
}

}  // namespace qz::test
