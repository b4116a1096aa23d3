// Buffers for a stream of large results, used again once nobody holds them any more.
#pragma once
#include <atomic>
#include <memory>
#include <vector>

#include "base/bytes.h"

namespace qz {

// One thread takes buffers; any thread may hold one and let it go.
class Recycler {
public:
    std::shared_ptr<Bytes> take() {
        for (auto& buffer : buffers_) {
            if (buffer.use_count() != 1) continue;
            std::atomic_thread_fence(std::memory_order_acquire);  // what others did with it comes first
            return buffer;
        }
        return buffers_.emplace_back(std::make_shared<Bytes>());
    }

private:
    std::vector<std::shared_ptr<Bytes>> buffers_;
};

}  // namespace qz
