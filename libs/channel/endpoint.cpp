#include "channel/endpoint.h"

#include <fstream>

#include "base/address.h"

namespace qz {

Result<GatePass> read_pass(const platform::Path& file) {
    std::ifstream in(file, std::ios::binary);
    if (!in) return fail("Нет пропуска службы");
    GatePass pass;
    in.read(reinterpret_cast<char*>(pass.data()), pass.size());
    if (!in || in.peek() != EOF) return fail("Пропуск службы повреждён");
    return pass;
}

std::string instance_suffix() {
    std::string suffix = "-";
    for (const char c : platform::variable("QZ_INSTANCE").value_or("")) {
        const bool kept =
            (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
        if (kept && suffix.size() <= 24) suffix += c;
    }
    return suffix.size() > 1 ? suffix : "";
}

std::string pipe_name() { return "Q-Zandrel-Client" + instance_suffix(); }

Result<Endpoint> resolve_endpoint() {
    const auto text = platform::variable("QZ_LOCAL_ADDR");
    if (!text) return Endpoint{.pipe = pipe_name()};
    if (!parse_address(*text)) return fail("Адрес службы не разобран");
    const auto file = platform::variable("QZ_LOCAL_TOKEN");
    const auto pass = read_pass(file ? platform::Path(*file) : platform::default_state_dir() / "gate");
    if (!pass) return fail(pass.error());
    return Endpoint{.tcp = *text, .pass = *pass};
}

}  // namespace qz
