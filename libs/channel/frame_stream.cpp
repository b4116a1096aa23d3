#include "channel/frame_stream.h"

#include <fmt/format.h>

#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>
#include "base/secret.h"

namespace qz {

Task<Result<>> read_frame(Stream& stream, Bytes& body) {
    ByteArray<4> head;
    auto [error, got] = co_await asio::async_read(stream, asio::buffer(head), as_value);
    if (error) co_return fail(error == asio::error::eof ? "early eof" : error.message());
    const std::uint32_t size = load_le<std::uint32_t>(head.data());
    if (size > max_frame_body)
        co_return fail(fmt::format("слишком большое сообщение ({} байт, предел {})", size, max_frame_body));

    const Instant start = Clock::now();
    // Grows with what arrives, not with what was announced.
    body.clear();
    std::tie(error, got) =
        co_await asio::async_read(stream, asio::dynamic_buffer(body, size), asio::transfer_exactly(size), as_value);
    if (error) co_return fail(error == asio::error::eof ? "канал окна закрылся посреди кадра" : error.message());
    record_frame("ipc.read", start, size);
    co_return Result<>();
}

Task<Result<>> write_frame(Stream& stream, Result<Bytes> frame) {
    if (!frame) co_return fail(frame.error());
    const Instant start = Clock::now();
    const auto [error, sent] = co_await asio::async_write(stream, asio::buffer(*frame), as_value);
    record_frame("ipc.write", start, frame->size());
    wipe(*frame);  // it may hold a password
    if (error) co_return fail(error.message());
    co_return Result<>();
}

void hang_up(Stream& stream) {
    boost::system::error_code ignored;
    stream.shutdown(Stream::shutdown_both, ignored);
}

}  // namespace qz
