#include "link/video_writer.h"

#include <algorithm>
#include <deque>

#include "diag/tasks.h"
#include "proto/video.h"

namespace qz::link {
namespace {

constexpr std::size_t max_chunk = 1365;
constexpr std::size_t max_frame = 1'433'600;  // sealed
constexpr std::size_t parity_size = 1400;     // accounted for each group of chunks of a key frame
constexpr std::uint64_t max_frames = 2;
constexpr std::uint64_t max_bytes = 2 << 20;
constexpr auto stale_after = 400ms;  // on top of the time that the bytes before it need
constexpr auto too_long = 2s;        // for one picture; at a steady pace none takes half of that
constexpr auto most_credit = 30ms;   // of sending in advance, after a pause: any queue has room for it
constexpr std::uint64_t least_burst = 12'000, most_burst = 40'000;  // likewise, in bytes
constexpr auto head_start = 5ms;  // of sending in advance, for every picture: it shows whether the road carries more
constexpr auto written_together = 1ms;      // is told as one
constexpr std::size_t repeated_chunks = 8;  // frames up to this size are repeated on a rough road,
constexpr auto repeat_after = 4ms;          // when what loses several datagrams in a row is over
constexpr std::uint64_t fast_pace = 4'000'000;
constexpr auto fast_slack = 5ms, slow_slack = 20ms;  // shorter sleeps are left out

Clock::duration time_for(std::uint64_t bytes, std::uint64_t pace) {
    return std::chrono::nanoseconds(pace ? std::int64_t(double(bytes) * 8e9 / double(pace)) : 0);
}
Clock::duration credit(std::uint64_t pace) {
    return std::clamp<Clock::duration>(most_credit, time_for(least_burst, pace), time_for(most_burst, pace));
}

// What the sealed frame takes; nothing for one that breaks the limits.
std::optional<std::uint64_t> sealed_size(std::span<const ByteView> chunks, bool key) {
    std::uint64_t size = 0;
    for (const auto& chunk : chunks) {
        if (chunk.empty() || chunk.size() > max_chunk) return std::nullopt;
        size += chunk.size() + proto::seal_overhead;
    }
    if (chunks.empty() || chunks.size() > proto::max_chunks || size > max_frame) return std::nullopt;
    const auto groups = (chunks.size() + proto::parity_group - 1) / proto::parity_group;
    return size + (key ? groups * parity_size : 0);
}

struct Frame {
    std::vector<Bytes> packets;
    std::size_t repeats_from;  // packets from here on were sent before
    Instant queued_at;
    std::uint64_t bytes;
    std::uint64_t written_before;  // bytes_written when it was queued
    std::uint64_t recoveries;      // likewise
    bool key;
};

}  // namespace

struct VideoWriter::State {
    State(Loop& loop, Road road, Write write) : road(road), write(std::move(write)), news(loop) {}

    const Road road;
    Write write;
    bool rough = false;
    std::deque<Frame> queue;
    Figures figures;
    std::optional<Frame> current;  // being written
    std::uint64_t bytes_written = 0;
    std::vector<Written> written;
    std::uint64_t recoveries = 0;
    bool given_up = false;  // the picture that is being written
    std::uint64_t pace = 0;
    bool progress = false;
    bool closed = false;
    std::function<void()> wake;
    Signal news;  // a frame was queued, or the writer is gone

    void recover();
    void start_over() {
        if (current && !std::exchange(given_up, true)) leave_queue(*current);
        recover();
    }
    void leave_queue(const Frame& frame) {
        --figures.queued_frames;
        figures.queued_bytes -= frame.bytes;
    }
    void changed() {
        progress = true;
        if (wake) wake();
    }
    bool next_frame();
    void finish_frame(bool written);
    static Task<> run(std::shared_ptr<State> state);
};

VideoWriter::VideoWriter(Loop& loop, Road road, Write write)
    : state_(std::make_shared<State>(loop, road, std::move(write))) {
    spawn(loop, "video writer", State::run(state_));
}
VideoWriter::~VideoWriter() {
    state_->closed = true;
    state_->wake = nullptr;
    state_->news.raise();
}

void VideoWriter::set_pace(std::uint32_t bits_per_second) { state_->pace = bits_per_second; }
void VideoWriter::set_rough(bool rough) { state_->rough = rough; }
void VideoWriter::set_wake(std::function<void()> wake) { state_->wake = std::move(wake); }
void VideoWriter::recover() { state_->recover(); }
void VideoWriter::start_over() { state_->start_over(); }

void VideoWriter::State::recover() {
    ++recoveries;
    figures.need_key = true;
    for (const auto& frame : queue) leave_queue(frame);
    queue.clear();
    changed();
}

VideoWriter::Sent VideoWriter::send(ByteView blob, bool key, const Seal& seal) {
    auto& state = *state_;
    auto& figures = state.figures;
    constexpr Sent refused{false, true};
    const auto refuse_and_recover = [&] {
        state.recover();
        return refused;
    };
    if (figures.failed) return refused;
    if (figures.need_key && !key) return refuse_and_recover();
    if (figures.need_key && figures.queued_frames) return refused;
    const auto chunks = proto::blob_chunks(blob);
    const auto size = sealed_size(chunks, key);
    if (!size) return refuse_and_recover();
    if (figures.queued_frames >= max_frames || figures.queued_bytes + *size > max_bytes)
        return key ? refused : refuse_and_recover();

    Frame frame{{}, 0, Clock::now(), *size, state.bytes_written, state.recoveries, key};
    const auto add = [&](proto::Channel channel, ByteView payload) {
        return seal(channel, payload, frame.packets.emplace_back());
    };
    bool sealed = state.road == Road::relay ? proto::send_frame(chunks, key, add)
                                            : proto::send_frame_spread(chunks, state.rough, add);
    frame.repeats_from = frame.packets.size();
    if (state.road == Road::direct && state.rough && chunks.size() <= repeated_chunks)
        for (const auto chunk : chunks) sealed = sealed && add(proto::Channel::video, chunk);
    if (!sealed) return refuse_and_recover();
    state.queue.push_back(std::move(frame));
    ++figures.queued_frames;
    figures.queued_bytes += *size;
    state.news.raise();
    return {true, figures.need_key};
}

VideoWriter::Figures VideoWriter::figures() const {
    const auto& state = *state_;
    Figures figures = state.figures;
    if (state.current && !state.current->key)
        figures.oldest_pending_age = elapsed(state.current->queued_at);
    else if (!state.queue.empty() && !state.queue.front().key)
        figures.oldest_pending_age = elapsed(state.queue.front().queued_at);
    return figures;
}

std::vector<VideoWriter::Written> VideoWriter::take_written() { return std::exchange(state_->written, {}); }

std::optional<VideoWriter::Figures> VideoWriter::take_progress() {
    if (!std::exchange(state_->progress, false)) return std::nullopt;
    const Figures taken = figures();
    state_->figures.write_time = {};
    state_->figures.packets_since_take = 0;
    return taken;
}

bool VideoWriter::State::next_frame() {
    if (!queue.empty() && !queue.front().key) {
        const auto& frame = queue.front();
        const auto allowed = time_for(bytes_written - frame.written_before, pace) + stale_after;
        if (elapsed(frame.queued_at) >= allowed) recover();
    }
    if (queue.empty()) return false;
    current = std::move(queue.front());
    queue.pop_front();
    return true;
}

void VideoWriter::State::finish_frame(bool written) {
    const bool forgotten = std::exchange(given_up, false);
    if (!forgotten) leave_queue(*current);
    figures.last_frame_age = elapsed(current->queued_at);
    if (written && !forgotten) {
        figures.last_key = current->key;
        if (current->key && current->recoveries == recoveries) figures.need_key = false;
        changed();
    } else if (!written) {
        figures.failed = road == Road::relay;
        recover();
    }
    current.reset();
}

Task<> VideoWriter::State::run(std::shared_ptr<State> state) {
    auto& figures = state->figures;
    Instant clock = Clock::now();  // when what was sent so far should have left
    while (!state->closed && !figures.failed) {
        if (!state->next_frame()) {
            co_await state->news.wait();
            continue;
        }
        bool written = true, paused = false;
        auto left = state->current->bytes;
        clock = std::min(clock, Clock::now() - head_start);
        for (std::size_t i = 0; i < state->current->packets.size(); ++i) {
            const auto& packet = state->current->packets[i];
            if (i == state->current->repeats_from && state->queue.empty()) co_await pause_for(repeat_after);
            // Made for a road that was better: a smaller picture gets there sooner than the rest of this one.
            if (!state->given_up && time_for(left, state->pace) > too_long) state->start_over();
            if (state->given_up) break;
            left -= std::min<std::uint64_t>(left, packet.size());
            if (state->pace) {
                const auto now = Clock::now();
                clock = std::max(clock, now - credit(state->pace)) + time_for(packet.size(), state->pace);
                if (clock - now >= (state->pace >= fast_pace ? fast_slack : slow_slack)) {
                    // The burst before it tells best what the road carries.
                    if (!std::exchange(paused, true) && state->wake) state->wake();
                    co_await pause_for(clock - now);
                }
            }
            if (state->closed) co_return;
            if (state->given_up) break;
            const auto start = Clock::now();
            written = (co_await state->write(packet)).has_value();
            figures.write_time += elapsed(start);
            if (!written || state->closed) break;
            ++figures.packets_since_take;
            state->bytes_written += packet.size();
            if (i == 0 || state->written.empty() || elapsed(state->written.back().at, start) >= written_together)
                state->written.push_back({start, 0, state->current->key, i == 0});
            state->written.back().bytes += packet.size() - std::min(packet.size(), proto::seal_overhead);
        }
        state->finish_frame(written);
    }
}

}  // namespace qz::link
