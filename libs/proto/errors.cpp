#include "proto/errors.h"

namespace qz::proto {

std::unexpected<Error> fail(ProtoError kind) {
    const char* text = "";
    switch (kind) {
        case frame_too_large:
            text = "кадр слишком большой";
            break;
        case undecodable:
            text = "сообщение не разобрано";
            break;
        case bad_signature:
            text = "подпись не сошлась";
            break;
        case ticket_refused:
            text = "билет реле не принят";
            break;
        case crypto_mismatch:
            text = "не сошлась криптография";
            break;
    }
    return fail(text, kind);
}

}  // namespace qz::proto
