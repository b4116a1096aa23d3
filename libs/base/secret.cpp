#include "base/secret.h"

#include <string.h>

namespace qz {

void wipe(void* data, std::size_t size) {
    if (size) explicit_bzero(data, size);
}

}  // namespace qz
