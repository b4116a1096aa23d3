#pragma once
#include "base/bytes.h"

namespace qz::proto {

ByteArray<32> sha256(ByteView bytes);

}  // namespace qz::proto
