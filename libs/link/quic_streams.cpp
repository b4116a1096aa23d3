// The streams of a connection: what was read and not taken, written and not acknowledged.
#include <algorithm>

#include "link/quic_core.h"

namespace qz::quic {
namespace {

constexpr std::size_t send_window = 10'000'000;  // unacknowledged bytes of a connection
// Unsent bytes of a stream. A writer that waits can still drop what has become stale.
constexpr std::size_t unsent_limit = 64 * 1024;

}  // namespace

// Read bytes are dropped only when all are taken or they exceed half of the buffer. With 60 of 100
// taken, 40 bytes move to the front; with 40 taken, nothing moves. This keeps copying low for a
// reader that takes small parts.
void Pipe::take_in(ByteView data) {
    if (in_taken >= in.size()) {
        in.clear();
        in_taken = 0;
    } else if (in_taken > in.size() / 2) {
        in.erase(in.begin(), in.begin() + std::ptrdiff_t(in_taken));
        in_taken = 0;
    }
    append(in, data);
}

// Moves the unsent position forward, across pieces if need be. With pieces of 10 and 20 bytes,
// sending 15 from the start leaves next_piece at 1 and next_at at 5.
void Pipe::note_sent(std::size_t size) {
    unsent -= size;
    next_at += size;
    while (next_piece < out.size() && next_at >= out[next_piece].size()) next_at -= out[next_piece++].size();
}

// Frees pieces only when they are acknowledged whole. For pieces of 10 and 20 bytes, 15
// acknowledged drop the first and leave out_acked at 5. next_piece is an index, so it goes down
// with each piece removed; the bytes must have been noted as sent before.
void Pipe::note_acked(std::size_t size) {
    out_acked += size;
    while (!out.empty() && out_acked >= out.front().size()) {
        out_acked -= out.front().size();
        out.pop_front();
        --next_piece;
    }
}

Pipe* Core::find(std::int64_t id) {
    const auto found = pipes_.find(id);
    return found == pipes_.end() ? nullptr : found->second.get();
}

Pipe& Core::add_pipe(std::int64_t id) { return *(pipes_[id] = std::make_shared<Pipe>(loop, id)); }

std::shared_ptr<Pipe> Core::open(Kind kind) {
    std::int64_t id;
    const int opened = kind == Kind::two_way ? ngtcp2_conn_open_bidi_stream(conn_, &id, nullptr)
                                             : ngtcp2_conn_open_uni_stream(conn_, &id, nullptr);
    if (opened != 0) return nullptr;
    add_pipe(id);
    return pipes_[id];
}

std::shared_ptr<Pipe> Core::next_arrived(Kind kind) {
    auto& arrived = arrived_[kind == Kind::one_way];
    if (arrived.empty()) return nullptr;
    auto pipe = std::move(arrived.front());
    arrived.pop_front();
    return pipe;
}

void Core::close_pipe(std::int64_t id) {
    const auto found = pipes_.find(id);
    if (found == pipes_.end()) return;
    auto& pipe = *found->second;
    pipe.closed = true;
    for (const auto& piece : pipe.out) buffered_ -= piece.size();
    // The loop also subtracted the acknowledged start of the first piece, which buffered_ no
    // longer counts. Pieces of 1000 and 500 with 300 acknowledged take off 1200.
    buffered_ += pipe.out_acked;
    if (!pipe.in_finished && !pipe.in_error) pipe.in_error = Error{"поток закрыт"};
    if (!pipe.out_error) pipe.out_error = Error{"поток закрыт"};
    pipe.readable.raise();
    pipe.writable.raise();
    // sending_ holds plain pointers, so the pipe must leave it before the map lets go of it.
    std::erase(sending_, &pipe);
    if (pipe.released) allow_another(pipe);
    pipes_.erase(found);
}

// A peer may open a new stream for each one that is over here too, so that what nobody accepts does not pile up.
void Core::allow_another(const Pipe& pipe) {
    // Streams opened here count against the peer's limit, not against the one raised below.
    if (ngtcp2_conn_is_local_stream(conn_, pipe.id)) return;
    if (one_way(pipe.id))
        ngtcp2_conn_extend_max_streams_uni(conn_, 1);
    else
        ngtcp2_conn_extend_max_streams_bidi(conn_, 1);
}

void Core::release(Pipe& pipe) {
    pipe.released = true;
    pipe.readable.raise();
    pipe.writable.raise();
    if (end) return;
    const bool local = ngtcp2_conn_is_local_stream(conn_, pipe.id), both = !one_way(pipe.id);
    // After finish the written bytes are still delivered; without it the sending side is cut off
    // at once.
    if ((local || both) && !pipe.finishing && !pipe.closed) {
        pipe.out_error = Error{"поток закрыт"};
        std::erase(sending_, &pipe);
        ngtcp2_conn_shutdown_stream_write(conn_, pipe.id, 0);
    }
    if ((!local || both) && !pipe.in_finished && !pipe.closed) ngtcp2_conn_shutdown_stream_read(conn_, pipe.id, 0);
    // The credit is given once, by whichever comes second: a pipe still open here gets it from
    // close_pipe, which sees released. One-way streams of the peer get it now, as they leave the
    // map below.
    if (pipe.closed || !(local || both)) allow_another(pipe);
    // ngtcp2 0.12 never reports these as closed. It keeps 180 bytes of each until the connection ends.
    if (!local && !both) pipes_.erase(pipe.id);
    send_soon();
}

// The smaller of what the stream and the connection may still take. With 60,000 bytes unsent and
// little buffered it is 65,536 - 60,000 = 5,536; the inner minimum keeps the unsigned difference
// from wrapping when a limit is exceeded.
std::size_t Core::room(const Pipe& pipe) const {
    return std::min(unsent_limit - std::min(unsent_limit, pipe.unsent), send_window - std::min(send_window, buffered_));
}

void Core::write(Pipe& pipe, ByteView bytes) {
    // Asked before unsent grows: a pipe that already wants to send is queued, and must not be
    // queued twice.
    if (!pipe.wants_to_send()) sending_.push_back(&pipe);
    pipe.out.emplace_back(bytes.begin(), bytes.end());
    pipe.unsent += bytes.size();
    buffered_ += bytes.size();
    send_soon();
}

void Core::finish(Pipe& pipe) {
    if (end || pipe.out_error || pipe.finishing) return;
    // Has to come before finishing is set, which alone makes wants_to_send true and would leave an
    // idle pipe out of the queue.
    if (!pipe.wants_to_send()) sending_.push_back(&pipe);
    pipe.finishing = true;
    send_soon();
}

std::size_t Core::read(Pipe& pipe, std::span<std::uint8_t> to) {
    const std::size_t size = std::min(to.size(), pipe.in.size() - pipe.in_taken);
    std::copy_n(pipe.in.begin() + std::ptrdiff_t(pipe.in_taken), size, to.begin());
    pipe.in_taken += size;
    if (size && !end && !pipe.closed) {
        // The peer's window grows only by what was really read, so a stream that nobody reads
        // stops its own sender.
        ngtcp2_conn_extend_max_stream_offset(conn_, pipe.id, size);
        send_soon();
    }
    return size;
}

}  // namespace qz::quic
