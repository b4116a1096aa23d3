/*
 * Drives one QUIC connection with ngtcp2. Packets come in through receive(), during which ngtcp2
 * calls back into Callbacks, and go out through send_now(), which fills them from the streams in
 * `sending_`. Callbacks update the streams and raise signals; sending is put off with send_soon(),
 * so packets are not written from inside a callback. A timer covers what no packet triggers, such
 * as losses and pacing. close() and fail_with() both finish in end_with(), which records the
 * reason, wakes waiting tasks and may leave a farewell to repeat.
 */
#include "link/quic_core.h"

#include <gnutls/crypto.h>

#include <boost/asio/post.hpp>

#include "base/text.h"
#include "link/quic_socket.h"
#include "platform/places.h"

namespace qz::quic {
namespace {

constexpr auto idle_limit = 30s;
constexpr auto keep_alive_after = 10s;
constexpr auto handshake_limit = 30s;
constexpr auto first_round_trip = 100ms;
constexpr std::uint64_t streams_allowed = 100;  // of each kind, to the peer
constexpr std::uint64_t stream_window = 1'250'000;
constexpr std::uint64_t stream_window_limit = 10'000'000;  // what it may grow to for a fast reader
// Larger packets need a search for the path's size, which would not notice when the path shrinks.
constexpr std::size_t packet_size = 1200;
// At 1200 bytes each that is 76,800 bytes in one go.
constexpr int packets_at_once = 64;  // before others get their turn
// One packet in so many begins with the stream that has waited longest, however urgent the others are: a slow line
// that is full of pictures would otherwise never carry a file.
constexpr unsigned packets_by_urgency = 8;

// ngtcp2 counts in nanoseconds, so Clock has to tick in them; arm_timer() turns such times back
// into Instants on the same terms.
ngtcp2_tstamp timestamp() { return ngtcp2_tstamp(Clock::now().time_since_epoch().count()); }
constexpr ngtcp2_duration nanoseconds(Clock::duration time) { return ngtcp2_duration(time.count()); }

ngtcp2_cid new_id() {
    ngtcp2_cid id;
    id.datalen = id_size;
    gnutls_rnd(GNUTLS_RND_RANDOM, id.data, id.datalen);
    return id;
}

// The result points into `address`, which has to outlive every use of it.
ngtcp2_addr native(const Address& address) {
    return {const_cast<sockaddr*>(address.data()), ngtcp2_socklen(address.size())};
}

Address address_of(const ngtcp2_addr& native) {
    Address address;
    std::memcpy(address.data(), native.addr, native.addrlen);
    address.resize(native.addrlen);
    return address;
}

std::string tls_text(std::uint8_t alert) {
    const char* name = gnutls_alert_get_name(gnutls_alert_description_t(alert));
    return std::string("защищённое соединение не установлено: ") + (name ? name : std::to_string(alert).c_str());
}

}  // namespace

// What ngtcp2 calls while it reads or writes a packet. None of these may touch packets themselves.
struct Core::Callbacks {
    static Core& core(void* user) { return *static_cast<Core*>(user); }

    static int stream_opened(ngtcp2_conn*, std::int64_t id, void* user) {
        auto& self = core(user);
        // The loop below may have announced this stream early, and the application may have let it
        // go before its own first packet came. Now ngtcp2 knows the stream and can tell the peer
        // to stop.
        if (Pipe* known = self.find(id); known && known->released) ngtcp2_conn_shutdown_stream(self.conn_, id, 0);
        // Opening a stream opens those before it too, even if their first packets are late.
        for (auto& next = self.next_remote_[one_way(id)]; next <= id; next += 4) {
            // Ids of one kind are four apart. If a client hears of 9 while `next` is 1, then 1, 5
            // and 9 are added in that order, so accept() keeps the peer's order; when 1 and 5 turn
            // up later, the loop adds nothing.
            self.add_pipe(next);
            self.arrived_[one_way(id)].push_back(self.pipes_[next]);
        }
        self.changed.raise();
        return 0;
    }

    static int received(ngtcp2_conn*, std::uint32_t flags, std::int64_t id, std::uint64_t, const std::uint8_t* data,
                        std::size_t size, void* user, void*) {
        Pipe* pipe = core(user).find(id);
        // Data for a stream that was let go is dropped. The result is still 0, because any other
        // would make ngtcp2 fail the whole connection.
        if (!pipe || pipe->released) return 0;
        pipe->take_in({data, size});
        if (flags & NGTCP2_STREAM_DATA_FLAG_FIN) pipe->in_finished = true;
        pipe->readable.raise();
        return 0;
    }

    static int acknowledged(ngtcp2_conn*, std::int64_t id, std::uint64_t, std::uint64_t size, void* user, void*) {
        auto& self = core(user);
        Pipe* pipe = self.find(id);
        if (!pipe) return 0;
        // ngtcp2 keeps no copy of stream data, so the bytes had to stay in place until now in case
        // a packet was lost.
        pipe->note_acked(size);
        self.buffered_ -= size;
        pipe->writable.raise();
        return 0;
    }

    static int stream_reset(ngtcp2_conn*, std::int64_t id, std::uint64_t, std::uint64_t, void* user, void*) {
        if (Pipe* pipe = core(user).find(id)) {
            // Once the end has arrived the data is complete, and a later reset takes nothing away.
            if (!pipe->in_finished) pipe->in_error = Error{"поток сброшен другой стороной"};
            pipe->readable.raise();
        }
        return 0;
    }

    static int stream_closed(ngtcp2_conn*, std::uint32_t, std::int64_t id, std::uint64_t, void* user, void*) {
        core(user).close_pipe(id);
        return 0;
    }

    static int more_streams(ngtcp2_conn*, std::uint64_t, void* user) {
        core(user).changed.raise();
        return 0;
    }

    static int established(ngtcp2_conn*, void* user) {
        // Only noted here; receive() compares the flag before and after reading and does the rest
        // outside the callback.
        core(user).established = true;
        return 0;
    }

    static void random(std::uint8_t* to, std::size_t size, const ngtcp2_rand_ctx*) {
        gnutls_rnd(GNUTLS_RND_RANDOM, to, size);
    }

    static int new_id(ngtcp2_conn*, ngtcp2_cid* id, std::uint8_t* token, std::size_t size, void* user) {
        id->datalen = size;
        gnutls_rnd(GNUTLS_RND_RANDOM, id->data, size);
        core(user).socket_.make_reset_token(*id, token);
        // Has to be in place before the peer uses the id, or its packets would not find this
        // connection; drop_id() takes it out again.
        core(user).socket_.route(*id, core(user).shared_from_this());
        return 0;
    }

    static int drop_id(ngtcp2_conn*, const ngtcp2_cid* id, void* user) {
        core(user).socket_.unroute(*id);
        return 0;
    }

    static ngtcp2_callbacks table(bool client) {
        ngtcp2_callbacks to{};
        // The client makes the keys for its first packet itself; the server can derive them only
        // from the packet that arrives.
        if (client) {
            to.client_initial = ngtcp2_crypto_client_initial_cb;
            to.recv_retry = ngtcp2_crypto_recv_retry_cb;
        } else {
            to.recv_client_initial = ngtcp2_crypto_recv_client_initial_cb;
        }
        to.recv_crypto_data = ngtcp2_crypto_recv_crypto_data_cb;
        to.encrypt = ngtcp2_crypto_encrypt_cb;
        to.decrypt = ngtcp2_crypto_decrypt_cb;
        to.hp_mask = ngtcp2_crypto_hp_mask_cb;
        to.update_key = ngtcp2_crypto_update_key_cb;
        to.delete_crypto_aead_ctx = ngtcp2_crypto_delete_crypto_aead_ctx_cb;
        to.delete_crypto_cipher_ctx = ngtcp2_crypto_delete_crypto_cipher_ctx_cb;
        to.get_path_challenge_data = ngtcp2_crypto_get_path_challenge_data_cb;
        to.version_negotiation = ngtcp2_crypto_version_negotiation_cb;
        to.rand = random;
        to.get_new_connection_id = new_id;
        to.remove_connection_id = drop_id;
        to.handshake_completed = established;
        to.stream_open = stream_opened;
        to.recv_stream_data = received;
        to.acked_stream_data_offset = acknowledged;
        to.stream_reset = stream_reset;
        to.stream_close = stream_closed;
        to.extend_max_local_streams_bidi = more_streams;
        to.extend_max_local_streams_uni = more_streams;
        return to;
    }

    static ngtcp2_settings settings() {
        ngtcp2_settings to;
        ngtcp2_settings_default(&to);
        // Over lines that lose 1 % a file takes half the time that it takes with CUBIC; over others, the same.
        // When the road becomes more than twice as long, too little is on its way for up to ten seconds: so long BBR
        // keeps to the shortest round trip that it saw.
        to.cc_algo = platform::variable("QZ_QUIC_CC") == "cubic" ? NGTCP2_CC_ALGO_CUBIC : NGTCP2_CC_ALGO_BBR;
        to.initial_ts = timestamp();
        to.initial_rtt = nanoseconds(first_round_trip);
        to.handshake_timeout = nanoseconds(handshake_limit);
        to.max_stream_window = stream_window_limit;
        // QUIC requires every path to carry 1200 bytes, so the search for more can stay off. The
        // buffer in send_now() has just this size.
        to.max_tx_udp_payload_size = packet_size;
        to.no_pmtud = 1;
        return to;
    }

    static ngtcp2_transport_params parameters() {
        ngtcp2_transport_params to;
        ngtcp2_transport_params_default(&to);
        to.initial_max_stream_data_bidi_local = stream_window;
        to.initial_max_stream_data_bidi_remote = stream_window;
        to.initial_max_stream_data_uni = stream_window;
        // The connection as a whole gets the largest value that QUIC can express, so streams are
        // held back by their own windows alone, and one that nobody reads does not stop the
        // others.
        to.initial_max_data = NGTCP2_MAX_VARINT;
        to.initial_max_streams_bidi = streams_allowed;
        to.initial_max_streams_uni = streams_allowed;
        to.max_idle_timeout = nanoseconds(idle_limit);
        return to;
    }
};

// TLS gets a pointer to `reference_` and through it to this object, so a Core must stay where it
// is. The lambda reads conn_ at each call because the connection is made only after the
// constructor.
Core::Core(Socket& socket, const Address& peer, std::string server_name, Credentials credentials)
    : loop(socket.loop),
      changed(loop),
      peer(peer),
      socket_(socket),
      reference_{[](ngtcp2_crypto_conn_ref* reference) { return static_cast<Core*>(reference->user_data)->conn_; },
                 this},
      tls_(std::move(credentials), std::move(server_name), &reference_),
      timer_(loop) {}

Core::~Core() { ngtcp2_conn_del(conn_); }

Result<std::shared_ptr<Core>> Core::to_server(Socket& socket, const Address& server, std::string server_name,
                                              Credentials trust) {
    std::shared_ptr<Core> core(new Core(socket, server, std::move(server_name), std::move(trust)));
    const auto callbacks = Callbacks::table(true);
    const auto settings = Callbacks::settings();
    const auto parameters = Callbacks::parameters();
    // The client makes up both ids; the server puts its own in place of `theirs` with its first
    // answer.
    const ngtcp2_cid theirs = new_id(), ours = new_id();
    const auto path = core->path_to(server);
    const int made = ngtcp2_conn_client_new(&core->conn_, &theirs, &ours, &path, NGTCP2_PROTO_VER_V1, &callbacks,
                                            &settings, &parameters, nullptr, core.get());
    if (made != 0) return fail(ngtcp2_strerror(made));
    // Streams that a server opens are numbered 1, 5, 9 when two-way and 3, 7, 11 when one-way;
    // those of a client start at 0 and 2, as from_client() has it.
    core->next_remote_[0] = 1;
    core->next_remote_[1] = 3;
    socket.route(ours, core);
    ngtcp2_conn_set_tls_native_handle(core->conn_, core->tls_.native());
    // Set only on the client's side: the ping and its acknowledgement show both ends a live
    // connection well before the idle limit of 30 s.
    ngtcp2_conn_set_keep_alive_timeout(core->conn_, nanoseconds(keep_alive_after));
    core->send_soon();
    return core;
}

// Sends nothing yet: the answer starts once receive() has read a packet of this client.
Result<std::shared_ptr<Core>> Core::from_client(Socket& socket, const ngtcp2_pkt_hd& initial, const Address& client,
                                                Credentials identity) {
    std::shared_ptr<Core> core(new Core(socket, client, {}, std::move(identity)));
    const auto callbacks = Callbacks::table(false);
    const auto settings = Callbacks::settings();
    auto parameters = Callbacks::parameters();
    // QUIC has the server repeat the id from the client's first packet, and the client refuses the
    // connection if it differs.
    parameters.original_dcid = initial.dcid;
    const ngtcp2_cid ours = new_id();
    parameters.stateless_reset_token_present = 1;
    socket.make_reset_token(ours, parameters.stateless_reset_token);
    const auto path = core->path_to(client);
    const int made = ngtcp2_conn_server_new(&core->conn_, &initial.scid, &ours, &path, initial.version, &callbacks,
                                            &settings, &parameters, nullptr, core.get());
    if (made != 0) return fail(ngtcp2_strerror(made));
    core->next_remote_[0] = 0;
    core->next_remote_[1] = 2;
    // The client goes on using the id that it made up until it has seen ours, so both have to lead
    // here.
    socket.route(initial.dcid, core);
    socket.route(ours, core);
    ngtcp2_conn_set_tls_native_handle(core->conn_, core->tls_.native());
    return core;
}

ngtcp2_path Core::path_to(const Address& address) const { return {native(socket_.local), native(address), nullptr}; }

void Core::receive(ByteView packet, const Address& from) {
    if (end) {
        if (!farewell_.empty() && farewells_left_-- > 0) socket_.send(farewell_, from);
        return;
    }
    if (slept_too_long()) return;
    const bool was_established = established;
    const auto path = path_to(from);
    const ngtcp2_pkt_info info{};
    const int read = ngtcp2_conn_read_pkt(conn_, &path, &info, packet.data(), packet.size(), timestamp());
    if (read != 0) return fail_with(read);
    // ngtcp2 may switch the path when the client's address changes, so the current one is asked
    // for after each packet.
    peer = address_of(ngtcp2_conn_get_path(conn_)->remote);
    if (established && !was_established) {
        // QUIC has to fail a handshake that agreed on no application protocol. The alert is stored
        // first because fail_with() reads it back from the connection.
        if (!tls_.protocol_agreed()) {
            ngtcp2_conn_set_tls_alert(conn_, GNUTLS_A_NO_APPLICATION_PROTOCOL);
            return fail_with(NGTCP2_ERR_CRYPTO);
        }
        changed.raise();
        socket_.established(shared_from_this());
    }
    send_soon();
}

// Keep-alives see to it that something happens every few seconds. If it did not, this PC slept, and the peer has given
// up. Whatever came or went first would start the wait for it anew.
bool Core::slept_too_long() {
    // Each call also sets active_, so what counts is the gap since the previous receive or send:
    // after 29 s all goes on, at exactly 30 s the connection ends.
    if (elapsed(std::exchange(active_, Clock::now())) < idle_limit) return false;
    fail_with(NGTCP2_ERR_IDLE_CLOSE);
    return true;
}

// Calls made before the loop comes round share one send_now(), so several received packets are
// answered together. The posted task keeps the core alive until it has run.
void Core::send_soon() {
    if (sending_soon_ || end) return;
    sending_soon_ = true;
    asio::post(loop, [self = shared_from_this()] {
        self->sending_soon_ = false;
        self->send_now();
    });
}

void Core::send_now() {
    if (end || slept_too_long()) return;
    // This packet already has its number and counts as sent for ngtcp2, so it goes before new
    // ones. It is moved into a temporary because send_packet() may fill held_ again and would
    // otherwise copy from the very vector it assigns to.
    if (!held_.empty() && !send_packet(Bytes(std::move(held_)), held_to_)) return;
    // Packets read since the last round may have widened a window, so every queued stream gets
    // another chance.
    for (Pipe* pipe : sending_) pipe->blocked = false;
    const auto now = timestamp();
    std::array<std::uint8_t, packet_size> packet;
    for (int count = 0;; ++count) {
        if (count == packets_at_once) {
            send_soon();
            break;
        }
        ngtcp2_path_storage path;
        ngtcp2_path_storage_zero(&path);
        const auto size = fill_packet(packet, &path.path, now);
        if (size < 0) return fail_with(int(size));
        // Nothing is left to send, or congestion control and pacing allow no more for now; the
        // timer or the next packet received goes on from here.
        if (size == 0) break;
        ++packets_sent_;
        if (!send_packet({packet.data(), std::size_t(size)}, address_of(path.path.remote))) break;
    }
    // Tells the pacing when this burst went out. It has to come before arm_timer(), since it sets
    // when more may be sent and thereby the expiry.
    ngtcp2_conn_update_pkt_tx_time(conn_, now);
    arm_timer();
}

// With priorities 0, 5, 5 in the queue, urgency picks the first 5, as a tie keeps the earlier one;
// without urgency the 0 at the front goes. Null when the queue is empty or all in it are blocked.
Pipe* Core::next_to_send(bool by_urgency) {
    Pipe* best = nullptr;
    for (Pipe* pipe : sending_)
        if (!pipe->blocked && (!best || (by_urgency && pipe->priority > best->priority))) best = pipe;
    return best;
}

// Packs several streams into one packet. The MORE flag lets ngtcp2 leave the packet open and
// return WRITE_MORE, and the loop then adds the next stream; when none is left, the call with id
// -1 completes it. No other ngtcp2 function may be called on conn_ while a packet is open.
ngtcp2_ssize Core::fill_packet(std::span<std::uint8_t> packet, ngtcp2_path* path, ngtcp2_tstamp now) {
    ngtcp2_pkt_info info;
    const bool by_urgency = packets_sent_ % packets_by_urgency != 0;
    for (;;) {
        Pipe* pipe = next_to_send(by_urgency);
        std::array<ngtcp2_vec, 16> parts;
        std::size_t count = 0, size = 0;
        std::uint32_t flags = NGTCP2_WRITE_STREAM_FLAG_NONE;
        if (pipe) {
            for (std::size_t piece = pipe->next_piece; piece < pipe->out.size() && count < parts.size(); ++piece) {
                // Only the first piece may be partly sent: with next_piece 2 and next_at 300, the
                // parts are piece 2 from byte 300 and piece 3 from its start.
                const std::size_t from = count ? 0 : pipe->next_at;
                auto& bytes = pipe->out[piece];
                parts[count++] = {bytes.data() + from, bytes.size() - from};
                size += bytes.size() - from;
            }
            flags = NGTCP2_WRITE_STREAM_FLAG_MORE;
            // The end may go only with the last byte: if more is left than 16 pieces hold, `size`
            // falls short of `unsent` and the flag waits. A finished stream with nothing left
            // sends the end alone.
            if (pipe->finishing && size == pipe->unsent) flags |= NGTCP2_WRITE_STREAM_FLAG_FIN;
        }
        ngtcp2_ssize taken = -1;
        const auto written = ngtcp2_conn_writev_stream(conn_, path, &info, packet.data(), packet.size(), &taken, flags,
                                                       pipe ? pipe->id : -1, parts.data(), count, now);
        if (!pipe) return written;
        // -1 means that nothing of the stream went in; 0 is a success too, as for an end without
        // data.
        if (taken >= 0) {
            pipe->note_sent(std::size_t(taken));
            if (flags & NGTCP2_WRITE_STREAM_FLAG_FIN && std::size_t(taken) == size) pipe->fin_sent = true;
            pipe->writable.raise();
            // Streams of equal urgency take turns.
            std::erase(sending_, pipe);
            if (pipe->wants_to_send()) sending_.push_back(pipe);
        }
        if (written == NGTCP2_ERR_STREAM_DATA_BLOCKED) {
            // The peer's window is full. The stream stays in the queue but is passed over until
            // the next send_now().
            pipe->blocked = true;
        } else if (written == NGTCP2_ERR_STREAM_SHUT_WR || written == NGTCP2_ERR_STREAM_NOT_FOUND) {
            // This stream can send no more. It has to leave the queue, or next_to_send() would
            // pick it again without end.
            pipe->out_error = Error{"другая сторона не принимает поток"};
            pipe->writable.raise();
            std::erase(sending_, pipe);
        } else if (written != NGTCP2_ERR_WRITE_MORE) {
            return written;
        }
    }
}

bool Core::send_packet(ByteView packet, const Address& to) {
    if (socket_.send(packet, to)) return true;
    // The packet may lie in the local array of send_now(), so a copy is kept for the next attempt.
    held_.assign(packet.begin(), packet.end());
    held_to_ = to;
    return false;
}

void Core::arm_timer() {
    const auto expiry = ngtcp2_conn_get_expiry(conn_);
    if (expiry == UINT64_MAX) return;
    const Instant at{Clock::duration(expiry)};
    // Say the timer stands at 100 ms and the expiry has moved to 300: it fires at 100, finds
    // nothing due, and send_now() arms it for 300. This spares a new wait for each packet.
    if (timer_at_ <= at) return;  // it then looks again
    timer_at_ = at;
    timer_.expires_at(at);
    // Weak, so that a pending timer does not keep the connection alive. When an earlier expiry
    // replaces the wait, the old handler comes with an error and must leave timer_at_ alone, which
    // already belongs to the new one.
    timer_.async_wait([weak = weak_from_this()](boost::system::error_code error) {
        const auto self = weak.lock();
        if (error || !self || self->end) return;
        self->timer_at_ = Instant::max();
        if (const auto now = timestamp(); ngtcp2_conn_get_expiry(self->conn_) <= now)
            if (const int handled = ngtcp2_conn_handle_expiry(self->conn_, now)) return self->fail_with(handled);
        self->send_now();
    });
}

// Turns an ngtcp2 error into the text for waiting tasks and chooses whether the peer is told. A
// null farewell ends in silence, as when the peer has closed already or no longer answers.
void Core::fail_with(int ngtcp2_error) {
    ngtcp2_connection_close_error farewell;
    ngtcp2_connection_close_error_default(&farewell);
    switch (ngtcp2_error) {
        case NGTCP2_ERR_DRAINING:
            return end_with(peers_reason(), nullptr);
        case NGTCP2_ERR_IDLE_CLOSE:
            return end_with({"другая сторона замолчала"}, nullptr);
        case NGTCP2_ERR_HANDSHAKE_TIMEOUT:
            return end_with({"нет ответа"}, nullptr);
        case NGTCP2_ERR_DROP_CONN:
        case NGTCP2_ERR_RETRY:
            return end_with({"соединение отклонено"}, nullptr);
        case NGTCP2_ERR_CRYPTO: {
            const auto alert = ngtcp2_conn_get_tls_alert(conn_);
            ngtcp2_connection_close_error_set_transport_error_tls_alert(&farewell, alert, nullptr, 0);
            return end_with({tls_text(alert)}, &farewell);
        }
        default:
            ngtcp2_connection_close_error_set_transport_error_liberr(&farewell, ngtcp2_error, nullptr, 0);
            return end_with({std::string("сбой соединения: ") + ngtcp2_strerror(ngtcp2_error)}, &farewell);
    }
}

Error Core::peers_reason() const {
    ngtcp2_connection_close_error given;
    ngtcp2_conn_get_connection_close_error(conn_, &given);
    // TLS alerts travel as the codes 256 to 511 with the alert in the low byte: 296 is 256 + 40,
    // so the cast below gives alert 40.
    const bool by_tls = given.type == NGTCP2_CONNECTION_CLOSE_ERROR_CODE_TYPE_TRANSPORT &&
                        given.error_code >= NGTCP2_CRYPTO_ERROR && given.error_code < NGTCP2_CRYPTO_ERROR + 256;
    if (by_tls) return {tls_text(std::uint8_t(given.error_code))};
    std::string text = "соединение закрыто другой стороной";
    // Anybody on the way can say it, before the peer has proved who it is.
    if (given.reasonlen)
        text.append(": ").append(without_controls(to_utf8({given.reason, given.reason + given.reasonlen}), " "));
    return {text};
}

// The first end stands, so ~Hold can call this after an explicit close or a failure. `reason` goes
// to the peer, while tasks on this side get a fixed text.
void Core::close(std::string_view reason) {
    if (end) return;
    ngtcp2_connection_close_error farewell;
    ngtcp2_connection_close_error_set_application_error(
        &farewell, 0, reinterpret_cast<const std::uint8_t*>(reason.data()), reason.size());
    end_with({"соединение закрыто"}, &farewell);
}

void Core::end_with(Error why, const ngtcp2_connection_close_error* farewell) {
    // Keeps this object until the method returns, whatever references the socket lets go of below.
    const auto self = shared_from_this();
    // Set before the signals, so that the tasks they wake find the reason.
    end = std::move(why);
    timer_.cancel();
    changed.raise();
    for (auto& [id, pipe] : pipes_) {
        pipe->readable.raise();
        pipe->writable.raise();
    }
    // farewell_ is cut to the bytes written; if there are none, the connection is forgotten at
    // once. Otherwise receive() can repeat it for three probe timeouts, which makes 300 ms when
    // one is 100 ms.
    if (farewell) {
        ngtcp2_path_storage path;
        ngtcp2_path_storage_zero(&path);
        ngtcp2_pkt_info info;
        farewell_.resize(packet_size);
        const auto size = ngtcp2_conn_write_connection_close(conn_, &path.path, &info, farewell_.data(),
                                                             farewell_.size(), farewell, timestamp());
        farewell_.resize(size > 0 ? std::size_t(size) : 0);
        if (size > 0) socket_.send(farewell_, address_of(path.path.remote));
    }
    // The farewell may get lost: whatever still comes is answered with it for a while.
    if (farewell_.empty())
        socket_.forget(*this);
    else
        socket_.forget_after(3 * Clock::duration(ngtcp2_conn_get_pto(conn_)), self);
}

}  // namespace qz::quic
