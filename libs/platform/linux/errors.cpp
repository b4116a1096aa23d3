#include "platform/errors.h"

#include <errno.h>

#include <system_error>

namespace qz::platform {

int code_of(int errno_value) {
    switch (errno_value) {
        case ENOENT:
        case ENOTDIR:
            return missing;
        case EACCES:
        case EPERM:
        case EROFS:
            return denied;
        case ENOMEM:
            return no_memory;
        case EWOULDBLOCK:
        case ETXTBSY:
            return in_use;
        case EEXIST:
        case ENOTEMPTY:
            return exists;
        case ESRCH:
            return gone;
        case EADDRINUSE:
            return already_there;
        case EBUSY:
            return busy;
        case ELOOP:
            return redirected;
        default:
            return 10000 + errno_value;
    }
}

std::string reason_of(int errno_value) {
    switch (errno_value) {
        case ENOENT:
            return "нет такого файла или папки";
        case EACCES:
        case EPERM:
            return "отказано в доступе";
        case ENOSPC:
        case EDQUOT:
            return "на диске нет места";
        case EROFS:
            return "диск доступен только для чтения";
        case EISDIR:
            return "это папка";
        case ENOTDIR:
            return "это не папка";
        case EIO:
            return "ошибка ввода-вывода";
        case ENAMETOOLONG:
            return "слишком длинное имя";
        case ENOMEM:
            return "не хватает памяти";
        case EADDRINUSE:
            return "занят другой программой";
        default:
            return std::generic_category().message(errno_value);
    }
}

std::unexpected<Error> os_failure(std::string_view what, int errno_value) {
    if (!errno_value) errno_value = errno;
    std::string text(what);
    if (!text.empty()) text += ": ";
    text += reason_of(errno_value);
    return fail(std::move(text), code_of(errno_value));
}

}  // namespace qz::platform
