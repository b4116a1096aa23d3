#include "host/sessions/video_in.h"

#include "host/sessions/diagnostics.h"
#include "proto/cursor.h"
#include "support/session.h"

namespace qz::host {
namespace {

using namespace proto::control;
using proto::Channel;
using testing::IsEmpty;
using testing::SizeIs;

struct VideoInTest : test::TwoPcs<> {
    test::LanSession joined = test::connect(specialist, pc);
    Seat &viewer = joined.viewer, &host = joined.host;

    // A frame that no decoder would take, as its chunks.
    static std::vector<Bytes> frame(std::uint32_t number) {
        Bytes blob;
        const Bytes data(2000, 1);
        EXPECT_TRUE(proto::video_chunks_blob({number, std::uint64_t(unix_millis()), 64, 64, false}, data, blob));
        std::vector<Bytes> chunks;
        for (const auto chunk : proto::blob_chunks(blob)) chunks.emplace_back(chunk.begin(), chunk.end());
        return chunks;
    }
    void show(const std::vector<Bytes>& chunks) {
        for (const auto& chunk : chunks) on_video(specialist.host, viewer, Channel::video, chunk);
    }
};

TEST_F(VideoInTest, AKeyFrameIsAskedForOnceASecondWhileThePictureIsBroken) {
    const auto& asked = viewer.video_in.last_key_request;
    auto cut = frame(1);
    cut.pop_back();
    show(cut);
    EXPECT_FALSE(asked);
    show(frame(2));
    ASSERT_TRUE(asked);
    const auto first = *asked;
    show(frame(4));
    EXPECT_EQ(*asked, first);
    pass(1s);
    show(frame(6));
    EXPECT_GT(*asked, first);
}

TEST_F(VideoInTest, ThePointersShapeIsPutTogether) {
    specialist.admin->scope = viewer.session;
    const auto shapes = [&] {
        std::vector<event::CursorShape> shapes;
        for (auto& event : test::sent_to(*specialist.admin))
            if (auto* shape = std::get_if<event::CursorShape>(&event)) shapes.push_back(std::move(*shape));
        return shapes;
    };
    const proto::CursorPiece head{.x = 7, .shape = 5, .hot_x = -1, .width = 16, .height = 20};
    const auto pieces = proto::cursor_shape_chunks(head, Bytes(16 * 20 * 4, 9));
    ASSERT_THAT(pieces, SizeIs(2));
    on_cursor(specialist.host, viewer, pieces[1]);
    on_cursor(specialist.host, viewer, pieces[1]);
    EXPECT_THAT(shapes(), IsEmpty());
    on_cursor(specialist.host, viewer, pieces[0]);
    const auto shown = shapes();
    ASSERT_THAT(shown, SizeIs(1));
    EXPECT_EQ(shown[0].x, 7);
    EXPECT_EQ(shown[0].hot_x, -1);
    EXPECT_EQ(shown[0].pixels, Bytes(16 * 20 * 4, 9));

    const auto next = proto::cursor_shape_chunks({.shape = 6, .width = 16, .height = 20}, Bytes(16 * 20 * 4, 8));
    on_cursor(specialist.host, viewer, next[0]);
    on_cursor(specialist.host, viewer, pieces[0]);  // late
    on_cursor(specialist.host, viewer, next[1]);
    EXPECT_THAT(shapes(), SizeIs(1));
}

TEST_F(VideoInTest, TheSpecialistLearnsHowThePcIsDoing) {
    std::optional<proto::DiagnosticsCard> card;
    viewer.path.send_control(DiagnosticsAsk{});
    EXPECT_TRUE(until([&] {
        for (const auto& event : test::sent_to(*specialist.admin))
            if (const auto* scoped = std::get_if<event::Scoped>(&event))
                if (const auto* diagnostics = std::get_if<event::Diagnostics>(scoped->event.get()))
                    card = diagnostics->card;
        return card.has_value();
    }));
    EXPECT_GT(card->memory_total_mb, card->memory_used_mb);
    EXPECT_THAT(card->processes, testing::Not(IsEmpty()));
    EXPECT_THAT(card->disks, testing::HasSubstr("% занято, "));
}

}  // namespace
}  // namespace qz::host
