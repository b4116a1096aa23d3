#include "link/frames.h"

#include "base/text.h"
#include "proto/errors.h"

namespace qz::link {
namespace {

constexpr std::size_t longest_reason = 300;  // characters

Task<Result<>> read_whole(quic::Stream& stream, std::span<std::uint8_t> to) {
    while (!to.empty()) {
        const auto size = co_await stream.read(to);
        if (!size) co_return fail(size.error());
        if (*size == 0) co_return fail("early eof");
        to = to.subspan(*size);
    }
    co_return Result<>();
}

}  // namespace

Task<Result<>> write_frame(quic::Stream& stream, ByteView body) {
    if (body.size() > proto::max_wire) co_return proto::fail(proto::frame_too_large);
    ByteArray<4> length;
    store_le(length.data(), std::uint32_t(body.size()));
    if (auto written = co_await stream.write(length); !written) co_return written;
    co_return co_await stream.write(body);
}

Task<Result<>> write_msg(quic::Stream& stream, const proto::Wire& message) {
    co_return co_await write_frame(stream, proto::pack(message));
}

Task<Result<>> read_frame_into(quic::Stream& stream, Bytes& body) {
    ByteArray<4> length;
    if (auto read = co_await read_whole(stream, length); !read) co_return read;
    const auto size = load_le<std::uint32_t>(length.data());
    if (size > proto::max_wire) co_return proto::fail(proto::frame_too_large);
    body.resize(size);
    co_return co_await read_whole(stream, body);
}

Task<Result<proto::Wire>> read_msg_into(quic::Stream& stream, Bytes& body) {
    if (auto read = co_await read_frame_into(stream, body); !read) co_return fail(read.error());
    auto message = proto::unpack_wire(body);
    // People read a reason as a line among our own.
    if (message)
        std::visit(
            [](auto& typed) {
                if constexpr (requires { typed.reason; })
                    typed.reason = first_chars(without_controls(typed.reason, " "), longest_reason);
            },
            *message);
    co_return message;
}

std::unexpected<Error> unexpected(const proto::Wire& reply) {
    return fail("не то сообщение: " + proto::describe(reply));
}

Result<> acknowledged(const Result<proto::Wire>& reply) {
    if (!reply) return fail(reply.error());
    if (std::holds_alternative<proto::wire::HeartbeatAck>(*reply)) return {};
    if (const auto* failure = std::get_if<proto::wire::Failure>(&*reply)) return fail(failure->reason, refused);
    return unexpected(*reply);
}

}  // namespace qz::link
