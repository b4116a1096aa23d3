#include "proto/terminal.h"

#include "proto/compact.h"

namespace qz::proto {

namespace terminal {

bool bounded(const Message& message) {
    if (const auto* run = std::get_if<Run>(&message))
        return run->run && run->shell <= 1 && !run->command.empty() && run->command.size() <= 4096 &&
               !run->command.contains('\0') && run->timeout_ms && run->timeout_ms <= 30'000 && run->output_cap &&
               run->output_cap <= 262'144;
    if (const auto* output = std::get_if<Output>(&message)) return !output->data.empty() && output->data.size() <= 4096;
    return true;
}

bool is_request(const Message& message) {
    return std::holds_alternative<Open>(message) || std::holds_alternative<Run>(message) ||
           std::holds_alternative<Cancel>(message);
}

}  // namespace terminal

template void pack_to(Bytes&, const terminal::Message&);
template std::optional<terminal::Message> unpack(ByteView, const char**);

}  // namespace qz::proto
