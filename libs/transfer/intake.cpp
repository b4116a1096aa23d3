#include "transfer/intake.h"

namespace qz::transfer {

void Intake::tell_limit() {
    if (!std::exchange(limit_told, true)) report.notice("Предел приёма файлов за сеанс (8 ГБ) исчерпан");
}

IncomingFile Intake::new_file() const {
    return {worker, [folder = folder]() -> Result<Path> { return folder; }, rights()};
}

std::shared_ptr<const void> Place::take() {
    if (!taken_.expired()) return {};
    const auto taken = std::make_shared<const char>();
    taken_ = taken;
    return taken;
}

}  // namespace qz::transfer
