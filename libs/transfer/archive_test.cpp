#include "transfer/archive.h"

#include <gmock/gmock.h>

#include <fstream>

#include "support/scratch.h"

namespace qz::transfer {
namespace {

using platform::Handle;
using testing::HasSubstr;
using namespace std::string_literals;
namespace fs = std::filesystem;

const std::string header = "QZFOLDER1\n", end = "\0\0\0\0"s, folder_mark = "\xff\xff\xff\xff\xff\xff\xff\xff";

struct Archive : testing::Test {
    test::ScratchDir scratch;
    Stop stop;

    Handle open(const std::string& name) {
        return platform::create_plain_file(*platform::hold_folder(scratch.path()), name).value();
    }
    // What packing gives: the archive, or the failure's text.
    std::string pack(const Path& source, std::uint32_t* files = nullptr) {
        static int number = 0;
        const std::string name = "packed" + std::to_string(++number);
        const auto packed = pack_folder(source, open(name), stop);
        if (packed && files) *files = *packed;
        return packed ? test::read_text(scratch / name) : packed.error().text;
    }
    // Empty when the archive was taken.
    std::string unpack(const std::string& archive, UnpackLimits limits) {
        static int number = 0;
        const std::string name = "unpacked" + std::to_string(++number);
        test::write_text(scratch / "archive", archive);
        fs::create_directory(last = scratch / name);
        const auto done =
            unpack_folder(*platform::open_plain_file(scratch / "archive"), *platform::hold_folder(last), limits, stop);
        return done ? "" : done.error().text;
    }
    Path last;  // folder of the last unpack
};

TEST_F(Archive, HasTheBytesThatOtherPcsRead) {
    fs::create_directory(scratch / "empty");
    EXPECT_EQ(pack(scratch / "empty"), header + end);

    fs::create_directories(scratch / "source/sub");
    test::write_text(scratch / "source/sub/a.txt", "hi");
    std::uint32_t files = 0;
    EXPECT_EQ(pack(scratch / "source", &files), header + "\3\0\0\0"s + folder_mark + "sub" +  //
                                                    "\x9\0\0\0\2\0\0\0\0\0\0\0sub/a.txthi"s + end);
    EXPECT_EQ(files, 1u);
}

TEST_F(Archive, BringsAWholeFolderBack) {
    for (int i = 0; i < 30; ++i) {
        const auto folder = scratch / ("source/Папка " + std::to_string(i % 7)) / std::to_string(i % 3);
        test::write_text(folder / std::to_string(i), std::string(std::size_t(i) * 7001, char('a' + i % 26)));
    }
    fs::create_directories(scratch / "source/empty/below");
    ASSERT_EQ(unpack(pack(scratch / "source"), {30, 1 << 20}), "");

    std::size_t entries = 0;
    for (const auto& entry : fs::recursive_directory_iterator(scratch / "source")) {
        const auto copy = last / entry.path().lexically_relative(scratch / "source");
        ++entries;
        if (entry.is_directory())
            EXPECT_TRUE(fs::is_directory(copy)) << copy;
        else
            EXPECT_EQ(test::read_text(copy), test::read_text(entry.path())) << copy;
    }
    const fs::recursive_directory_iterator copies(last);
    EXPECT_EQ(entries, std::distance(begin(copies), {}));
}

TEST_F(Archive, FollowsNoLink) {
    fs::create_directories(scratch / "source/sub");
    fs::create_directory_symlink(scratch / "source", scratch / "link");
    EXPECT_THAT(pack(scratch / "link"), HasSubstr("ссылки"));
    EXPECT_THAT(pack(scratch / "link/sub"), HasSubstr("ссылки"));
    fs::create_symlink("/etc/hostname", scratch / "source/sub/name");
    EXPECT_THAT(pack(scratch / "source"), HasSubstr("ссылки"));
}

TEST_F(Archive, RefusesWhatItCannotPack) {
    EXPECT_EQ(pack(scratch / "missing"), "это не папка");
    test::write_text(scratch / "named/aux.txt", "");
    EXPECT_EQ(pack(scratch / "named"), "aux.txt: в папке есть недопустимое имя");
    test::write_text(scratch / "latin/\xe9", "");
    EXPECT_EQ(pack(scratch / "latin"), "\uFFFD: имя не в UTF-8");
    for (const auto* name : {"built/Makefile", "built/makefile"}) test::write_text(scratch / name, "");
    EXPECT_THAT(pack(scratch / "built"), HasSubstr("akefile: рядом лежит то же имя"));

    fs::create_directory(scratch / "many");
    for (int i = 0; i < 4096; ++i) std::ofstream(scratch / ("many/" + std::to_string(i)));
    std::uint32_t files = 0;
    pack(scratch / "many", &files);
    EXPECT_EQ(files, 4096u);
    std::ofstream(scratch / "many/one more");
    EXPECT_EQ(pack(scratch / "many"), "в папке больше 4096 файлов");

    stop.order();
    EXPECT_EQ(pack(scratch / "many"), "передача папки отменена");
}

TEST_F(Archive, TakesNoArchiveThatLies) {
    const auto file = [](const std::string& name, const std::string& content, char size) {
        return std::string{char(name.size()), 0, 0, 0, size, 0, 0, 0, 0, 0, 0, 0} + name + content;
    };
    const std::string one = file("a", "x", 1);
    EXPECT_EQ(unpack(header + one + end, {1, 1}), "");

    const struct {
        std::string archive;
        UnpackLimits limits;
        std::string text;
    } cases[] = {
        {"QZFOLDER2\n" + end, {0, 9}, "формат папки не распознан"},
        {header + one, {1, 9}, "архив оборван"},
        {header + file("a", "x", 2), {1, 9}, "архив оборван"},
        {header + one + end + "x", {1, 9}, "лишние данные в архиве"},
        {header + one + end, {2, 9}, "число файлов не совпало с предложением"},
        {header + one + file("A", "x", 1) + end, {2, 9}, "A: рядом лежит то же имя с другими заглавными буквами"},
        {header + file("../a", "x", 1) + end, {1, 9}, "../a: опасный путь в папке"},
        {header + file("/a", "x", 1) + end, {1, 9}, "/a: опасный путь в папке"},
        {header + "\xf1\0\0\0"s, {1, 9}, "имя в папке слишком длинное"},
        {header + file("a", "xxx", 3) + end, {1, 2}, "a: файл в папке превышает предел политики"},
        {header + file("a", "", 0) + end, {1, 0}, "a: файл в папке превышает предел политики"},
    };
    for (const auto& [archive, limits, text] : cases) EXPECT_EQ(unpack(archive, limits), text);
}

TEST(FolderPath, IsSafeOnEverySystem) {
    const std::string part(120, 'a');
    for (const std::string& name :
         {"COMPUTER"s, "auxiliary"s, "COM"s, ".gitignore"s, "a/b"s, "Ж"s, part + "/" + part.substr(1)})
        EXPECT_TRUE(folder_relative_path(name)) << name;
    std::string deep = "a";
    for (int i = 0; i < 31; ++i) deep += "/a";
    EXPECT_TRUE(folder_relative_path(deep));

    for (const std::string& name : {""s,
                                    "."s,
                                    ".."s,
                                    "a/../b"s,
                                    "/a"s,
                                    "a/"s,
                                    "a//b"s,
                                    "a:b"s,
                                    "a\\b"s,
                                    "a\nb"s,
                                    "a\u0085"s,
                                    " a"s,
                                    "a "s,
                                    "a."s,
                                    "a?"s,
                                    "Com1"s,
                                    "LPT9.log"s,
                                    "CONOUT$"s,
                                    "a/nul.x"s,
                                    "COM¹"s,
                                    "COMMA²"s,
                                    part + "a",
                                    part + "/" + part,
                                    deep + "/a"})
        EXPECT_FALSE(folder_relative_path(name)) << name;
}

}  // namespace
}  // namespace qz::transfer
