#pragma once
#include <memory>

#include "base/bytes.h"

struct evp_md_ctx_st;  // of the library underneath

namespace qz::proto {

ByteArray<32> sha256(ByteView bytes);

// The same for what comes piece by piece.
class Sha256 {
public:
    Sha256();
    Sha256& add(ByteView bytes);
    ByteArray<32> digest();  // once

private:
    std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> state_;
};

}  // namespace qz::proto
