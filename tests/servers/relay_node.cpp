/*
 * Joins the two connections of a session and copies frames between their streams. A ticket from
 * issue() leads to a Meeting shared by both ends; serve() redeems it, puts the connection and its
 * first stream there and starts forward(), and serve_lane() adds further streams. Each forward()
 * carries one direction of one lane. It waits on the Meeting's changed signal until the other end
 * has joined, and stops once over is set.
 */
#include "servers/relay_node.h"

#include "diag/tasks.h"
#include "link/frames.h"
#include "platform/random.h"
#include "support/serve.h"

namespace qz::servers {

namespace wire = proto::wire;

// Where the two ends of a session meet. Lane 0 is the stream on which an end joined.
struct RelayNode::Meeting {
    explicit Meeting(Loop& loop) : changed(loop) {}
    std::array<std::optional<quic::Connection>, 2> connections;
    // Shared, so that a forward() in the middle of a write keeps its stream when serve() empties
    // the table.
    std::array<std::array<std::shared_ptr<quic::Stream>, 3>, 2> lanes;
    bool over = false;
    Signal changed;
};

RelayNode::RelayNode(Loop& loop, std::uint16_t port)
    : loop_(loop), server_(test::serve(loop, "relay", port)), reads_again_(loop) {
    spawn(loop, "relay", listen());
}

Bytes RelayNode::issue(const std::string& session_id, unsigned round, int end) {
    // The map holds the meeting weakly and the tickets own it: a second ticket for the same
    // session and round finds it, a new round gets its own.
    auto& place = meetings_[{session_id, round}];
    auto meeting = place.lock();
    if (!meeting) place = meeting = std::make_shared<Meeting>(loop_);
    const auto random = *platform::random_bytes<16>();
    const Bytes ticket(random.begin(), random.end());
    tickets_[ticket] = {session_id, meeting, end};
    return ticket;
}

void RelayNode::set_reading(bool reads) {
    reads_ = reads;
    reads_again_.raise();
}

Task<> RelayNode::listen() {
    while (auto connection = co_await server_.accept()) spawn(loop_, "relay", serve(std::move(*connection)));
}

Task<> RelayNode::serve(quic::Connection connection) {
    auto joining = co_await connection.accept();
    if (!joining) co_return;
    Bytes body;
    const auto request = co_await link::read_msg_into(*joining, body);
    const auto* join = request ? std::get_if<wire::RelayJoin>(&*request) : nullptr;
    const auto ticket = join ? tickets_.find(join->ticket.reveal()) : tickets_.end();
    if (!refusal.empty() || ticket == tickets_.end()) {
        co_await link::write_msg(*joining, wire::Failure{refusal.empty() ? "билет реле не принят" : refusal});
        joining->finish();
        co_await connection.ended();
        co_return;
    }
    const Ticket own = ticket->second;
    // Written before the stream is put among the lanes: from then on the other end's frames may go
    // out on it, and this answer has to come first.
    co_await link::write_msg(*joining, wire::RelayReady{own.session_id});
    own.meeting->connections[own.end] = connection;
    own.meeting->lanes[own.end][0] = std::make_shared<quic::Stream>(std::move(*joining));
    own.meeting->changed.raise();
    spawn(loop_, "relay", forward(own.meeting, own.end, 0));
    while (auto stream = co_await connection.accept()) spawn(loop_, "relay", serve_lane(own, std::move(*stream)));
    // Who is left alone learns it at once.
    own.meeting->over = true;
    own.meeting->lanes = {};
    // Both connections are taken out before the close, so that the other end's serve() finds
    // nobody left to close.
    auto other = std::exchange(own.meeting->connections, {})[1 - own.end];
    if (other) other->close();
    own.meeting->changed.raise();
}

Task<> RelayNode::serve_lane(Ticket ticket, quic::Stream stream) {
    Bytes body;
    const auto request = co_await link::read_msg_into(stream, body);
    const auto* opened = request ? std::get_if<wire::RelayLane>(&*request) : nullptr;
    // Lane 0 belongs to the join. The field lanes may not exceed 3, the size of the Meeting's
    // table.
    if (!opened || opened->lane < 1 || opened->lane >= lanes) {
        co_await link::write_msg(stream, wire::Failure{"полоса не открыта"});
        stream.finish();
        co_return;
    }
    co_await link::write_msg(stream, wire::RelayReady{ticket.session_id});
    ticket.meeting->lanes[ticket.end][opened->lane] = std::make_shared<quic::Stream>(std::move(stream));
    co_await forward(ticket.meeting, ticket.end, opened->lane);
}

Task<> RelayNode::forward(std::shared_ptr<Meeting> meeting, int end, int lane) {
    const auto from = meeting->lanes[end][lane];
    Bytes body, frame;
    while (!meeting->over && co_await link::read_frame_into(*from, body)) {
        while (!reads_) co_await reads_again_.wait();
        auto& other = meeting->lanes[1 - end];
        while (!meeting->over && !other[0]) co_await meeting->changed.wait();
        // Frames for a lane that the other end has not opened go to its lane 0. Once the meeting
        // is over both are empty.
        const auto to = other[lane] ? other[lane] : other[0];
        if (!to) co_return;
        // In one piece: two lanes may lead into one.
        frame.clear();
        append_le(frame, std::uint32_t(body.size()));
        append(frame, body);
        if (!co_await to->write(frame)) co_return;
    }
}

}  // namespace qz::servers
