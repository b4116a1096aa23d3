// Frames of the local channel: the length of a message (32 bits, little-endian), then the message.
#pragma once
#include <boost/asio/generic/stream_protocol.hpp>

#include "base/loop.h"
#include "diag/perf.h"
#include "proto/pack.h"

namespace qz {

// Both ends refuse longer messages.
inline constexpr std::uint32_t max_frame_body = 16 << 20;
inline constexpr std::size_t max_pixels = max_frame_body - 64;  // of a picture, less its other fields

// Only large frames are worth a measurement.
inline void record_frame(std::string_view stage, Instant start, std::size_t body) {
    if (body >= 256 << 10) perf::record(stage, elapsed(start));
}

template <class Message>
Result<Bytes> pack_frame(const Message& message) {
    const Instant start = Clock::now();
    Bytes frame(4);
    proto::pack_to(frame, message);
    const std::size_t body = frame.size() - 4;
    if (body > max_frame_body) return fail("слишком большое сообщение");
    store_le(frame.data(), std::uint32_t(body));
    record_frame("ipc.serialize", start, body);
    return frame;
}

using Stream = asio::generic::stream_protocol::socket;

// The body of the next frame, into a buffer that is used again for the next one.
Task<Result<>> read_frame(Stream& stream, Bytes& body, std::uint32_t limit = max_frame_body);
Task<Result<>> write_frame(Stream& stream, Result<Bytes> frame);

inline constexpr int unreadable = 21201;  // a message that this program doesn't know: its sender has another version

template <class Message>
Task<Result<Message>> read_message(Stream& stream, Bytes& body, std::uint32_t limit = max_frame_body) {
    if (auto read = co_await read_frame(stream, body, limit); !read) co_return fail(read.error());
    const Instant start = Clock::now();
    const char* fault = "";
    auto message = proto::unpack<Message>(body, &fault);
    record_frame("ipc.deserialize", start, body.size());
    if (!message) co_return fail(fault, unreadable);
    co_return std::move(*message);
}

// Ends a connection from any thread: whatever reads or writes on it stops.
void hang_up(Stream& stream);

}  // namespace qz
