// Files between two PCs arrive whole, or both people are told why not.
#include <gtest/gtest.h>

#include <fstream>
#include <future>
#include <random>

#include "support/road.h"

using namespace qz;
using test::told;

namespace {

#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
constexpr std::uint64_t large = 32 << 20;
#else
constexpr std::uint64_t large = 256 << 20;
#endif

// Noise, of which no two megabytes are the same.
void write_large(const platform::Path& file, std::uint64_t size) {
    std::mt19937_64 random(size);
    std::vector<std::uint64_t> block((1 << 20) / sizeof(std::uint64_t));
    for (auto& word : block) word = random();
    create_directories(file.parent_path());
    std::ofstream out(file, std::ios::binary);
    for (std::uint64_t written = 0; written < size; written += 1 << 20) {
        block[0] = written;
        out.write(reinterpret_cast<const char*>(block.data()), 1 << 20);
    }
}

bool same(const platform::Path& one, const platform::Path& other) {
    std::ifstream a(one, std::ios::binary), b(other, std::ios::binary);
    std::string part(1 << 20, 0), other_part(1 << 20, 0);
    for (;;) {
        a.read(part.data(), std::streamsize(part.size()));
        b.read(other_part.data(), std::streamsize(part.size()));
        if (a.gcount() != b.gcount() || part != other_part) return false;
        if (!a.gcount()) return a.eof() && b.eof();
    }
}

struct FilesBetweenPcs : testing::Test, test::TwoServices {
    using TwoServices::TwoServices;
    const platform::Path incoming = pc.folder / "state/incoming";

    void send(const std::string& name, const std::function<bool()>& is_whole) {
        admin->send(command::SendFile{specialist.folder / name});
        ASSERT_TRUE(test::soon([&] { return exists(incoming / name); }, 500s));
        EXPECT_TRUE(is_whole()) << "as soon as it has its name";
        EXPECT_TRUE(told(*admin, "Файл ушёл: " + name));
    }
    void send_large(std::uint64_t size) {
        write_large(specialist.folder / "large", size);
        send("large", [&] { return same(specialist.folder / "large", incoming / "large"); });
    }
};

TEST_F(FilesBetweenPcs, ALargeOneAndAFolderOfThousands) {
    connect();
    send_large(large);

    const auto name = [](int i) { return fmt::format("photos/{}/{}", i % 40, i); };
    const auto content = [](int i) { return std::string(i % 1500, char(i)); };
    for (int i = 0; i < 4000; ++i) test::write_text(specialist.folder / name(i), content(i));
    send("photos", [&] {
        int whole = 0;
        for (int i = 0; i < 4000; ++i) whole += test::read_text(incoming / name(i)) == content(i);
        return whole == 4000;
    });
}

struct FilesOverServers : FilesBetweenPcs {
    FilesOverServers() : FilesBetweenPcs(test::Road::direct) {}
};

TEST_F(FilesOverServers, ArriveOverABadRoad) {
    servers().tell("lose 0.02");
    connect();
    auto silence = std::async(std::launch::async, [&] {
        EXPECT_TRUE(admin->wait<event::Scoped>(
            [](const auto& scoped) {
                const auto* progress = std::get_if<event::FileProgress>(&*scoped.event);
                return progress && progress->done > progress->total / 2;
            },
            60s));
        servers().tell("lose 1");
        std::this_thread::sleep_for(15s);  // the session looks for another road meanwhile
        servers().tell("lose 0.02");
    });
    send_large(std::min<std::uint64_t>(large, 50 << 20));
}

TEST_F(FilesOverServers, AreHandedOutToManyPcs) {
    set_password("open sesame");
    const auto number = pc.number();
    const auto hand_out = [&](const std::string& password) {
        admin->send(command::DropOpen{{number, number}, specialist.folder / "news", SecretText(password)});
    };
    hand_out("");
    EXPECT_TRUE(told(*admin, "файл не открылся"));
    const std::string content(100'000, 'x');
    test::write_text(specialist.folder / "news", content);

    hand_out("");
    EXPECT_TRUE(told(*admin, "Раздача: 1 ПК, сразу 1. Файл news"));
    EXPECT_TRUE(told(*admin, number + ": нет пароля доступа"));
    EXPECT_TRUE(told(*admin, "Раздача закончена"));
    hand_out("open barley");
    EXPECT_TRUE(told(*admin, number + ": Неверный пароль доступа"));
    EXPECT_TRUE(told(*admin, "Раздача закончена"));
    hand_out("open sesame");
    EXPECT_TRUE(told(*admin, number + ": файл ушёл"));
    EXPECT_TRUE(told(*admin, "Раздача закончена"));
    EXPECT_EQ(test::read_text(incoming / "news"), content);
    EXPECT_FALSE(specialist.log().contains("open sesame"));

    person->send(command::SetAccessFactor{SecretText("1234")});
    EXPECT_TRUE(told(*person, "Код доступа задан"));
    hand_out("open sesame");
    EXPECT_TRUE(told(*admin, number + ": нужен код доступа"));
    admin->send(command::Factor{SecretText("1234")});
    EXPECT_TRUE(told(*admin, number + ": код отправлен"));
    EXPECT_TRUE(told(*admin, number + ": файл ушёл"));
    EXPECT_TRUE(told(*admin, "Раздача закончена"));

    person->send(command::AccessReset{});
    EXPECT_TRUE(told(*person, "Пароль доступа сброшен"));
    hand_out("");
    EXPECT_TRUE(told(*admin, number + ": ждём разрешения на том ПК"));
    const auto request = person->wait<event::ConsentRequest>();
    ASSERT_TRUE(request);
    person->send(command::ConsentReply{request->session, true});
    EXPECT_TRUE(told(*admin, number + ": файл ушёл"));
    EXPECT_EQ(test::read_text(incoming / "news-3"), content);
}

}  // namespace
