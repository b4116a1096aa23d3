// The specialist's program in a measurement: it notes when which change of a desktop came to be seen.
#pragma once
#include <map>
#include <mutex>

#include "desktop.h"
#include "support/road.h"

namespace qz::bench {

class Specialist {
public:
    // Comes to work on the PC with this address or number, whose password is "open sesame".
    Specialist(const test::Service& own, const std::string& address)
        : root_("QZ_PLATFORM_ROOT", own.folder.path()),
          state_("QZ_CLIENT_DIR", own.folder / "state"),
          program_({.pipe = pipe_name(), .tcp = {}, .admin = true}, [this](const ServiceEvent& event) { see(event); }) {
        send(command::FrameRingOpen{true});
        send(command::Connect{address});
        const auto open = program_.wait<event::SeatStatus>([](const auto& status) { return status.needs_password; });
        if (!open) throw std::runtime_error("no session");
        session = open->session;
        send(command::Access{session, SecretText("open sesame")});
    }
    std::string session;

    void send(ClientCommand command) { program_.send(std::move(command)); }

    struct Seen {
        Instant at;
        int number;
        double likeness;  // of the part that this change was about, when it was told
    };
    // The pictures since the last call.
    std::vector<Seen> take() {
        std::lock_guard guard(mutex_);
        return std::exchange(seen_, {});
    }
    // To be told before the change is shown.
    void expect(int number, Part part) {
        std::lock_guard guard(mutex_);
        parts_.emplace(number, std::make_shared<Part>(std::move(part)));
    }
    event::Picture last() {
        std::lock_guard guard(mutex_);
        return last_;
    }

private:
    void see(const ServiceEvent& event) {
        const auto* frame = std::get_if<event::Frame>(&event);
        if (!frame) return;
        Seen seen{Clock::now(), number_in(frame->picture), 0};
        std::shared_ptr<Part> part;
        {
            std::lock_guard guard(mutex_);
            parts_.erase(parts_.begin(), parts_.lower_bound(seen.number));
            if (parts_.contains(seen.number)) part = parts_[seen.number];
        }
        if (part) seen.likeness = part->likeness(frame->picture);
        std::lock_guard guard(mutex_);
        last_ = frame->picture;
        seen_.push_back(seen);
    }

    std::mutex mutex_;
    std::map<int, std::shared_ptr<Part>> parts_;
    std::vector<Seen> seen_;
    event::Picture last_;
    const test::ScratchVariable root_, state_;
    test::Window program_;
};

}  // namespace qz::bench
