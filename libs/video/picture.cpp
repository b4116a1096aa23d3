#include "video/picture.h"

#include <algorithm>

namespace qz::picture {

bool codable(Size size) {
    return size.even() && size.width >= 2 && size.width <= 4096 && size.height >= 2 && size.height <= 2160;
}

std::shared_ptr<Bytes> PictureBuffers::take(std::size_t size) {
    constexpr std::size_t most_spare = 4;
    std::unique_ptr<Bytes> bytes;
    {
        std::lock_guard lock(store_->mutex);
        auto& spare = store_->spare;
        const auto fits = std::ranges::find(spare, size, [](const auto& one) { return one->size(); });
        if (fits != spare.end()) {
            bytes = std::move(*fits);
            spare.erase(fits);
        }
    }
    if (!bytes) bytes = std::make_unique<Bytes>(size);
    return {bytes.release(), [store = store_](Bytes* done) {
                std::unique_ptr<Bytes> owned(done);
                std::lock_guard lock(store->mutex);
                if (store->spare.size() == most_spare) store->spare.pop_front();
                store->spare.push_back(std::move(owned));
            }};
}

}  // namespace qz::picture
