#include "transfer/source.h"

#include <algorithm>

#include "proto/sha256.h"

namespace qz::transfer {

constexpr std::size_t block_size = 65536;

Reader reader_of(std::shared_ptr<const platform::Handle> file) {
    return [file = std::move(file)](std::uint64_t from, std::size_t size) {
        return platform::read_file(*file, size, from);
    };
}

Reader reader_of(const platform::Handle& file) { return reader_of({std::shared_ptr<void>(), &file}); }

Result<Source> open_source(const Path& path) {
    auto file = platform::open_plain_file(path);
    if (!file) return fail(file.error());
    const auto info = platform::info_of(*file);
    if (!info) return fail(info.error());
    if (info->kind != platform::FileKind::file) return fail("это не файл");
    const auto held = std::make_shared<const platform::Handle>(std::move(*file));
    return Source{proto::sent_name(path.native()), info->size, reader_of(held), [held, before = info->modified] {
                      const auto now = platform::info_of(*held);
                      return !now || now->modified != before;
                  }};
}

Result<Source> open_sized_source(const Path& path) {
    auto source = open_source(path);
    if (!source) return fail("файл не открылся");
    if (!source->size || source->size > proto::file2::max_size) return fail("файл пустой или больше 2 ГБ");
    return source;
}

Result<Source> open_plain_source(const Path& path) {
    std::error_code ignored;
    if (!std::filesystem::is_regular_file(path, ignored)) return fail("это не файл");
    return open_sized_source(path);
}

Source memory_source(std::string name, Bytes content) {
    const auto size = content.size();
    return {std::move(name), size,
            [content = std::move(content)](std::uint64_t from, std::size_t size) -> Result<Bytes> {
                const auto start = std::min<std::uint64_t>(from, content.size());
                const auto end = std::min<std::uint64_t>(start + size, content.size());
                return Bytes(content.begin() + std::ptrdiff_t(start), content.begin() + std::ptrdiff_t(end));
            }};
}

Result<> read_blocks(const Reader& read, std::uint64_t from, std::uint64_t size, std::string_view cut,
                     const std::function<Result<>(ByteView)>& take) {
    for (const auto end = from + size; from < end;) {
        const auto block = read(from, std::min<std::uint64_t>(end - from, block_size));
        if (!block) return fail(block.error());
        if (block->empty()) return fail(std::string(cut));
        if (auto taken = take(*block); !taken) return taken;
        from += block->size();
    }
    return {};
}

Result<proto::file2::Digest> hash_transfer(const Reader& read, std::uint64_t size, const Stop& stop) {
    constexpr std::string_view changed = "размер исходника изменился";
    if (size > proto::file2::max_size) return fail("файл больше 2 ГБ");
    proto::Sha256 hash;
    const auto done = read_blocks(read, 0, size, changed, [&](ByteView block) -> Result<> {
        if (stop.requested()) return fail("передача отменена");
        hash.add(block);
        return {};
    });
    if (!done) return fail(done.error());
    const auto more = read(size, 1);
    if (!more) return fail(more.error());
    if (!more->empty()) return fail(std::string(changed));
    return hash.digest();
}

}  // namespace qz::transfer
