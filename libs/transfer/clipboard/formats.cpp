#include "transfer/clipboard/formats.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "diag/log.h"
#include "transfer/clipboard/dib.h"

namespace qz::clip {
namespace {

constexpr std::size_t max_read = 32 << 20;  // bytes of a text, of which only the beginning goes
constexpr std::size_t max_file_list = 262'144;
constexpr std::size_t longest_paths = 1'048'576;  // bytes, all together

// A bitmap in a file has this in front: "BM", the size of the file, 4 empty bytes, and where the pixels begin.
constexpr std::size_t file_header = 14;

std::optional<Bytes> dib_of(Bytes bmp) {
    if (!as_text(bmp).starts_with("BM") || bmp.size() < file_header) return {};
    const auto pixels = load_le<std::uint32_t>(bmp.data() + 10);
    bmp.erase(bmp.begin(), bmp.begin() + file_header);
    const auto layout = parse_dib(bmp);
    if (!layout || pixels != file_header + layout->pixels) return {};
    return bmp;
}

Bytes bmp_of(ByteView dib, const DibLayout& layout) {
    Bytes bmp{'B', 'M'};
    append_le(bmp, std::uint32_t(file_header + dib.size()));
    append_le(bmp, std::uint32_t(0));
    append_le(bmp, std::uint32_t(file_header + layout.pixels));
    append(bmp, dib);
    return bmp;
}

bool keeps_limits(const Text& value) {
    return !value.text.empty() && value.text.size() <= max_text && !value.text.contains('\0');
}
bool keeps_limits(const Files& value) {
    std::size_t size = 0;
    for (const auto& path : value.paths) size += path.size();
    return !value.paths.empty() && value.paths.size() <= max_files && size <= longest_paths;
}
bool keeps_limits(const Image& value) { return value.dib.size() >= min_dib && value.dib.size() <= max_dib; }

// What a value is on the clipboard; nothing when it is no image.
std::optional<platform::ClipboardContent> content_of(const Text& value) {
    return platform::ClipboardContent{.text = value.text, .secret = value.secret};
}
std::optional<platform::ClipboardContent> content_of(const Files& value) {
    return platform::ClipboardContent{.files = {value.paths.begin(), value.paths.end()}};
}
std::optional<platform::ClipboardContent> content_of(const Image& value) {
    const auto layout = parse_dib(value.dib);
    if (!layout) return {};
    return platform::ClipboardContent{.bmp = bmp_of(value.dib, *layout),
                                      .png = dib_to_png(value.dib).value_or(Bytes())};
}

}  // namespace

std::optional<Text> read_text(platform::Clipboard& clipboard) {
    auto text = clipboard.text(max_read);
    if (!text) return {};
    text->resize(std::min(text->find('\0'), text->size()));
    if (!is_utf8(*text)) return {};
    if (trim(*text).empty()) return {};
    return Text{std::string(first_bytes(*text, most_text_read)), clipboard.secret()};
}

std::optional<Files> read_files(platform::Clipboard& clipboard) {
    auto copied = clipboard.files(max_file_list);
    if (!copied) return {};
    Files files;
    std::string folders;
    for (const auto& file : *copied) {
        if (files.paths.size() > max_files) break;  // looking at them may take long
        std::error_code error;
        if (std::filesystem::is_directory(file, error)) folders += file.string();
        if (!std::filesystem::is_regular_file(file, error) || !is_utf8(file.string())) continue;
        const auto changed = std::filesystem::last_write_time(file, error).time_since_epoch().count();
        files.state += std::hash<std::string>()(fmt::format("{}\n{}", file.string(), changed));
        files.paths.push_back(file.string());
    }
    files.folders = !folders.empty();
    if (!files.paths.empty()) return files;
    if (folders.empty()) return {};
    files.state = std::hash<std::string>()(folders);
    return files;
}

std::optional<Image> read_image(platform::Clipboard& clipboard) {
    // The bitmaps of most programs know nothing of what shows through.
    const auto png = clipboard.png(max_dib);
    if (png)
        if (auto dib = png_to_dib(*png)) return Image{std::move(*dib)};
    auto bmp = clipboard.bmp(file_header + max_dib);
    if (!png && !bmp) return {};
    return Image{dib_of(std::move(bmp).value_or(Bytes())).value_or(Bytes())};
}

bool keeps_limits(const Value& value) {
    return std::visit([](const auto& what) { return keeps_limits(what); }, value);
}

Applied apply(platform::Clipboard& clipboard, const Value& value, std::uint32_t change,
              const std::function<bool()>& wanted) {
    if (!keeps_limits(value)) return Applied::refused;
    const auto content = std::visit([](const auto& what) { return content_of(what); }, value);
    if (!content) return Applied::refused;
    const auto written = clipboard.write(*content, change, wanted);
    if (!written) {
        constexpr int formats[] = {13, 15, 8};  // as support knows them
        diag("буфер/helper: SetClipboardData формат {} отклонён, ошибка {}", formats[value.index()],
             written.error().code);
        return Applied::refused;
    }
    switch (*written) {
        case platform::Clipboard::Write::done:
            return Applied::applied;
        case platform::Clipboard::Write::busy:
            return Applied::busy;
        case platform::Clipboard::Write::outdated:
            return Applied::stale;
    }
}

}  // namespace qz::clip
