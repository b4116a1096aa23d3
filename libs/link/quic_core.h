// One QUIC connection as a state machine: packets in, packets out, and the buffers of its streams.
#pragma once
#include <ngtcp2/ngtcp2.h>

#include <deque>
#include <map>

#include "link/quic.h"
#include "link/quic_tls.h"

namespace qz::quic {

inline constexpr std::size_t id_size = 18;  // of the connection ids that we choose
inline bool one_way(std::int64_t stream_id) { return stream_id & 2; }

struct Pipe {
    Pipe(Loop& loop, std::int64_t id) : id(id), readable(loop), writable(loop) {}

    const std::int64_t id;
    int priority = 0;
    bool released = false;  // nobody uses it any more
    bool closed = false;    // the transport has forgotten it
    Signal readable, writable;

    // Receiving: what came in and was not read yet.
    Bytes in;
    std::size_t in_taken = 0;
    bool in_finished = false;
    std::optional<Error> in_error;
    void take_in(ByteView data);

    // Sending: everything that is not acknowledged. It may not move or change until then.
    std::deque<Bytes> out;
    std::size_t out_acked = 0;                // of the first piece
    std::size_t next_piece = 0, next_at = 0;  // the first unsent byte
    std::size_t unsent = 0;
    bool finishing = false, fin_sent = false;
    bool writing = false;
    bool blocked = false;  // by the peer's flow control, in this round of packets
    std::optional<Error> out_error;
    bool wants_to_send() const { return !out_error && (unsent || (finishing && !fin_sent)); }
    void note_sent(std::size_t size);
    void note_acked(std::size_t size);
};

class Core : public std::enable_shared_from_this<Core> {
public:
    static Result<std::shared_ptr<Core>> to_server(Socket& socket, const Address& server, std::string server_name,
                                                   Credentials trust);
    static Result<std::shared_ptr<Core>> from_client(Socket& socket, const ngtcp2_pkt_hd& initial,
                                                     const Address& client, Credentials identity);
    ~Core();

    void receive(ByteView packet, const Address& from);
    void send_soon();  // once this turn of the loop is over
    void send_now();
    // Ends the connection, telling the peer so with an application's code 0.
    void close(std::string_view reason);

    std::shared_ptr<Pipe> open(Kind kind);  // null while the peer allows no further stream
    std::shared_ptr<Pipe> next_arrived(Kind kind);
    void release(Pipe& pipe);
    void write(Pipe& pipe, ByteView bytes);
    void finish(Pipe& pipe);
    std::size_t room(const Pipe& pipe) const;
    std::size_t read(Pipe& pipe, std::span<std::uint8_t> to);

    Loop& loop;
    Signal changed;  // established, ended, a stream arrived, or more may be opened
    bool established = false;
    std::optional<Error> end;
    Address peer;

private:
    struct Callbacks;
    Core(Socket& socket, const Address& peer, std::string server_name, Credentials credentials);

    void fail_with(int ngtcp2_error);
    void end_with(Error why, const ngtcp2_connection_close_error* farewell);
    Error peers_reason() const;
    Pipe* next_to_send(bool by_urgency);
    ngtcp2_ssize fill_packet(std::span<std::uint8_t> packet, ngtcp2_path* path, ngtcp2_tstamp now);
    bool send_packet(ByteView packet, const Address& to);
    bool slept_too_long();
    void arm_timer();
    Pipe* find(std::int64_t id);
    Pipe& add_pipe(std::int64_t id);
    void close_pipe(std::int64_t id);
    void allow_another(const Pipe& pipe);
    ngtcp2_path path_to(const Address& address) const;

    Socket& socket_;  // alive as long as `end` is empty
    ngtcp2_crypto_conn_ref reference_;
    TlsSession tls_;
    ngtcp2_conn* conn_ = nullptr;
    Timer timer_;
    Instant active_ = Clock::now();  // when something last came or went
    Instant timer_at_ = Instant::max();
    bool sending_soon_ = false;

    std::map<std::int64_t, std::shared_ptr<Pipe>> pipes_;
    std::vector<Pipe*> sending_;  // those with something to send, the longest waiting first
    std::deque<std::shared_ptr<Pipe>> arrived_[2];
    std::int64_t next_remote_[2];
    std::size_t buffered_ = 0;  // bytes of all streams that are not acknowledged
    unsigned packets_sent_ = 0;

    Bytes held_;  // a packet that the socket did not take
    Address held_to_;
    Bytes farewell_;
    int farewells_left_ = 10;
};

}  // namespace qz::quic
