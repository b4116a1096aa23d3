#include "transfer/clipboard/image_out.h"

#include <algorithm>

namespace qz::clip {
namespace {

constexpr std::size_t at_once = 128;
constexpr std::size_t last_part_every = 16;
constexpr int least_rounds = 3, most_rounds = 12;
constexpr auto answers_within = 1s;  // after the last part
constexpr auto gives_up = 20s;

// After so many it is unlikely that any part is still missing.
int rounds(std::size_t count, double loss) {
    int rounds = 1;
    for (double missing = double(count) * loss; rounds < most_rounds && missing > 0.01; missing *= loss) ++rounds;
    return loss > 0 ? std::max(rounds, least_rounds) : 1;
}

}  // namespace

ImageOut::ImageOut(std::uint32_t id, std::shared_ptr<const Bytes> image)
    : id_(id),
      image_(std::move(image)),
      count_(proto::image_part_count(image_->size())),
      pieces_(count_),
      moved_(Clock::now()) {}

ImageOut::State ImageOut::step(const Road& road) {
    const auto room = std::min(road.room, at_once);
    if (!answered_) {
        const auto end = count_ * rounds(count_, road.loss);
        if (next_ < end)
            send_unheard(road, room, end);
        else if (road.heard < sent_)
            moved_ = Clock::now();  // the road may be away
        else if (elapsed(moved_) >= answers_within)
            return State::done;
    } else {
        if (pieces_.whole()) return State::done;
        for (std::size_t i = 0; i < room; ++i) {
            const auto piece = pieces_.next();
            if (!piece || !road.send(proto::image_part(id_, *piece, *image_))) break;
            pieces_.sent(*piece);
        }
    }
    return elapsed(moved_) < gives_up ? State::going : State::failed;
}

void ImageOut::send_unheard(const Road& road, std::size_t room, std::size_t end) {
    for (; room && next_ < end; --room) {
        const bool first_round = next_ < count_;
        const auto index = next_ % count_, last = count_ - 1;
        // The last part only comes before others of the first round. Otherwise a second image would get whole there,
        // and replace what was copied since.
        if (road.loss > 0 && first_round && index % last_part_every == 0 && (index < last || !last))
            (index ? road.send : road.send_surely)(proto::image_part(id_, last, *image_));
        if (!road.loss || index < last) {
            if (!road.send(proto::image_part(id_, index, *image_))) return;
            pieces_.sent(index);
        }
        ++next_;
        sent_ = moved_ = Clock::now();
    }
}

void ImageOut::take(const proto::ImageHeld& answer) {
    if (answer.id != id_) return;
    pieces_.held(answer.first, answer.bitmap);
    answered_ = true;
    moved_ = Clock::now();
}

}  // namespace qz::clip
