// Files and folders from a peer on their way to the disk, and with whose rights this PC's files are used.
#pragma once
#include <optional>
#include <string>

#include "base/result.h"
#include "platform/as_user.h"
#include "platform/files.h"
#include "transfer/work.h"

namespace qz::transfer {

using platform::Path;

// With whose rights files are opened and created.
struct FileRights {
    bool of_person_here = false;           // for a peer: those of whoever is at the screen, never all rights
    std::optional<std::uint32_t> of_user;  // whose program or clipboard named the file; else this process's own

    // Runs `work`, which returns a Result, with these rights; fails without running it when they can't be had.
    template <class F>
    std::invoke_result_t<F&> run(F work) const {
        const auto user = this->user();
        if (!user) return fail(user.error());
        return *user ? platform::as_user(**user, std::move(work)) : work();
    }

private:
    Result<std::optional<platform::User>> user() const;
};
inline constexpr FileRights as_person_here{.of_person_here = true, .of_user = {}};

// A new file or folder that is not complete yet. It has no name in its folder, or one that nobody takes for a real one,
// until it appears, whole and flushed, under the first free name of its own. What is never published is deleted.
class Staged {
public:
    // The folder is created if need be.
    static Result<Staged> file(const Path& folder);
    static Result<Staged> folder(const Path& folder);
    Staged(Staged&&) noexcept = default;
    ~Staged();

    const platform::Handle& handle() const { return handle_; }
    // Never replaces anything: report.pdf becomes report-2.pdf, photos becomes photos-2.
    Result<Path> publish(const std::string& name, const Stop& stop = {});
    void keep();  // leaves it where it is

private:
    Staged() = default;
    static Result<Staged> create(const Path& path, bool is_folder);

    Path path_;  // of the folder that it lies in
    platform::Handle folder_, handle_;
    std::string name_;
    bool is_folder_ = false, is_nameless_ = false;
};

}  // namespace qz::transfer
