// One message after the other on a QUIC stream: four bytes of length, then the message.
#pragma once
#include "link/quic.h"
#include "proto/wire.h"

namespace qz::link {

// Refuses more than proto::max_wire bytes before anything is written.
Task<Result<>> write_frame(quic::Stream& stream, ByteView body);
Task<Result<>> write_msg(quic::Stream& stream, const proto::Wire& message);

// Replaces what `body` holds; its memory is used again. Callers limit the time.
Task<Result<>> read_frame_into(quic::Stream& stream, Bytes& body);
Task<Result<proto::Wire>> read_msg_into(quic::Stream& stream, Bytes& body);

// "не то сообщение: …", for a reply that the caller did not expect.
std::unexpected<Error> unexpected(const proto::Wire& reply);

// What the reply to a request that only wants consent comes to. With the code `refused` the node did answer.
inline constexpr int refused = 22001;
Result<> acknowledged(const Result<proto::Wire>& reply);

}  // namespace qz::link
