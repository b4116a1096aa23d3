// What the path of a session needs of the relay that carries it when the two PCs can't reach each other.
// The relay object owns its connection, lanes and writers; its destruction ends them all.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>

#include "base/bytes.h"
#include "base/loop.h"
#include "proto/cipher.h"
#include "proto/wire.h"

namespace qz::link {

// Each lane keeps its own order and never waits for another.
enum class Lane : std::uint8_t { urgent, video, bulk };
Lane lane_of(proto::Channel channel);

class VideoWriter;

class PathRelay {
public:
    virtual ~PathRelay() = default;

    // Takes one sealed datagram; never waits. False when the lane's queue is full or the relay is lost.
    virtual bool send(Lane lane, ByteView datagram) = 0;
    // How many datagrams the bulk lane takes now.
    virtual std::size_t bulk_room() const = 0;
    // Swaps the next received body into `body`, by the order of the lanes; never waits.
    virtual bool next_body(Bytes& body) = 0;
    // A lane failed, closed, or took nothing for too long. It stays so.
    virtual bool lost() const = 0;
    // Paces pictures over the video lane; null when the relay did not open all lanes.
    virtual VideoWriter* video_writer() = 0;
};

// `wake` is called on the loop whenever next_body or lost has news, until the relay is destroyed.
using JoinRelay = std::function<Task<Result<std::unique_ptr<PathRelay>>>(proto::wire::RelayTicket ticket,
                                                                         Bytes relay_cert, std::function<void()> wake)>;

}  // namespace qz::link
