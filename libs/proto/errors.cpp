#include "proto/errors.h"

namespace qz::proto {

std::unexpected<Error> fail(ProtoError kind) {
    static constexpr const char* texts[] = {
        "кадр слишком большой",    "сообщение не разобрано",
        "подпись не сошлась",      "билет реле не принят",
        "не сошлась криптография", "проверка безопасности: половинка ключа не сошлась с обязательством"};
    return fail(texts[kind - frame_too_large], kind);
}

}  // namespace qz::proto
