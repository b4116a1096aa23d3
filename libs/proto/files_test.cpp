/*
 * Pins down how file names are cleaned, which file2 messages are accepted, the exact bytes of the
 * file and disk packets, and how a folder listing is split into pages. Most checks compare results
 * with tables or hand-written hex, so a change of encoding that packs and unpacks consistently
 * still fails here. The cases sit on both sides of each limit, and the listing test decodes the
 * pages again and follows them row by row.
 */
#include "proto/files.h"

#include <gmock/gmock.h>

#include "proto/disk.h"
#include "support/hex.h"

using namespace qz;
using namespace qz::proto;
using test::from_hex;

namespace {

// Each letter takes two bytes in UTF-8, which tells limits in bytes from limits in characters:
// letters(40) is 40 characters but 80 bytes.
std::string letters(std::size_t count) {
    std::string text;
    while (count--) text += "ж";
    return text;
}

TEST(Files, NamesAreCleaned) {
    // The refused characters around the 60 letters show that they are dropped before the length is
    // counted; otherwise the result would hold only 55 letters.
    const std::string long_name(70, 'a'), marked = "?????" + std::string(60, 'a') + "?????";
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"C:\\dir\\name.txt", "name.txt"},
        {"dir/name.txt", "name.txt"},
        {"a:b*c?.txt", "abc.txt"},
        {" ..report.. ", "report"},
        {"dir\\", "файл"},
        {"...", "файл"},
        {". .. .", "файл"},
        {"a/. .b. .", "b"},
        {"\u00a0x\u2003", "x"},
        {long_name, std::string_view(long_name).substr(0, 60)},
        {marked, std::string_view(marked).substr(5, 60)},
    };
    for (const auto& [name, cleaned] : cases) EXPECT_EQ(file_name(name), cleaned) << name;
}

TEST(Files, SentNamesKeepTheirExtension) {
    const std::string latin(70, 'a'), report = letters(50);
    // A sent name has to fit 80 bytes as well as 60 characters. With ".docx", 37 two-byte letters
    // make 74 + 5 = 79 bytes and one more would make 81. An extension too long to keep is cut like
    // any other text.
    const std::pair<std::string, std::string> cases[] = {
        {"/home/user/report.txt", "report.txt"},
        {latin + ".txt", latin.substr(0, 56) + ".txt"},
        {report + ".docx", letters(37) + ".docx"},
        {report, letters(40)},
        {"a." + latin, ("a." + latin).substr(0, 60)},
        {".profile", "profile"},
        {"/home/user/", "user"},
        {"\xff.txt", "файл"},
    };
    for (const auto& [name, sent] : cases) {
        EXPECT_EQ(sent_name(name), sent);
        // Cleaning a sent name again must change nothing, or the two sides could know one file by
        // different names.
        EXPECT_EQ(sent_name(sent), sent);
    }
}

TEST(Files, Version2KeepsItsLimits) {
    const file2::Id id{};
    const std::pair<File2Msg, bool> cases[] = {
        {file2::Offer{id, "a.txt", 0, {}}, true},
        {file2::Offer{id, letters(40), file2::max_size, {}}, true},
        {file2::Offer{id, letters(41), 1, {}}, false},
        {file2::Offer{id, "../x", 1, {}}, false},
        {file2::Offer{id, "", 1, {}}, false},
        {file2::Offer{id, "a", file2::max_size + 1, {}}, false},
        {file2::FolderOffer{id, "a", 4096, 1, {}}, true},
        {file2::FolderOffer{id, "a", 4097, 1, {}}, false},
        {file2::FolderOffer{id, "a", 1, 0, {}}, false},
        {file2::Chunk{id, 0, Bytes(800)}, true},
        {file2::Chunk{id, 0, Bytes(801)}, false},
        {file2::Chunk{id, 0, {}}, false},
        {file2::Fail{id, std::string(160, 'a')}, true},
        {file2::Fail{id, std::string(161, 'a')}, false},
    };
    for (const auto& [message, valid] : cases) {
        EXPECT_EQ(valid_file2(message), valid) << message.index();
        // The disk wrapper has to refuse exactly what valid_file2 refuses, so both are held to one
        // table.
        EXPECT_EQ(disk_file2(message).has_value(), valid) << message.index();
    }

    // Four fixed bytes, the version as 01 00, the message's index in File2Msg, then the 16 bytes
    // of the id: 23 bytes in all.
    const std::string probe = "51 5A 46 32 01 00 00 00 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F";
    const auto packet = pack_file2(file2::Probe{{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}});
    EXPECT_EQ(packet, from_hex(probe));
    EXPECT_TRUE(unpack_file2(from_hex(probe + " FF FF")));
    EXPECT_FALSE(unpack_file2(from_hex("51 5A 46 32 01")));
    // Each byte takes three characters of the text, so substr(17) drops the first six bytes and
    // substr(20) the first seven. Here only the version differs.
    EXPECT_FALSE(unpack_file2(from_hex("51 5A 46 32 02 00" + probe.substr(17))));
    // Index 0C is one past Ahead, the last alternative at 0B.
    EXPECT_FALSE(unpack_file2(from_hex("51 5A 46 32 01 00 0C" + probe.substr(20))));
    // After the id come the number of parts and their bounds, seven bits to a byte with the lowest
    // first: A0 06 is 32 + 6 * 128 = 800, C0 0C is 64 + 12 * 128 = 1600.
    EXPECT_EQ(pack_file2(file2::Ahead{{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}, {{800, 1600}}}),
              from_hex("51 5A 46 32 01 00 0B" + probe.substr(20) + " 01 A0 06 C0 0C"));
    // Trailing bytes are ignored only up to a packet of 1000 bytes; one more and it is refused,
    // though its front still decodes.
    Bytes longest = *packet;
    longest.resize(1000);
    EXPECT_TRUE(unpack_file2(longest));
    longest.push_back(0);
    EXPECT_FALSE(unpack_file2(longest));
}

TEST(Disk, PayloadsHaveTheirBytesAndLimits) {
    const std::string path(240, 'p'), name(80, 'n');
    EXPECT_EQ(disk_ask(""), from_hex("00 00"));
    EXPECT_TRUE(disk_ask(path));
    EXPECT_FALSE(disk_ask(path + "p"));
    EXPECT_EQ(disk_pull("a"), from_hex("02 01 61"));
    EXPECT_FALSE(disk_pull(""));
    EXPECT_FALSE(disk_remove(""));
    EXPECT_EQ(disk_aim("f", "n", 300), from_hex("05 01 66 01 6E AC 02"));
    EXPECT_TRUE(disk_aim("f", "n", 2'147'483'648));
    EXPECT_FALSE(disk_aim("f", "n", 2'147'483'649));
    EXPECT_FALSE(disk_aim("f", "n", 0));
    EXPECT_FALSE(disk_aim("f", "a\\b", 1));
    EXPECT_TRUE(disk_rename(path, name));
    EXPECT_FALSE(disk_rename(path, name + "n"));
    EXPECT_FALSE(disk_rename(path, "a/b"));
    // Only the last component of the path travels: "dir/a" is sent as "a".
    EXPECT_EQ(disk_have("dir/a", 1), from_hex("0C 01 61 01"));
    EXPECT_EQ(disk_abort("a"), from_hex("10 01 61"));
    EXPECT_FALSE(disk_ack(letters(50), 1));
    // 81 letters are 162 bytes, cut to 160. The other three bytes are the index and a length that
    // needs two bytes, being above 127.
    EXPECT_EQ(disk_fail(letters(81)).size(), 3 + 160u);
    EXPECT_EQ(pack<DiskMsg>(disk::Deny{}), from_hex("03"));
    EXPECT_EQ(pack<DiskMsg>(disk::Page{"p", 1, {{"n", true, 2}}, true}), from_hex("01 01 70 01 01 01 6E 01 02 01"));
    EXPECT_EQ(pack<DiskMsg>(disk::Ahead{"a", {{1, 2}, {3, 300}}}), from_hex("12 01 61 02 01 02 03 AC 02"));
    EXPECT_EQ(pack<FileMsg>(file::End{300}), from_hex("02 AC 02"));
    EXPECT_EQ(pack<FileMsg>(file::ShelfDone{}), from_hex("05"));
}

TEST(Disk, ListingsAreCutIntoPages) {
    // An empty folder still gives one page, with no rows and `more` unset, so that the asker gets
    // an answer.
    EXPECT_THAT(disk_pages("p", {}), testing::ElementsAre(from_hex("01 01 70 00 00 00")));

    std::vector<DiskRow> rows;
    for (int i = 0; i < 500; ++i) rows.push_back({"file " + std::to_string(i), false, std::uint64_t(i)});
    // At 1200 bytes this name alone would overflow a page, so it must arrive shortened, without
    // its row being lost.
    rows[250].name = letters(600);
    std::size_t held = 0;
    for (const auto& payload : disk_pages("C:\\", rows)) {
        EXPECT_LE(payload.size(), 1000u);
        const auto message = unpack<DiskMsg>(payload);
        ASSERT_TRUE(message);
        const auto& page = std::get<disk::Page>(*message);
        // `first` has to equal the rows seen so far, which rules out gaps, repeats and pages out
        // of order.
        EXPECT_EQ(page.first, held);
        for (const auto& row : page.rows) {
            EXPECT_EQ(row.name, held == 250 ? letters(60) : rows[held].name);
            ++held;
        }
        EXPECT_EQ(page.more, held < rows.size());
    }
    EXPECT_EQ(held, 500u);
}

}  // namespace
