#include "helpers/launch.h"
#include "platform/sessions.h"
#include "transfer/clipboard/helper.h"

namespace qz::clip {
namespace {

class OwnAccess : public Access {
public:
    std::optional<std::uint32_t> change(const Grant&) override { return clipboard_.change(); }
    std::optional<Snapshot> read(const Grant&) override {
        if (auto text = read_text(clipboard_)) return Snapshot{std::move(text)};
        if (auto list = read_files(clipboard_)) return Snapshot{std::move(list)};
        return Snapshot{read_image(clipboard_)};
    }
    std::optional<Applied> apply(const Value& value, std::uint32_t change, const Grant& grant) override {
        return clip::apply(clipboard_, value, change, [&] { return grant.valid(); });
    }

private:
    platform::Clipboard clipboard_;
};

}  // namespace

std::unique_ptr<Access> clipboard_access() {
    if (platform::own_session()) return std::make_unique<OwnAccess>();
    return helper_access([](const auto& address, std::string_view pass) {
        return helpers::launch_session_helper(address, pass, helpers::Helper::clipboard);
    });
}

}  // namespace qz::clip
