#include "proto/control.h"

#include <gmock/gmock.h>

#include "proto/cursor.h"
#include "proto/input.h"
#include "proto/policy.h"
#include "support/message_bytes.h"

using namespace qz;
using namespace qz::proto;
using test::expect_bytes, test::from_hex;

namespace {

TEST(Control, MessagesHaveTheirBytes) {
    const std::pair<ControlMessage, std::string_view> cases[] = {
        {control::ControlOpen{}, "00"},
        {control::AccessPassword{SecretText("ab")}, "01 02 61 62"},
        {control::Monitors{}, "03 00"},
        {control::Monitors{{{1, 1920, 1080, true}}}, "03 01 01 80 0F B8 08 01"},
        {control::WakeAddress{{1, 2, 3, 4, 5, 6}}, "09 01 02 03 04 05 06"},
        {control::Diagnostics{{5, 300, 2, 3, "n", 4, "d", {"p", "q"}, "x"}},
         "11 05 AC 02 02 03 01 6E 04 01 64 02 01 70 01 71 01 78"},
        {control::HangUp{}, "12"},
        {control::KillProcess{300}, "16 AC 02"},
        {control::QualityReply{1, 2}, "1A 01 02"},
        {control::PictureTime{100}, "1C 64"},
        {control::TakesRows{4096}, "1F 80 20"},
        {control::Terminal{terminal::Status{1, 2, 300}}, "21 06 01 02 01 AC 02"},
        {control::Terminal{terminal::Output{1, 2, {3}}}, "21 04 01 02 01 03"},
        {control::WindowFrame{1, 2, 3, 4, true}, "28 01 02 03 04 01"},
        {control::SpecialistName{"s"}, "2A 01 73"},
    };
    for (const auto& [message, bytes] : cases) expect_bytes(message, bytes);
    for (auto bytes : {"2B", "05 02", "09 01 02 03 04 05", "21 07", ""})
        EXPECT_FALSE(unpack<ControlMessage>(from_hex(bytes))) << bytes;
}

TEST(Control, InputAndCursorHaveTheirBytes) {
    const std::pair<InputEvent, std::string_view> cases[] = {
        {input::PointerMove{0, 0}, "00 00 00"},
        {input::PointerMove{65535, 65535}, "00 FF FF 03 FF FF 03"},
        {input::Button{4, true, 1, 2}, "01 04 01 01 02"},
        {input::Wheel{-120, 1, 2}, "02 EF 01 01 02"},
        {input::Key{13, false}, "03 0D 00"},
        {input::InkStyle{255, 0, 1, 3}, "0A FF 00 01 03"},
    };
    for (const auto& [message, bytes] : cases) expect_bytes(message, bytes);
    for (auto bytes : {"0B", "03 0D 02", "00 FF FF 04 00"}) EXPECT_FALSE(unpack<InputEvent>(from_hex(bytes))) << bytes;

    expect_bytes(CursorPiece{.x = 100, .y = 200}, "64 C8 01 00 00 00 00 00 00 00 00");
}

TEST(Control, CursorShapesAreCutIntoPieces) {
    const CursorPiece head{.x = 1, .y = 2, .shape = 7, .hot_x = 3, .hot_y = -4, .width = 32, .height = 32};
    const Bytes pixels(32 * 32 * 4, 0xab);
    std::size_t sizes[] = {900, 900, 900, 900, 496};
    const auto chunks = cursor_shape_chunks(head, pixels);
    ASSERT_EQ(chunks.size(), 5u);
    for (std::size_t i = 0; i < 5; ++i) {
        const auto piece = unpack<CursorPiece>(chunks[i]);
        ASSERT_TRUE(piece);
        EXPECT_EQ(std::tuple(piece->hot_y, piece->index, piece->count, piece->data.size()),
                  std::tuple(-4, i, 5, sizes[i]));
    }
    EXPECT_TRUE(cursor_shape_chunks(head, Bytes(128 * 128 * 4)).empty());
}

TEST(Control, TerminalKeepsItsLimits) {
    const auto run = [](std::uint64_t run, std::uint8_t shell, std::string command, std::uint32_t timeout,
                        std::uint32_t cap) {
        return terminal::bounded(terminal::Run{{}, run, shell, command, timeout, cap});
    };
    EXPECT_TRUE(run(1, 0, "dir\t\n", 30'000, 262'144));
    EXPECT_TRUE(run(1, 1, std::string(4096, 'a'), 1, 1));
    EXPECT_FALSE(run(0, 0, "dir", 1, 1));
    EXPECT_FALSE(run(1, 2, "dir", 1, 1));
    EXPECT_FALSE(run(1, 0, "", 1, 1));
    EXPECT_FALSE(run(1, 0, std::string(4097, 'a'), 1, 1));
    EXPECT_FALSE(run(1, 0, std::string("a\0b", 3), 1, 1));
    EXPECT_FALSE(run(1, 0, "dir", 0, 1));
    EXPECT_FALSE(run(1, 0, "dir", 30'001, 1));
    EXPECT_FALSE(run(1, 0, "dir", 1, 0));
    EXPECT_FALSE(run(1, 0, "dir", 1, 262'145));
    EXPECT_FALSE(terminal::bounded(terminal::Output{1, 0, {}}));
    EXPECT_FALSE(terminal::bounded(terminal::Output{1, 0, Bytes(4097)}));
}

TEST(Policy, RightsAllowWhatTheySay) {
    // Actions in the order of their enumeration.
    const std::pair<std::uint32_t, std::string_view> cases[] = {
        {0x0, "-----------s"},   {0x2000, "------------"}, {0x1, "v----------s"},   {0x2, "-c---------s"},
        {0x4, "--io-------s"},   {0x14, "---o-------s"},   {0x24, "--i--------s"},  {0x34, "-----------s"},
        {0x30, "-----------s"},  {0x8, "----b------s"},    {0xc, "--iobio----s"},   {0x4c, "--iob------s"},
        {0x1c, "---ob-o----s"},  {15, "vciobio----s"},     {0x200, "-------p---s"}, {0x400, "--------t--s"},
        {0x800, "---------r-s"}, {0x1000, "----------ds"},
    };
    for (const auto& [rights, allowed] : cases)
        for (std::size_t i = 0; i < allowed.size(); ++i)
            EXPECT_EQ(policy::allows(rights, policy::Action(i)), allowed[i] != '-') << std::hex << rights << ' ' << i;
    EXPECT_EQ(policy::refusal(policy::Action::sound), "Передача звука этого ПК запрещена его владельцем");
}

}  // namespace
