#include "terminal/printout.h"

namespace qz::terminal {

namespace msg = proto::terminal;

namespace {
constexpr auto patience = 2s;
constexpr std::size_t most_early = 1024;  // pieces
// The specialist's program shows output as it is, so it has to do in both languages.
constexpr std::string_view missing = "\n[часть вывода не дошла / some output is missing]\n";
}  // namespace

Messages Printout::receive(Message message, Instant now) {
    Messages told;
    if (const auto* output = std::get_if<msg::Output>(&message)) {
        if (output->run > run_) {
            while (!early_.empty()) skip_missing(told);
            run_ = output->run;
            next_ = 0;
        }
        if (output->run < run_ || output->piece < next_) return {std::move(message)};
        if (early_.empty()) since_ = now;
        if (early_.size() < most_early) early_.try_emplace(output->piece, std::move(message));
        tell(told);
        if (!told.empty()) since_ = now;
    } else if (const auto* status = std::get_if<msg::Status>(&message);
               status && status->run == run_ && !early_.empty()) {
        end_ = std::move(message);
    } else {
        told.push_back(std::move(message));
    }
    return told;
}

Messages Printout::tick(bool road_is_open, Instant now) {
    Messages told;
    if (!road_is_open) since_ = now;
    if (!early_.empty() && elapsed(since_, now) >= patience) {
        since_ = now;
        skip_missing(told);
    }
    return told;
}

void Printout::skip_missing(Messages& told) {
    told.push_back(msg::Output{run_, next_, Bytes(missing.begin(), missing.end())});
    next_ = early_.begin()->first;
    tell(told);
}

void Printout::tell(Messages& told) {
    for (; !early_.empty() && early_.begin()->first == next_; ++next_) {
        told.push_back(std::move(early_.begin()->second));
        early_.erase(early_.begin());
    }
    if (end_ && early_.empty()) {
        told.push_back(std::move(*end_));
        end_.reset();
    }
}

}  // namespace qz::terminal
