#include "transfer/intake.h"

#include "platform/errors.h"

namespace qz::transfer {

void Intake::tell_limit() {
    if (!std::exchange(limit_told, true)) report.notice("Предел приёма файлов за сеанс (8 ГБ) исчерпан");
}

IncomingFile Intake::new_file(const std::string& below) const {
    const auto place = [folder = folder, below]() -> Result<Path> {
        if (below.empty()) return folder;
        const auto held = platform::make_folders(folder);
        if (!held) return fail(held.error());
        if (const auto made = platform::create_plain_folder(*held, below);
            !made && made.error().code != platform::exists)
            return fail(made.error());
        return folder / below;
    };
    return {worker, place, rights()};
}

std::shared_ptr<const void> Place::take() {
    if (!taken_.expired()) return {};
    const auto taken = std::make_shared<const char>();
    taken_ = taken;
    return taken;
}

}  // namespace qz::transfer
