#include "support/window.h"

#include <png.h>

#include <algorithm>

namespace qz::test {

Window::Window(Endpoint endpoint, std::function<void(const ServiceEvent&)> seen) : seen_(std::move(seen)) {
    link_.connect(std::move(endpoint));
}

void Window::receive() {
    const auto status = link_.status();
    auto events = link_.take_events();
    if (seen_)
        for (const auto& event : events) seen_(event);
    const std::lock_guard lock(mutex_);
    for (auto& event : events)
        if (auto* frame = std::get_if<event::Frame>(&event))
            picture_ = std::move(frame->picture);
        else
            events_.push_back(std::move(event));
    if (status.phase == ServiceLink::Status::closed) ended_ = status.reason;
    came_.notify_all();
}

std::optional<ServiceEvent> Window::wait(const std::function<bool(const ServiceEvent&)>& wanted,
                                         std::chrono::duration<double> limit) {
    std::unique_lock lock(mutex_);
    auto found = events_.end();
    came_.wait_for(lock, limit, [&] {
        found = std::ranges::find_if(events_, wanted);
        return found != events_.end() || ended_;
    });
    if (found == events_.end()) return {};
    ServiceEvent event = std::move(*found);
    events_.erase(found);
    return event;
}

std::optional<event::Picture> Window::wait_picture(std::chrono::duration<double> limit) {
    std::unique_lock lock(mutex_);
    came_.wait_for(lock, limit, [&] { return picture_ || ended_; });
    return std::exchange(picture_, {});
}

std::optional<std::string> Window::ended() {
    std::lock_guard lock(mutex_);
    return ended_;
}

bool save_png(const event::Picture& picture, const std::string& file) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = picture.width;
    image.height = picture.height;
    image.format = PNG_FORMAT_BGRA;
    return png_image_write_to_file(&image, file.c_str(), false, picture.pixels->data(), 0, nullptr);
}

}  // namespace qz::test
