#include "video/output_budget.h"

#include <algorithm>

#include "diag/log.h"
#include "pixels/downscale.h"

namespace qz::picture {
namespace {

constexpr auto first_refill = 1s;      // a new budget starts full and earns nothing until then
constexpr auto history_length = 6s;    // windows over which the rate must hold
constexpr auto burst_window = 1s;      // younger windows may use the whole capacity
constexpr auto held_interval = 200ms;  // from one picture to the next after a refusal
constexpr auto probe_after = 10s;      // before trying the full size again
constexpr auto probe_after_fast = 1s;  // from 6 Mbit/s up
constexpr Size smallest{320, 180};
constexpr std::uint64_t byte_credit = 8'000'000'000;  // bits x nanoseconds

}  // namespace

OutputBudget::OutputBudget(Instant now, std::uint32_t bitrate)
    : refilled_(now + first_refill), last_(now), bitrate_(bitrate), level_(capacity()) {}

std::uint64_t OutputBudget::available(Instant now, std::uint32_t bitrate) {
    earned_ += Credit(elapsed(last_, now).count()) * bitrate_;
    last_ = std::max(last_, now);
    if (now > refilled_) {
        const auto credit = Credit((now - refilled_).count()) * bitrate_ + remainder_;
        level_ += std::uint64_t(credit / byte_credit);
        remainder_ = std::uint64_t(credit % byte_credit);
        refilled_ = now;
    }
    // What went out at a much higher rate must not keep the picture still for seconds.
    if (bitrate < bitrate_ / 2) history_.clear();
    bitrate_ = bitrate;
    level_ = std::min(level_, capacity());
    while (!history_.empty() && elapsed(history_.front().time, now) >= history_length) history_.pop_front();

    // Since each picture that went out, what was sent must stay within what was earned and half a second more.
    auto result = level_;
    std::uint64_t sent = 0;
    for (auto entry = history_.rbegin(); entry != history_.rend(); ++entry) {
        sent += entry->bytes;
        const auto allowed = elapsed(entry->time, now) < burst_window
                                 ? capacity()
                                 : std::uint64_t((earned_ - entry->earned) / byte_credit) + bitrate / 16;
        result = std::min(result, allowed > sent ? allowed - sent : 0);
    }
    return result;
}

Size OutputBudget::size(Size picture) const { return pixels::fitted(picture, raster_.value_or(picture)); }

std::optional<Size> OutputBudget::admit_picture(Size picture, Instant now, std::uint32_t bitrate,
                                                std::chrono::milliseconds frame) {
    const auto room = available(now, bitrate);
    if (holding_ && last_admitted_ && now < *last_admitted_ + held_interval) return std::nullopt;
    // The encoder makes a picture as coarse as the room asks, so there is no need to save for one like the last.
    if (room < (holding_ ? std::min(last_size_, capacity()) : capacity() / 16)) return std::nullopt;
    const auto patience = bitrate < 6'000'000 ? probe_after : probe_after_fast;
    if (reduced_since_ && elapsed(*reduced_since_, now) >= patience && room * 100 >= capacity() * 90 &&
        last_size_ <= std::uint64_t(frame.count()) * bitrate / 8000) {
        raster_.reset();
        reduced_since_.reset();
        holding_ = false;
        diag("Auto output: проба восстановления геометрии; byte budget сохранён");
    }
    return size(picture);
}

OutputBudget::Verdict OutputBudget::admit_unit(Size picture, Size encoded, std::size_t bytes, bool key) {
    generated_ += bytes;
    if (bytes <= available(last_, bitrate_)) {
        level_ -= bytes;
        history_.push_back({last_, bytes, earned_});
        admitted_ += bytes;
        last_size_ = bytes;
        last_admitted_ = last_;
        if (!raster_) {
            holding_ = false;
            reduced_since_.reset();
        }
        return Verdict::sent;
    }
    holding_ = true;
    if (!reduced_since_) reduced_since_ = last_;
    last_size_ = std::min<std::uint64_t>(bytes, capacity());
    if (bytes <= capacity()) return Verdict::held;

    const auto least = pixels::fitted(picture, smallest);
    const Size next{std::max(encoded.width / 2 & ~1u, least.width), std::max(encoded.height / 2 & ~1u, least.height)};
    if (next == encoded) return Verdict::hopeless;
    diag(
        "Auto output: requested_bps={}, AU (IDR={}) {} байт не допущен; новый растр {}x{}, raw interval >= {} мс; "
        "generated={} admitted={}",
        bitrate_, key, bytes, next.width, next.height, held_interval / 1ms, generated_, admitted_);
    raster_ = next;
    reduced_since_ = last_;
    return Verdict::smaller;
}

}  // namespace qz::picture
