#include "proto/describe.h"
#include "proto/wire.h"

namespace qz::proto {

std::string describe(const Wire& message) {
    Description description;
    description.value(message);
    return std::move(description.text);
}

}  // namespace qz::proto
