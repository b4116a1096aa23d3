#include "proto/video.h"

#include <gmock/gmock.h>

#include <numeric>

#include "proto/compact.h"
#include "support/hex.h"

using namespace qz;
using namespace qz::proto;

namespace {

Bytes picture(std::size_t size) {
    Bytes bytes(size);
    std::iota(bytes.begin(), bytes.end(), std::uint8_t(1));
    return bytes;
}

struct Piece {
    Channel channel;
    Bytes bytes;
};

// All datagram payloads of one frame, in sending order.
std::vector<Piece> pieces_of(std::uint32_t au, std::size_t size, bool key = true) {
    Bytes blob;
    EXPECT_TRUE(video_chunks_blob({au, 1000, 640, 480, key}, picture(size), blob));
    std::vector<Piece> pieces;
    EXPECT_TRUE(send_frame(blob_chunks(blob), key, [&](Channel channel, ByteView payload) {
        pieces.push_back({channel, Bytes(payload.begin(), payload.end())});
        return true;
    }));
    return pieces;
}

VideoAssembly::Step push(VideoAssembly& assembly, const Piece& piece) {
    return piece.channel == Channel::video ? assembly.push(piece.bytes) : assembly.push_fec(piece.bytes);
}

TEST(Video, ChunksAndParityHaveTheirBytes) {
    const FrameHeader frame{5, 300, 640, 480, true};
    Bytes blob;
    ASSERT_TRUE(video_chunks_blob(frame, test::from_hex("0A0B0C"), blob));
    EXPECT_EQ(blob, test::from_hex("0E000000 05 AC02 8005 E003 01 00 01 03 0A0B0C"));
    const Bytes a = test::from_hex("0102"), b = test::from_hex("0F");
    EXPECT_EQ(fec_encode(5, 1, 2, std::vector<ByteView>{a, b}), test::from_hex("05 01 02 02 02 01 02 0E02"));

    EXPECT_EQ(pieces_of(1, 900, false).size(), 1u);
    EXPECT_EQ(pieces_of(1, 901, false).size(), 2u);
    EXPECT_EQ(pieces_of(1, 17 * 900).size(), 17u + 3u);
    EXPECT_EQ(pieces_of(1, 921'600, false).size(), 1024u);
    EXPECT_FALSE(video_chunks_blob(frame, {}, blob));
    EXPECT_FALSE(video_chunks_blob(frame, Bytes(921'601), blob));
}

TEST(VideoAssembly, RebuildsOneLostChunkOfEachGroupInAnyOrder) {
    const std::size_t size = 17 * 900 + 5;  // groups of 8, 8 and 2 chunks
    auto pieces = pieces_of(7, size);
    for (const std::size_t lost : {20u, 12u, 3u}) pieces.erase(pieces.begin() + std::ptrdiff_t(lost));
    for (const bool backwards : {false, true}) {
        // A chunk must come first: parity starts no frame.
        if (backwards) std::reverse(pieces.begin() + 1, pieces.end());
        VideoAssembly assembly;
        std::optional<VideoFrame> frame;
        for (const auto& piece : pieces) {
            auto step = push(assembly, piece);
            EXPECT_TRUE(step.valid);
            if (step.frame) frame = std::move(step.frame);
        }
        ASSERT_TRUE(frame) << backwards;
        EXPECT_EQ(frame->data, picture(size));
        EXPECT_EQ(frame->header.au, 7u);
        EXPECT_FALSE(assembly.take_gap());
    }
}

TEST(VideoAssembly, TwoLostChunksOfAGroupStayLost) {
    auto pieces = pieces_of(7, 8 * 900);
    pieces.erase(pieces.begin() + 3, pieces.begin() + 5);
    VideoAssembly assembly;
    for (const auto& piece : pieces) EXPECT_FALSE(push(assembly, piece).frame);
}

TEST(VideoAssembly, ASpreadFrameOutlivesTheLossOfNeighbours) {
    struct Case {
        std::size_t chunks;
        bool rough;
        std::size_t lost;  // in a row
    };
    for (const auto& [chunks, rough, lost] :
         {Case{1, false, 1}, {8, false, 1}, {8, true, 2}, {20, false, 2}, {32, false, 4}, {32, true, 8}}) {
        const std::size_t size = chunks * 900;
        Bytes blob;
        ASSERT_TRUE(video_chunks_blob({7, 1000, 640, 480, false}, picture(size), blob));
        std::vector<Piece> pieces;
        EXPECT_TRUE(send_frame_spread(blob_chunks(blob), rough, [&](Channel channel, ByteView payload) {
            pieces.push_back({channel, Bytes(payload.begin(), payload.end())});
            return true;
        }));
        // Parity starts no frame, so of a frame of one chunk the parity may get lost, or with it the frame.
        for (std::size_t first = chunks == 1; first + lost <= pieces.size(); ++first) {
            VideoAssembly assembly;
            std::optional<VideoFrame> frame;
            for (std::size_t i = 0; i < pieces.size(); ++i)
                if (i < first || i >= first + lost)
                    if (auto step = push(assembly, pieces[i]); step.frame) frame = std::move(step.frame);
            ASSERT_TRUE(frame) << chunks << " " << rough << " from " << first;
            EXPECT_EQ(frame->data, picture(size));
        }
    }
}

TEST(VideoAssembly, FollowsTheNewestFrameAndReportsGaps) {
    VideoAssembly assembly;
    const auto whole = [&](std::uint32_t au) {
        bool complete = false;
        for (const auto& piece : pieces_of(au, 1800, false)) complete |= push(assembly, piece).frame.has_value();
        return complete;
    };
    const auto four = pieces_of(0xFFFFFFFE, 4 * 900, false);
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(push(assembly, four[i]).valid);
    EXPECT_TRUE(whole(0xFFFFFFFF));
    auto gap = assembly.take_gap();
    ASSERT_TRUE(gap);
    EXPECT_TRUE(gap->evicted);
    EXPECT_EQ(std::tuple(gap->au, gap->received, gap->count), std::tuple(0xFFFFFFFE, 3u, 4u));
    EXPECT_FALSE(push(assembly, four[3]).frame) << "too late";

    EXPECT_TRUE(whole(0)) << "numbers wrap around";
    EXPECT_FALSE(assembly.take_gap());
    EXPECT_FALSE(whole(0)) << "repeated";
    EXPECT_TRUE(whole(2));
    gap = assembly.take_gap();
    ASSERT_TRUE(gap);
    EXPECT_FALSE(gap->evicted);
    EXPECT_EQ(gap->au, 0u);
}

TEST(VideoAssembly, RefusesPiecesThatBreakTheRules) {
    const FrameHeader frame{5, 1, 640, 480, true};
    const Bytes full = picture(900), other(900, 9);
    VideoAssembly assembly;
    ASSERT_TRUE(assembly.push(pack(VideoChunk{frame, 0, 3, full})).valid);
    auto wider = frame;
    wider.width = 641;
    const std::pair<VideoChunk, bool> chunks[] = {
        {{frame, 0, 3, full}, true},                        // the same again
        {{frame, 0, 3, other}, false},                      // other bytes
        {{frame, 1, 3, ByteView(full).first(899)}, false},  // only the last may be short
        {{frame, 2, 3, {}}, false},
        {{frame, 3, 3, full}, false},
        {{frame, 0, 0, full}, false},
        {{frame, 0, 1025, full}, false},
        {{wider, 1, 3, full}, false},
        {{frame, 1, 4, full}, false},
    };
    for (const auto& [chunk, valid] : chunks)
        EXPECT_EQ(assembly.push(pack(chunk)).valid, valid) << chunk.index << "/" << chunk.count;

    const std::pair<FecChunk, bool> parities[] = {
        {{5, 0, 1, {20, 30}, Bytes(30)}, true},
        {{6, 0, 1, {20, 30}, Bytes(30)}, true},  // starts no frame
        {{5, 0, 1, {20, 30}, Bytes(29)}, false},
        {{5, 1, 1, {20}, Bytes(20)}, false},
        {{5, 0, 1, {}, {}}, false},
        {{5, 0, 1, {0, 5}, Bytes(5)}, false},
        {{5, 0, 1, std::vector<std::uint16_t>(9, 4), Bytes(4)}, false},
        {{5, 0, 1, {965}, Bytes(965)}, false},
    };
    for (const auto& [parity, valid] : parities)
        EXPECT_EQ(assembly.push_fec(pack(parity)).valid, valid) << parity.lengths.size();
    EXPECT_FALSE(assembly.take_gap());
}

// Parity that "rebuilds" a copy of a stored chunk, or one of another frame, changes nothing.
TEST(VideoAssembly, IgnoresMadeUpParity) {
    const auto pieces = pieces_of(5, 3 * 900, false);
    VideoAssembly assembly;
    push(assembly, pieces[0]);
    for (const auto& made_up : {pieces[0].bytes, pieces_of(6, 3 * 900, false)[1].bytes}) {
        const FecChunk parity{5, 0, 1, {std::uint16_t(pieces[0].bytes.size()), std::uint16_t(made_up.size())}, made_up};
        Bytes mixed = parity.parity;
        for (std::size_t i = 0; i < std::min(mixed.size(), pieces[0].bytes.size()); ++i) mixed[i] ^= pieces[0].bytes[i];
        EXPECT_FALSE(assembly.push_fec(pack(FecChunk{5, 0, 1, parity.lengths, mixed})).frame);
    }
    push(assembly, pieces[1]);
    EXPECT_TRUE(push(assembly, pieces[2]).frame);
}

TEST(VideoAssembly, MemoryOfAFrameIsUsedAgain) {
    VideoAssembly assembly;
    const auto one = [&](std::uint32_t au) {
        for (const auto& piece : pieces_of(au, 1800, false))
            if (auto step = push(assembly, piece); step.frame) return std::move(*step.frame);
        return VideoFrame();
    };
    const auto memory = one(1).data.data();
    EXPECT_EQ(one(2).data.data(), memory);
    VideoFrame frame = one(3);
    assembly = VideoAssembly();  // the frame outlives its assembly
    EXPECT_EQ(frame.data, picture(1800));
}

TEST(AuLossObserver, CountsFramesAndCopies) {
    AuLossObserver observer;
    const auto see = [&](std::uint32_t au, std::uint16_t index, std::uint16_t count) {
        observer.observe({au, 1, 640, 480, false}, index, count);
    };
    see(1, 0, 2), see(1, 1, 2), see(1, 1, 2);     // complete, one copy
    see(2, 0, 2), see(2, 1, 3), see(1, 0, 2);     // the wrong count and the old frame don't count
    see(3, 0, 1), see(4, 0, 1025), see(4, 1, 1);  // 2 is lost; the last two are nonsense
    EXPECT_EQ(std::tuple(observer.complete, observer.lost, observer.duplicates), std::tuple(2u, 1u, 1u));
}

}  // namespace
