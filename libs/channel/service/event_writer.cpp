#include "channel/service/event_writer.h"

#include <unistd.h>
#include <boost/asio/write.hpp>
#include <cmath>

#include "diag/tasks.h"
#include "pixels/downscale.h"
#include "proto/compact.h"

namespace qz {

namespace {

bool write(Stream& stream, const Bytes& head, ByteView body = {}) {
    const Instant start = Clock::now();
    boost::system::error_code error;
    asio::write(stream, std::array{asio::buffer(head), asio::buffer(body.data(), body.size())}, error);
    record_frame("ipc.write", start, head.size() + body.size());
    return !error;
}

// The largest size, of the same shape, whose BGRA picture fits one message.
Size message_size(Size picture) {
    if (picture.bgra_bytes() <= max_pixels) return picture;
    const auto factor = std::sqrt(double(max_pixels) / double(picture.bgra_bytes()));
    return {std::uint32_t(picture.width * factor), std::uint32_t(picture.height * factor)};
}

// What is too large for a frame is left out; the next picture may fit again.
bool write_event(Stream& stream, const PackedEvent& event) { return !event.frame() || write(stream, *event.frame()); }

// The pixels are neither encoded nor copied on their way, except into the ring. `changed` are the rows that differ from
// what was last written there.
bool write_picture(Stream& stream, const PictureEvent& event, ring::Writer* ring, Rows& changed, Recycler& buffers) {
    const auto* plain = std::get_if<event::Frame>(&event);
    const auto* alt = std::get_if<event::FrameAlt>(&event);
    if (!plain && !alt) return write_event(stream, std::get<event::FrameDelta>(event));
    event::Picture picture = plain ? plain->picture : alt->picture;
    if (ring && ring->takes(picture.pixels->size())) {
        const ring::Place place = ring->write(picture, alt, std::exchange(changed, {}));
        return write_event(stream, event::FrameInRing{place.slot, place.sequence});
    }
    if (const Size whole{picture.width, picture.height}, size = message_size(whole); plain && size != whole) {
        const auto smaller = buffers.take();
        smaller->resize(size.bgra_bytes());
        if (pixels::bgra_downscale_into(*picture.pixels, whole, size, *smaller))
            picture = {size.width, size.height, smaller};
    }
    Bytes head(4);
    const auto index = plain ? proto::IndexIn<event::Frame, ServiceEvent::Variant>::value
                             : proto::IndexIn<event::FrameAlt, ServiceEvent::Variant>::value;
    for (const std::size_t number :
         {std::size_t(index), std::size_t(picture.width), std::size_t(picture.height), picture.pixels->size()})
        proto::compact::put_varint(head, number);
    const std::size_t body = head.size() - 4 + picture.pixels->size();
    if (body > max_frame_body) return true;
    store_le(head.data(), std::uint32_t(body));
    return write(stream, head, *picture.pixels);
}

void write_all(Stream& stream, Outbox& outbox) {
    Recycler buffers;
    Rows changed;
    Instant idle = Clock::now();
    while (auto batch = outbox.take()) {
        for (const auto& frame : batch->events)
            if (!write(stream, *frame)) return;
        if (batch->picture) {
            perf::record("ipc.iter", {});
            perf::record("ipc.wake", elapsed(idle));
            changed = changed.with(batch->changed);
            if (!write_picture(stream, *batch->picture, batch->ring.get(), changed, buffers)) return;
        }
        idle = Clock::now();
    }
}

}  // namespace

EventWriter::EventWriter(Stream& stream, std::shared_ptr<Outbox> outbox)
    : stream_(stream.get_executor(), stream.local_endpoint().protocol(), ::dup(stream.native_handle())),
      outbox_(std::move(outbox)),
      thread_(start_thread("окно", [this] {
          write_all(stream_, *outbox_);
          hang_up(stream_);
      })) {}

EventWriter::~EventWriter() {
    outbox_->close();
    hang_up(stream_);
}

}  // namespace qz
