// The relay: joins the two ends of a session by their tickets and passes each lane on to the same lane of the other.
#pragma once
#include <map>
#include <memory>
#include <string>

#include "link/quic.h"
#include "proto/wire.h"

namespace qz::servers {

class RelayNode {
public:
    explicit RelayNode(Loop& loop, std::uint16_t port = 0);

    std::uint16_t port() const { return server_.address().port(); }

    // A ticket for one end, 0 or 1. Ends meet when session and round are the same.
    Bytes issue(const std::string& session_id, unsigned round, int end);

    // For tests of what goes wrong.
    int lanes = 3;                 // further ones are refused
    std::string refusal;           // the answer to every ticket; empty: tickets are taken
    void set_reading(bool reads);  // false: takes nothing more from anybody

private:
    struct Meeting;
    struct Ticket {
        std::string session_id;
        std::shared_ptr<Meeting> meeting;
        int end;
    };
    Task<> listen();
    Task<> serve(quic::Connection connection);
    Task<> serve_lane(Ticket ticket, quic::Stream stream);
    Task<> forward(std::shared_ptr<Meeting> meeting, int end, int lane);

    Loop& loop_;
    quic::Server server_;
    std::map<Bytes, Ticket> tickets_;
    std::map<std::pair<std::string, unsigned>, std::weak_ptr<Meeting>> meetings_;
    bool reads_ = true;
    Signal reads_again_;
};

}  // namespace qz::servers
