#include "video/picture.h"

namespace qz::picture {

bool codable(Size size) {
    return size.even() && size.width >= 2 && size.width <= 4096 && size.height >= 2 && size.height <= 2160;
}

std::shared_ptr<Bytes> PictureBuffers::take(std::size_t size) {
    constexpr std::size_t most_spare = 3;
    std::unique_ptr<Bytes> bytes;
    {
        std::lock_guard lock(store_->mutex);
        if (!store_->spare.empty()) {
            bytes = std::move(store_->spare.back());
            store_->spare.pop_back();
        }
    }
    if (!bytes) bytes = std::make_unique<Bytes>();
    bytes->resize(size);
    return {bytes.release(), [store = store_](Bytes* done) {
                std::unique_ptr<Bytes> owned(done);
                std::lock_guard lock(store->mutex);
                if (store->spare.size() < most_spare) store->spare.push_back(std::move(owned));
            }};
}

}  // namespace qz::picture
