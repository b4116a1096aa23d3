#include "channel/sentences.h"

#include "base/text.h"
#include "proto/pc_number.h"

namespace qz {

std::string specialist_number(std::string_view text) {
    while (!text.empty() && !next_line(text).starts_with(sentence::connects)) {
    }
    while (!text.empty())
        if (auto number = proto::digits9(next_line(text))) return std::move(*number);
    return {};
}

}  // namespace qz
