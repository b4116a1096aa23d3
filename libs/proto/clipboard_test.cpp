#include "proto/clipboard.h"

#include <gmock/gmock.h>

#include "proto/chat.h"
#include "proto/sha256.h"
#include "proto/sound.h"
#include "proto/tunnel.h"
#include "support/hex.h"

using namespace qz;
using namespace qz::proto;
using test::from_hex;
using testing::Optional;

namespace {

TEST(Clipboard, TextTravelsInPartsOfWholeCharacters) {
    EXPECT_TRUE(text_parts(1, "").empty());
    EXPECT_THAT(text_parts(300, "\tab\n"), testing::ElementsAre(from_hex("AC 02 00 01 04 09 61 62 0A")));
    EXPECT_EQ(text_parts(1, std::string(600, 'a')).size(), 1u);
    EXPECT_EQ(text_parts(1, std::string(601, 'a')).size(), 2u);

    std::string text = "a";  // so that every cut would fall into a letter
    while (text.size() < 9000) text += "ж";
    auto parts = text_parts(7, text);
    ASSERT_EQ(parts.size(), 14u);
    std::ranges::rotate(parts, parts.begin() + 2);
    TextAssembly assembly;
    EXPECT_FALSE(assembly.push(text_parts(6, text)[0]));
    for (std::size_t i = 0; i < 13; ++i) {
        EXPECT_FALSE(assembly.push(parts[i]));
        EXPECT_FALSE(assembly.push(parts[0]));
    }
    EXPECT_THAT(assembly.push(parts[13]), Optional(text.substr(0, 7999)));

    EXPECT_FALSE(assembly.push(from_hex("01 00 11 01 61")));  // 17 parts
    EXPECT_FALSE(assembly.push(from_hex("01 03 03 01 61")));
    EXPECT_FALSE(assembly.push(from_hex("01 00 00 01 61")));
}

TEST(Clipboard, ImagesTravelInParts) {
    Bytes image(2500);
    for (std::size_t i = 0; i < image.size(); ++i) image[i] = i * i;
    ASSERT_EQ(image_part_count(image.size()), 3u);
    EXPECT_EQ(image_part_count(1000), 1u);
    EXPECT_EQ(image_part(300, 1, Bytes(1001, 7)), from_hex("51 49 4D 47 AC 02 01 02 01 07"));

    ImageAssembly assembly;
    EXPECT_FALSE(assembly.push(image_part(1, 1, image)));
    EXPECT_FALSE(assembly.push(image_part(2, 2, image)));
    EXPECT_FALSE(assembly.push(image_part(1, 0, image))) << "held up on its way";
    EXPECT_FALSE(assembly.push(image_part(2, 0, image)));
    EXPECT_THAT(assembly.push(image_part(2, 1, image)), Optional(image));
    for (const std::size_t again : {2, 0, 1}) EXPECT_FALSE(assembly.push(image_part(2, again, image)));

    EXPECT_FALSE(assembly.push(from_hex("51 49 4D 47 01 00 8B 83 01 01 07")));  // 16,779 parts
    EXPECT_FALSE(assembly.push(from_hex("51 49 4D 48 01 00 01 01 07")));
    EXPECT_THAT(assembly.push(from_hex("51 49 4D 47 03 00 01 01 07")), Optional(Bytes{7}));
}

TEST(Clipboard, AnswersSayWhatOfAnImageHasCome) {
    const Bytes image(12'000, 7);
    ImageAssembly assembly;
    const auto answer = [&](std::size_t part) {
        assembly.push(image_part(300, part, image));
        const auto held = assembly.answer();
        return held ? image_held(*held) : Bytes();
    };
    for (const std::size_t part : {0, 1, 2}) EXPECT_EQ(answer(part), Bytes());
    EXPECT_EQ(answer(5), from_hex("51 49 4D 47 AC 02 03 00 01 04"));  // all before 3, and 5
    EXPECT_EQ(answer(11), from_hex("51 49 4D 47 AC 02 03 00 02 04 01"));
    for (const std::size_t part : {3, 4, 6, 7, 8, 9}) answer(part);
    EXPECT_EQ(answer(10), from_hex("51 49 4D 47 AC 02 0C 00 00"));
    EXPECT_EQ(answer(4), from_hex("51 49 4D 47 AC 02 0C 00 00")) << "as the last answer got lost";

    const auto held = parse_image_held(answer(4));
    ASSERT_TRUE(held);
    EXPECT_EQ(std::tuple(held->id, held->first), std::tuple(300, 12));
    EXPECT_FALSE(assembly.push(image_held(*held))) << "nor is it a part for an older peer";
    EXPECT_FALSE(assembly.answer());
    EXPECT_FALSE(parse_image_held(image_part(300, 1, image)));
}

TEST(Clipboard, FramesAreCheckedByTheirDigest) {
    std::string text(2500, 'a');
    const auto piece = [&](std::uint16_t index) {
        const auto data = as_bytes(text).subspan(index * 1000).first(index < 2 ? 1000 : 500);
        return clip_text::Piece{5, index, Bytes(data.begin(), data.end())};
    };
    const clip_text::Start start{5, 2500, sha256(as_bytes(text))};
    auto assembly = ClipText2Assembly::open(start);
    ASSERT_TRUE(assembly);
    EXPECT_TRUE(assembly->piece(piece(2)));
    EXPECT_TRUE(assembly->piece(piece(2)));
    EXPECT_TRUE(assembly->piece(piece(0)));
    EXPECT_EQ(assembly->bitmap(), Bytes{5});
    EXPECT_FALSE(assembly->finish());
    EXPECT_FALSE(assembly->piece({5, 1, Bytes(999)}));
    EXPECT_FALSE(assembly->piece({5, 2, Bytes(1000)}));
    EXPECT_FALSE(assembly->piece({5, 3, Bytes(1)}));
    EXPECT_FALSE(assembly->piece({6, 1, Bytes(1000)}));
    auto spoiled = *assembly;
    EXPECT_TRUE(spoiled.piece({5, 1, Bytes(1000, 'b')}));
    EXPECT_FALSE(spoiled.finish());
    EXPECT_TRUE(assembly->piece(piece(1)));
    EXPECT_THAT(assembly->finish(), Optional(text));

    EXPECT_FALSE(ClipText2Assembly::open({1, 0, {}}));
    EXPECT_FALSE(ClipText2Assembly::open({1, 1'048'577, {}}));
    EXPECT_TRUE(ClipText2Assembly::open({1, 1'048'576, {}}));

    const Bytes frame = from_hex("51 54 58 32 02 AC 02 01 05");
    EXPECT_EQ(clip_text2_frame(clip_text::Received{300, {5}}), frame);
    EXPECT_TRUE(parse_clip_text2(frame));
    EXPECT_FALSE(parse_clip_text2(from_hex("51 54 58 32 03")));
    EXPECT_FALSE(parse_clip_text2(from_hex("51 54 58")));
}

TEST(Chat, LinesAreBounded) {
    const std::string line(399, 'a');
    EXPECT_EQ(bounded_chars(std::string(500, 'a')).size(), 400u);
    EXPECT_EQ(bounded_chars(line + " bbbbbbbbbb"), line);
    EXPECT_EQ(bounded_chars(" \u3000 "), "");
    std::string faces = "a";
    for (int i = 0; i < 400; ++i) faces += "😀";
    EXPECT_EQ(bounded_chars(faces).size(), 1349u);

    EXPECT_EQ(chat2_packet(0, 5, ""), from_hex("FF FD 51 5A 00 05 00"));
    const auto packet = unpack_chat2(from_hex("FF FD 51 5A 01 02 03 20 61 20"));
    ASSERT_TRUE(packet);
    EXPECT_EQ(std::tuple(packet->line, packet->received, packet->text), std::tuple(1, 2, "a"));
    EXPECT_LE(chat2_packet(~0u, ~0u, faces).size(), 1365u);
    EXPECT_FALSE(unpack_chat2(from_hex("FF FD 51 5A 01 02")));

    EXPECT_EQ(chat_line(" a "), from_hex("01 61"));
    EXPECT_THAT(unpack_chat(from_hex("03 20 61 20")), Optional(std::string("a")));
    EXPECT_FALSE(unpack_chat(from_hex("02 20 20")));
}

TEST(Sound, ComesInWholeSamples) {
    for (auto [size, taken] : {std::pair(0, false), {2, true}, {959, false}, {960, true}, {962, false}})
        EXPECT_EQ(unpack_audio(pack_audio(Bytes(size))).has_value(), taken) << size;
}

TEST(Tunnel, KeepsItsLimitsBothWays) {
    const std::pair<TunnelMsg, bool> cases[] = {
        {tunnel::Open{1, "", 80}, false},
        {tunnel::Open{1, std::string(253, 'h'), 80}, true},
        {tunnel::OpenX{1, std::string(254, 'h'), 80}, false},
        {tunnel::Abort{1, ""}, true},
        {tunnel::Abort{1, std::string(201, 'r')}, false},
        {tunnel::Data{1, 0, {}}, false},
        {tunnel::Data{1, 0, Bytes(1000)}, true},
        {tunnel::Data{1, 0, Bytes(1001)}, false},
        {tunnel::Takes{1, 0}, false},
        {tunnel::Takes{0, 1}, false},
        {tunnel::Piece{1, 1, 0, Bytes(1200)}, true},
        {tunnel::Piece{1, 1, 0, Bytes(1201)}, false},
    };
    for (const auto& [message, valid] : cases) EXPECT_EQ(pack_tunnel(message).has_value(), valid) << message.index();
    EXPECT_EQ(pack_tunnel(tunnel::Close{1}), from_hex("05 01"));
    EXPECT_EQ(pack_tunnel(tunnel::OpenX{300, "h", 443}), from_hex("06 AC 02 01 68 BB 03"));
    EXPECT_EQ(pack_tunnel(tunnel::Takes{16, 1024}), from_hex("0A 10 80 08"));
    EXPECT_EQ(pack_tunnel(tunnel::Piece{300, 2, 3, {7}}), from_hex("0B AC 02 02 03 01 07"));
    EXPECT_EQ(pack_tunnel(tunnel::Arrived{{{5, 300}, {1, 3}}}), from_hex("0C 02 05 AC 02 01 03"));
    EXPECT_TRUE(unpack_tunnel(from_hex("05 01")));
    EXPECT_FALSE(unpack_tunnel(from_hex("00 01 00 50")));  // no host
    Bytes longest = from_hex("05 01");
    longest.resize(1401);
    EXPECT_FALSE(unpack_tunnel(longest));
}

}  // namespace
