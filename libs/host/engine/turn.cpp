#include "host/engine/turn.h"

#include "host/sessions/packet.h"
#include "host/sessions/video_out.h"

namespace qz::host {

namespace {

// A late tick is not made up for: the next one comes a whole period later.
Task<> every(Clock::duration period, Host& host, void (*work)(Host&)) {
    for (;;) {
        work(host);
        co_await pause_for(period);
    }
}

Task<> handle_items(Host& host) {
    while (auto item = co_await host.items.pop()) {
        try {
            co_await (*item)(host);
        } catch (const boost::system::system_error& error) {
            if (error.code() == asio::error::operation_aborted) throw;
            report_escaped("host", std::current_exception());
        } catch (...) {
            report_escaped("host", std::current_exception());
        }
    }
}

Task<> send_unanswered(Host& host) {
    while (auto request = co_await host.unanswered.pop()) co_await host.server.call(std::move(*request));
}

Task<> send_pictures(Host& host) {
    for (;;) {
        co_await host.video_news.wait();
        send_video(host);
    }
}

Task<> receive(Host& host, std::uint64_t serial) {
    link::PathPacket packet;
    while (auto* seat = host.seats.by_serial(serial)) {
        if (!co_await seat->path.receive(packet)) co_return;
        if ((seat = host.seats.by_serial(serial))) on_packet(host, *seat, packet);
    }
}

}  // namespace

void start_receiving(Host& host, Seat& seat) { host.tasks.spawn("seat", receive(host, seat.serial)); }

void start_turning(Host& host) {
    host.tasks.spawn("host", handle_items(host));
    host.tasks.spawn("server", send_unanswered(host));
    host.tasks.spawn("video", send_pictures(host));
    (void)every;
}

}  // namespace qz::host
