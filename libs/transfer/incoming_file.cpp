#include "transfer/incoming_file.h"

#include <mutex>

#include "proto/sha256.h"

namespace qz::transfer {

constexpr std::size_t worth_writing = 65536, much_waiting = 8 << 20;  // bytes that wait

struct IncomingFile::State {
    // Of the loop and the worker
    std::mutex mutex;
    Bytes waiting;
    bool writing = true;  // a worker takes what waits
    bool created = false;
    Result<> result;

    // Of the worker that holds this
    std::mutex at_work;
    Place place;
    FileRights rights;
    std::optional<Staged> file;
    proto::Sha256 content;

    ~State() {
        if (!file) return;
        (void)rights.run([&]() -> Result<> {
            file.reset();
            return {};
        });
    }

    Result<> create() {
        auto made = rights.run([&]() -> Result<Staged> {
            const auto folder = place();
            if (!folder) return fail(folder.error());
            return Staged::file(*folder);
        });
        if (!made) return fail(made.error());
        file.emplace(std::move(*made));
        return {};
    }

    // Until nothing waits any more.
    void write() {
        const std::lock_guard working(at_work);
        if (!file && result) settle(create());
        while (const auto part = next()) {
            settle(platform::write_file(file->handle(), *part));
            content.add(*part);
        }
    }

    std::optional<Bytes> next() {
        const std::lock_guard lock(mutex);
        writing = result && !waiting.empty();
        if (!writing) return {};
        return std::exchange(waiting, {});
    }

    void settle(Result<> done) {
        const std::lock_guard lock(mutex);
        created = file.has_value();
        if (result) result = std::move(done);
    }
};

IncomingFile::IncomingFile(const Worker& worker, Place place, FileRights rights)
    : worker_(worker), state_(std::make_shared<State>()) {
    state_->place = std::move(place);
    state_->rights = std::move(rights);
    worker_([state = state_] { state->write(); });
}

IncomingFile& IncomingFile::operator=(IncomingFile&& other) noexcept {
    std::swap(worker_, other.worker_);
    std::swap(state_, other.state_);
    return *this;
}

IncomingFile::~IncomingFile() {
    if (state_) worker_([state = std::move(state_)] {});  // deleting may take a while, too
}

bool IncomingFile::created() const {
    const std::lock_guard lock(state_->mutex);
    return state_->created;
}

Result<> IncomingFile::state() const {
    const std::lock_guard lock(state_->mutex);
    return state_->result;
}

bool IncomingFile::behind() const {
    const std::lock_guard lock(state_->mutex);
    return state_->waiting.size() > much_waiting;
}

void IncomingFile::append(ByteView bytes) {
    {
        const std::lock_guard lock(state_->mutex);
        qz::append(state_->waiting, bytes);
        if (state_->waiting.size() < worth_writing || std::exchange(state_->writing, true)) return;
    }
    worker_([state = state_] { state->write(); });
}

Pending<Result<Path>> IncomingFile::finish(Last last) && {
    auto work = [state = std::move(state_), last = std::move(last)](const Stop& stop) mutable {
        state->write();
        const std::lock_guard working(state->at_work);
        if (!state->result) return Result<Path>(fail(state->result.error()));
        return state->rights.run([&] { return last(*state->file, state->content.digest(), stop); });
    };
    return {worker_, std::move(work)};
}

}  // namespace qz::transfer
