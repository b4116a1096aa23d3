#include "platform/linux/json_file.h"

#include <fcntl.h>

#include <cstdio>

#include "platform/errors.h"
#include "platform/locks.h"

namespace qz::platform {
namespace {

constexpr std::uint64_t largest = 64 << 20;

}  // namespace

Result<Json> load_json(const Path& path) {
    const Handle file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file && errno == ENOENT) return Json::object();
    if (!file) return os_failure(path.string());
    const auto content = read_file(file, largest);
    if (!content) return fail(content.error());
    auto json = Json::parse(*content, nullptr, false);
    return json.is_object() ? std::move(json) : Json::object();
}

Json read_json(const Path& path) { return load_json(path).value_or(Json::object()); }

Result<> change_json(const Path& path, const std::function<Result<>(Json&)>& change) {
    std::error_code error;
    create_directories(path.parent_path(), error);
    const auto lock = lock_private_file(Path(path) += ".lock", 5s);
    if (!lock) return fail(lock.error());

    auto json = load_json(path);
    if (!json) return fail(json.error());
    const auto before = *json;
    if (auto changed = change(*json); !changed) return changed;
    if (*json == before) return {};  // a busy disk may take long
    if (json->empty()) {
        remove(path, error);
        return error ? os_failure(path.string(), error.value()) : Result<>();
    }
    const auto fresh = Path(path) += ".new";
    const Handle file(open(fresh.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
    if (!file) return os_failure(fresh.string());
    const auto text = json->dump(1, ' ', false, Json::error_handler_t::replace);
    if (auto written = write_file(file, as_bytes(text)); !written) return written;
    if (auto flushed = flush(file); !flushed) return flushed;
    if (rename(fresh.c_str(), path.c_str()) != 0) return os_failure(path.string());
    return {};
}

}  // namespace qz::platform
