#include "channel/program/service_link.h"

#include <fmt/format.h>

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <deque>
#include <mutex>
#include <utility>

#include "base/address.h"
#include "channel/frame_stream.h"
#include "channel/picture_ring.h"
#include "channel/program/update_retry.h"
#include "diag/tasks.h"
#include "platform/errors.h"
#include "platform/pipes.h"

namespace qz {

using asio::ip::tcp;
using namespace asio::experimental::awaitable_operators;

namespace {

constexpr auto first_event_limit = 8s;
constexpr auto question_limit = 4s;
constexpr auto parting_limit = 1s;
constexpr int max_tries = 5;         // when the service refuses this program
constexpr auto retry_pause = 250ms;  // times the number of refusals so far
constexpr int send_buffer = 4 << 20;

Result<Stream> connect_to_pipe(Loop& loop, const std::string& name) {
    auto pipe = platform::connect_pipe(loop, name);
    if (pipe) return Stream(std::move(*pipe));
    switch (pipe.error().code) {
        case platform::missing:
            return fail("Служба Q-Zandrel не запущена");
        case platform::denied:
            return fail("Нет доступа к службе Q-Zandrel");
        case platform::busy:
            return fail("Служба Q-Zandrel занята, повторите попытку");
        default:
            return fail(fmt::format("Служба Q-Zandrel не запущена (код {})", pipe.error().code));
    }
}

// Also reads the pass that the service on the pipe has now.
Task<Result<Stream>> connect_to(Loop& loop, Endpoint& endpoint) {
    if (!endpoint.pipe.empty()) {
        auto stream = connect_to_pipe(loop, endpoint.pipe);
        endpoint.pass = read_pass(platform::default_state_dir() / "gate").value_or(GatePass{});
        co_return stream;
    }
    const auto address = parse_address(endpoint.tcp);
    if (!address) co_return fail("Адрес службы не разобран");
    tcp::socket socket(loop);
    auto [error] = co_await socket.async_connect(tcp::endpoint(address->address, address->port), as_value);
    if (error) co_return fail("Служба Q-Zandrel не запущена");
    socket.set_option(tcp::no_delay(true), error);
    socket.set_option(asio::socket_base::send_buffer_size(send_buffer), error);
    co_return Stream(std::move(socket));
}

}  // namespace

struct ServiceLink::State {
    explicit State(std::function<void()> news) : news(std::move(news)) {}

    const std::function<void()> news;

    // Of the program's threads and this one
    mutable std::mutex lock;
    std::deque<ClientCommand> commands;  // not written yet
    std::vector<ServiceEvent> events;    // not taken yet
    Status status;
    std::optional<Endpoint> endpoint;  // to talk to
    int wish = 0;                      // counts the changes of `endpoint`
    bool ending = false;

    Loop loop;
    Signal changed{loop};  // something of the above
    std::jthread thread;

    auto locked(auto what) const {
        const std::lock_guard guard(lock);
        return what();
    }
    void change(auto how) {
        locked(std::move(how));
        asio::post(loop, [this] { changed.raise(); });
    }
    // What a conversation tells the program counts until the program wants another one.
    void tell(int from_wish, auto what) {
        const bool counts = locked([&] { return wish == from_wish && (what(), true); });
        if (counts && news) news();
    }

    Task<> run();
    Task<> until_unwanted(int from_wish);
    Task<std::string> talk(Endpoint endpoint, int from_wish);
};

namespace {

using State = ServiceLink::State;

class Connection {
public:
    Connection(State& state, int wish, Stream stream, bool last_try)
        : state_(state), wish_(wish), stream_(std::move(stream)), last_try_(last_try) {}

    Task<std::string> run(command::Hello hello) {
        const auto sent = co_await write_frame(stream_, pack_frame(ClientCommand(hello)));
        if (!sent) co_return sent.error().text;
        const auto ended = co_await (read() || write());
        co_return std::visit([](const auto& reason) { return reason; }, ended);
    }
    // The service may let the program in later.
    bool refused() const { return refused_; }

private:
    Task<std::string> write() {
        for (;;) {
            const bool about_ring = ring_answer_.has_value();
            std::optional<Result<Bytes>> frame;
            if (about_ring) {
                frame = pack_frame(ClientCommand(*std::exchange(ring_answer_, {})));
            } else {
                const bool ended = state_.locked([&] {
                    if (!state_.commands.empty()) frame = pack_frame(state_.commands.front());
                    return !frame && state_.ending && (heard_ || !wrote_);
                });
                if (ended) co_return "";
            }
            if (!frame) {
                co_await state_.changed.wait();
                continue;
            }
            // One that can't be sent must not end the next conversation too.
            const bool too_large = !*frame;
            const auto sent = co_await write_frame(stream_, std::move(*frame));
            if (!about_ring && (sent || too_large)) state_.locked([&] { state_.commands.pop_front(); });
            wrote_ = true;
            if (!sent) co_return sent.error().text;
        }
    }

    Task<std::string> read() {
        Bytes body;
        auto first = co_await within(first_event_limit, read_message<ServiceEvent>(stream_, body));
        if (!first) co_return "служба не ответила после подключения";
        heard_ = true;
        state_.changed.raise();
        for (auto event = std::move(*first);; event = co_await read_message<ServiceEvent>(stream_, body)) {
            if (!event) co_return event.error().code == unreadable ? ServiceLink::other_version : event.error().text;
            if (std::holds_alternative<event::Denied>(*event)) {
                refused_ = !last_try_;
                if (last_try_) pass_on(std::move(*event));
                co_return "Служба не приняла это окно";
            }
            if (const auto* ring = std::get_if<event::FrameRing>(&*event)) {
                auto opened = ring::Reader::open(ring->name, ring->slot_count, ring->slot_size);
                ring_answer_ = {opened.has_value()};
                if (opened) ring_ = std::move(*opened);
                state_.changed.raise();
            } else if (const auto* place = std::get_if<event::FrameInRing>(&*event)) {
                if (auto picture = read_ring({place->slot, place->sequence})) pass_on(std::move(*picture));
            } else {
                pass_on(std::move(*event));
            }
        }
    }

    void pass_on(ServiceEvent event) {
        state_.tell(wish_, [&] {
            state_.events.push_back(std::move(event));
            state_.status.phase = ServiceLink::Status::open;
        });
    }

    std::optional<ServiceEvent> read_ring(ring::Place place) {
        std::optional<ServiceEvent> picture;
        {
            const perf::Span timing("ipc.shm_read");
            if (ring_) picture = ring_->read(place);
        }
        if (!picture) perf::record("ipc.shm_miss", {});
        return picture;
    }

    State& state_;
    const int wish_;
    Stream stream_;
    const bool last_try_;
    bool refused_ = false;
    bool wrote_ = false, heard_ = false;  // a program that leaves before the service has looked at it is not let in
    std::optional<ring::Reader> ring_;
    std::optional<command::FrameRingAttached> ring_answer_;  // not written yet
};

Task<Result<update_retry::Reply>> ask(Loop& loop, Endpoint endpoint, std::string version) {
    auto stream = co_await connect_to(loop, endpoint);
    if (!stream) co_return fail(stream.error());
    const ClientCommand question = command::HelloUpdateRetry{endpoint.pass, endpoint.admin, std::move(version)};
    const auto sent = co_await write_frame(*stream, pack_frame(question));
    if (!sent) co_return fail(sent.error());
    Bytes body;
    co_return co_await read_message<update_retry::Reply>(*stream, body);
}

}  // namespace

Task<> State::run() {
    for (;;) {
        const auto [to, from_wish] = locked([&] { return std::pair(endpoint, wish); });
        if (to) {
            const auto ended = co_await unless(until_unwanted(from_wish), talk(*to, from_wish));
            tell(from_wish, [&] {
                endpoint.reset();
                status = {Status::closed, ended.value_or("")};
            });
        }
        while (locked([&] { return wish == from_wish && !ending; })) co_await changed.wait();
        // What was wished for just before the end still counts.
        if (locked([&] { return ending && wish == from_wish; })) co_return;
    }
}

Task<> State::until_unwanted(int from_wish) {
    while (locked([&] { return wish == from_wish && !ending; })) co_await changed.wait();
    if (locked([&] { return wish == from_wish; })) co_await pause_for(parting_limit);
}

Task<std::string> State::talk(Endpoint to, int from_wish) {
    const bool pipe = !to.pipe.empty();
    for (int attempt = 1;; ++attempt) {
        auto stream = co_await connect_to(loop, to);
        if (!stream) co_return stream.error().text;
        Connection connection(*this, from_wish, std::move(*stream), !pipe || attempt == max_tries);
        auto reason = co_await connection.run({to.pass, to.admin});
        if (!connection.refused()) co_return reason;
        co_await pause_for(attempt * retry_pause);
    }
}

ServiceLink::ServiceLink(std::function<void()> news) : state_(std::make_unique<State>(std::move(news))) {
    spawn(state_->loop, "служба", state_->run());
    state_->thread = start_thread("служба", [state = state_.get()] { state->loop.run(); });
}

ServiceLink::~ServiceLink() {
    state_->change([&] { state_->ending = true; });
    state_->thread.join();
}

void ServiceLink::connect(Endpoint endpoint) {
    state_->change([&] {
        state_->endpoint = std::move(endpoint);
        state_->status = {Status::connecting, ""};
        ++state_->wish;
    });
}

void ServiceLink::send(ClientCommand command) {
    state_->change([&] { state_->commands.push_back(std::move(command)); });
}

std::vector<ServiceEvent> ServiceLink::take_events() {
    return state_->locked([&] { return std::exchange(state_->events, {}); });
}

ServiceLink::Status ServiceLink::status() const {
    return state_->locked([&] { return state_->status; });
}

Loop& ServiceLink::loop() { return state_->loop; }

Task<update_retry::Reply> ask_update_retry(Loop& loop, Endpoint endpoint, std::string version) {
    auto reply = co_await within(question_limit, ask(loop, std::move(endpoint), version));
    if (reply && *reply) co_return std::move(**reply);
    co_return update_retry::Reply{0, std::move(version), false};
}

}  // namespace qz
