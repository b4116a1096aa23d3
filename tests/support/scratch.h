// A folder of the test's own, and environment variables that it changes: both are put back at the end.
#pragma once
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <optional>
#include <set>
#include <string>
#include <utility>

namespace qz::test {

class ScratchDir {
public:
    ScratchDir() {
        std::string name = (std::filesystem::temp_directory_path() / "qz-test-XXXXXX").string();
        if (!mkdtemp(name.data())) std::abort();
        path_ = std::filesystem::canonical(name);
    }
    ScratchDir(const ScratchDir&) = delete;
    ~ScratchDir() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }
    const std::filesystem::path& path() const { return path_; }
    std::filesystem::path operator/(const std::filesystem::path& name) const { return path_ / name; }

private:
    std::filesystem::path path_;
};

class ScratchVariable {
public:
    // Without a value the variable is unset.
    ScratchVariable(std::string name, std::optional<std::string> value) : name_(std::move(name)) {
        if (const char* old = getenv(name_.c_str())) before_ = old;
        put(value);
    }
    ScratchVariable(const ScratchVariable&) = delete;
    ~ScratchVariable() { put(before_); }

private:
    void put(const std::optional<std::string>& value) const {
        value ? setenv(name_.c_str(), value->c_str(), 1) : unsetenv(name_.c_str());
    }
    std::string name_;
    std::optional<std::string> before_;
};

// Empty when there is no such file.
inline std::string read_text(const std::filesystem::path& file) {
    std::ifstream in(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

inline void write_text(const std::filesystem::path& file, std::string_view text) {
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file, std::ios::binary) << text;
}

// The names in a folder, in their order.
inline std::set<std::string> names_in(const std::filesystem::path& folder) {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) names.insert(entry.path().filename());
    return names;
}

}  // namespace qz::test
