// What the loop thread, the capturing thread and the bridge to a helper share of one desktop feed.
#pragma once
#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "desk/admission.h"
#include "desk/feed.h"
#include "desk/input_queue.h"
#include "platform/bell.h"
#include "screen/screens.h"

namespace qz {

// What is so on this desktop, as DesktopFeed tells it.
struct DesktopFacts {
    bool hidden = false;
    bool overloaded = false;
    bool input_blocked = false, input_unblockable = false, input_taken_back = false;
    bool dismissed = false;

    bool operator==(const DesktopFacts&) const = default;
};

struct FeedParts {
    FeedParts(std::function<void()> wake_host, std::vector<screen::LiveScreen> list, std::optional<std::uint8_t> pinned)
        : wake(std::move(wake_host)), screens(std::move(list), pinned) {}

    const std::function<void()> wake;  // from any thread: something of what is given back below changed
    bool in_helper = false;

    // Rings when whoever captures has something to do: input came, or another picture is of use.
    const platform::Bell bell;

    // The host's wishes.
    std::atomic<bool> live = false, key_frame = false, newcomer = false, logon_screen = false, controlled = false,
                      block_input = false;
    picture::Settings settings() const {
        std::lock_guard guard(lock_);
        return settings_;
    }
    void apply(const picture::Settings& settings) {
        std::lock_guard guard(lock_);
        settings_ = settings;
    }
    desk::InputQueue input;
    void push_input(const proto::InputEvent& event) {
        input.push(event);
        bell.ring();
    }
    screen::Choice screens;

    // What this PC plays. Only a helper hears that, and only the loop thread needs this.
    struct Sound {
        std::optional<std::string> device;  // as in DesktopFeed::listen
        std::deque<Bytes> packets;
        std::optional<std::string> error;
    } sound;

    // What whoever captures gives back.
    std::atomic<bool> helper_up = false;  // a helper does the work, and this process only passes on
    DesktopFacts facts() const {
        std::lock_guard guard(lock_);
        return facts_;
    }
    void change_facts(const std::function<void(DesktopFacts&)>& change) {
        {
            std::lock_guard guard(lock_);
            const auto before = facts_;
            change(facts_);
            if (facts_ == before) return;
        }
        wake();
    }
    FrameAdmission<std::shared_ptr<const Bytes>> pictures;
    // A new place replaces the old one, a new shape everything.
    void put_cursor(std::vector<Bytes> pieces);
    std::vector<Bytes> take_cursor() {
        std::lock_guard guard(lock_);
        return std::exchange(cursor_, {});
    }
    void put_window_frame(DesktopFeed::WindowFrame frame) {
        {
            std::lock_guard guard(lock_);
            frame.change = window_frame_.change + 1;
            window_frame_ = frame;
        }
        wake();
    }
    DesktopFeed::WindowFrame window_frame() const {
        std::lock_guard guard(lock_);
        return window_frame_;
    }

private:
    mutable std::mutex lock_;
    picture::Settings settings_{.limits = picture::Limits{}};
    DesktopFacts facts_;
    std::vector<Bytes> cursor_;
    DesktopFeed::WindowFrame window_frame_;
};

}  // namespace qz
