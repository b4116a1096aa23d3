#include "link/relay.h"

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <deque>

#include "diag/tasks.h"
#include "link/endpoint.h"
#include "link/frames.h"
#include "link/video_writer.h"

namespace qz::link {
namespace {

namespace wire = proto::wire;

constexpr auto connect_limit = 12s;
constexpr auto join_limit = 8s;    // for the stream, and again for the answer to the ticket
constexpr auto lane_limit = 2s;    // a lane that takes longer is done without
constexpr auto stall_limit = 10s;  // a lane that takes nothing for so long counts as lost
constexpr auto last_words = 2s;    // for what was said before the relay is left
constexpr auto passed_on = 100ms;  // what it drops when its connection closes sooner
constexpr std::size_t lane_count = 3;
constexpr std::size_t bodies_kept = 64;     // received on a lane and not taken; more holds the peer back
constexpr std::size_t largest_body = 2048;  // no path sends more than 1400 bytes
constexpr std::size_t out_limits[lane_count] = {1024, 1024, 64};  // datagrams that wait on a lane
constexpr std::size_t burst = 16;                                 // datagrams in one write
constexpr unsigned urgent_in_a_row = 8;                           // then another lane gets its turn

RelayCounters counters;

struct LaneState {
    explicit LaneState(Loop& loop) : out_news(loop), in_news(loop) {}
    std::optional<quic::Stream> stream;
    std::deque<Bytes> out, in;
    Signal out_news;  // something to send
    Signal in_news;   // room for what comes in
};

struct RelayState {
    explicit RelayState(Loop& loop) : lanes{LaneState(loop), LaneState(loop), LaneState(loop)} {}

    quic::Connection connection;
    std::string session_id;
    std::array<LaneState, lane_count> lanes;
    std::function<void()> wake;
    bool leaving = false;  // once the urgent lane is empty
    bool lost = false;

    LaneState& carrier(Lane lane) {
        auto& own = lanes[std::size_t(lane)];
        return own.stream ? own : lanes[0];
    }
    void lose();
};

using Shared = std::shared_ptr<RelayState>;

void RelayState::lose() {
    if (std::exchange(lost, true)) return;
    connection.close("retired video path");
    for (auto& lane : lanes) {
        lane.out_news.raise();
        lane.in_news.raise();
    }
    if (wake) wake();
}

void append_frame(Bytes& frames, const std::string& session_id, ByteView datagram) {
    Bytes body;
    proto::pack_relay_data(body, {session_id, datagram});
    append_le(frames, std::uint32_t(body.size()));
    append(frames, body);
}

Task<Result<>> write_frames(Shared relay, std::size_t lane, Bytes frames) {
    const auto written = co_await within(stall_limit, relay->lanes[lane].stream->write(frames));
    if (written && *written) co_return Result<>();
    relay->lose();
    co_return written ? *written : fail("полоса реле стоит");
}

Task<> send_lane(Shared relay, std::size_t index) {
    auto& lane = relay->lanes[index];
    while (!relay->lost) {
        if (lane.out.empty()) {
            if (relay->leaving) break;
            co_await lane.out_news.wait();
            continue;
        }
        Bytes frames;
        for (std::size_t count = 0; count < burst && !lane.out.empty(); ++count) {
            append_frame(frames, relay->session_id, lane.out.front());
            lane.out.pop_front();
        }
        if (!co_await write_frames(relay, index, std::move(frames))) co_return;
    }
    if (index != 0 || relay->lost) co_return;
    if (co_await within(last_words, lane.stream->delivered())) co_await pause_for(passed_on);
    relay->lose();
}

Task<> receive_lane(Shared relay, std::size_t index) {
    auto& lane = relay->lanes[index];
    Bytes frame;
    while (!relay->lost) {
        if (lane.in.size() >= bodies_kept) {
            co_await lane.in_news.wait();
            continue;
        }
        if (!co_await read_frame_into(*lane.stream, frame)) break;
        const auto data = proto::unpack_relay_data(frame);
        if (!data) {
            ++counters.broken;
            break;
        }
        ++counters.frames[index];
        if (data->body.size() > largest_body) continue;
        lane.in.emplace_back(data->body.begin(), data->body.end());
        if (relay->wake) relay->wake();
    }
    if (index == 0) relay->lose();
}

class Relay : public PathRelay {
public:
    Relay(Loop& loop, Shared relay) : relay_(std::move(relay)) {
        for (std::size_t lane = 0; lane < lane_count; ++lane) {
            if (!relay_->lanes[lane].stream) continue;
            spawn(loop, "relay lane", send_lane(relay_, lane));
            spawn(loop, "relay lane", receive_lane(relay_, lane));
        }
        if (!relay_->lanes[1].stream || !relay_->lanes[2].stream) return;
        video_writer_.emplace(loop, VideoWriter::Road::relay, [relay = relay_](ByteView datagram) {
            Bytes frame;
            append_frame(frame, relay->session_id, datagram);
            return write_frames(relay, std::size_t(Lane::video), std::move(frame));
        });
    }
    ~Relay() override {
        relay_->wake = nullptr;
        relay_->leaving = true;
        for (auto& lane : relay_->lanes) {
            if (&lane != &relay_->lanes[0]) lane.out.clear();
            lane.out_news.raise();
        }
    }

    bool send(Lane lane, ByteView datagram) override {
        auto& carrier = relay_->carrier(lane);
        if (relay_->lost || carrier.out.size() >= out_limits[std::size_t(lane)]) return false;
        carrier.out.emplace_back(datagram.begin(), datagram.end());
        carrier.out_news.raise();
        return true;
    }

    std::size_t bulk_room() const override {
        constexpr auto limit = out_limits[std::size_t(Lane::bulk)];
        return relay_->lost ? 0 : limit - std::min(limit, relay_->carrier(Lane::bulk).out.size());
    }

    // The urgent lane goes first, but not for ever; the other two take turns.
    bool next_body(Bytes& body) override {
        const bool urgent_first = urgent_streak_ < urgent_in_a_row;
        if (urgent_first && take(0, body)) {
            ++urgent_streak_;
            return true;
        }
        for (const std::size_t lane : {bulk_first_ ? 2 : 1, bulk_first_ ? 1 : 2})
            if (take(lane, body)) {
                urgent_streak_ = 0;
                bulk_first_ = lane == 1;
                return true;
            }
        return !urgent_first && take(0, body);
    }

    bool lost() const override { return relay_->lost; }
    VideoWriter* video_writer() override { return video_writer_ ? &*video_writer_ : nullptr; }

private:
    bool take(std::size_t index, Bytes& body) {
        auto& lane = relay_->lanes[index];
        if (lane.in.empty()) return false;
        body = std::move(lane.in.front());
        lane.in.pop_front();
        lane.in_news.raise();
        ++counters.delivered;
        return true;
    }

    Shared relay_;
    std::optional<VideoWriter> video_writer_;
    unsigned urgent_streak_ = 0;  // urgent bodies taken in a row
    bool bulk_first_ = false;
};

// Nothing when the relay does not want it.
Task<std::optional<quic::Stream>> open_lane(quic::Connection connection, std::uint8_t number) {
    auto lane = co_await connection.open();
    if (!lane) co_return std::nullopt;
    lane->set_priority(2 - number);
    Bytes body;
    if (!co_await write_msg(*lane, wire::RelayLane{number})) co_return std::nullopt;
    const auto reply = co_await read_msg_into(*lane, body);
    if (!reply || !std::holds_alternative<wire::RelayReady>(*reply)) co_return std::nullopt;
    co_return std::move(*lane);
}

// The first IPv4 address, else the last IPv6 one.
Task<Result<Endpoint>> relay_address(std::string name, std::uint16_t port) {
    const auto found = co_await resolve(std::move(name), port);
    if (!found) co_return fail(found.error());
    for (const auto& address : *found)
        if (address.address().is_v4()) co_return address;
    if (found->empty()) co_return fail("адрес реле не найден");
    co_return found->back();
}

Task<Result<std::string>> present_ticket(quic::Stream& stream, SecretBytes ticket) {
    Bytes body;
    if (auto written = co_await write_msg(stream, wire::RelayJoin{std::move(ticket)}); !written)
        co_return fail(written.error());
    const auto reply = co_await read_msg_into(stream, body);
    if (!reply) co_return fail(reply.error());
    if (const auto* ready = std::get_if<wire::RelayReady>(&*reply)) co_return ready->session_id;
    if (const auto* failure = std::get_if<wire::Failure>(&*reply)) co_return fail(failure->reason);
    co_return unexpected(*reply);
}

}  // namespace

const RelayCounters& relay_counters() { return counters; }

Task<Result<std::unique_ptr<PathRelay>>> join_relay(wire::RelayTicket ticket, Bytes relay_cert,
                                                    std::function<void()> wake) {
    using namespace asio::experimental::awaitable_operators;
    auto& loop = static_cast<Loop&>((co_await asio::this_coro::executor).context());
    const auto address = co_await relay_address(ticket.relay_name, ticket.relay_port);
    if (!address) co_return fail(address.error());

    auto connection = co_await within(connect_limit, quic::connect(*address, ticket.relay_name, std::move(relay_cert)));
    if (!connection) co_return fail("реле не ответило на подключение");
    if (!*connection) co_return fail(connection->error());
    auto urgent = co_await within(join_limit, (*connection)->open());
    if (!urgent) co_return fail("реле не открыло поток");
    if (!*urgent) co_return fail(urgent->error());
    (*urgent)->set_priority(2);
    auto session_id = co_await within(join_limit, present_ticket(**urgent, std::move(ticket.ticket)));
    if (!session_id) co_return fail("реле не подтвердило вход");
    if (!*session_id) co_return fail(session_id->error());

    auto [video, bulk] =
        co_await (within(lane_limit, open_lane(**connection, 1)) && within(lane_limit, open_lane(**connection, 2)));
    auto relay = std::make_shared<RelayState>(loop);
    relay->connection = std::move(**connection);
    relay->session_id = std::move(**session_id);
    relay->lanes[0].stream = std::move(**urgent);
    if (video) relay->lanes[1].stream = std::move(*video);
    if (bulk) relay->lanes[2].stream = std::move(*bulk);
    relay->wake = std::move(wake);
    co_return std::make_unique<Relay>(loop, std::move(relay));
}

}  // namespace qz::link
