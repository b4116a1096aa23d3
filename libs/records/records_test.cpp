#include <gmock/gmock.h>
#include <sys/stat.h>

#include "records/install_journal.h"
#include "records/json.h"
#include "records/relaunch_plan.h"
#include "records/removal_receipt.h"
#include "support/scratch.h"

using namespace testing;

namespace qz::records {
namespace {

using Phase = InstallJournal::Phase;
using Stage = RelaunchPlan::Stage;

ByteArray<16> bytes(std::uint8_t value) {
    ByteArray<16> all;
    all.fill(value);
    return all;
}

struct Records : Test {
    test::ScratchDir state;

    std::string text(const std::string& name) { return test::read_text(state / name); }
    void put(const std::string& name, const std::string& content) { test::write_text(state / name, content); }
};

struct Journals : Records {
    static constexpr auto name = "install-transaction.v1.json";
    const std::string record =
        R"({"version":1,"nonce":[1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1],"created":1700000000,"phase":"Running",)"
        R"("origin":{"service_image":null,"service_digest":null,"service_version":null,"window_image":null},)"
        R"("paths":{"service_destination":"/opt/Q-Zandrel/q-service","service_staged":null,"service_backup":null,)"
        R"("window_destination":"/opt/Q-Zandrel/q-zandrel-client","window_staged":null,"window_backup":null},)"
        R"("fault":null,"committed":null})";
    const InstallJournal journal{
        .nonce = bytes(1),
        .created = 1700000000,
        .phase = Phase::Running,
        .paths = {.service_destination = "/opt/Q-Zandrel/q-service",
                  .window_destination = "/opt/Q-Zandrel/q-zandrel-client"},
    };

    std::string with(std::string_view part, std::string_view other) {
        auto changed = record;
        return changed.replace(changed.find(part), part.size(), other);
    }
    std::string refusal(const std::string& content) {
        put(name, content);
        const auto read = read_install_journal(state.path());
        return read ? "" : read.error().text;
    }
};

TEST_F(Journals, HaveOneFormForAllThatReadThem) {
    ASSERT_TRUE(write_install_journal(state.path(), journal));
    EXPECT_EQ(text(name), record);
    EXPECT_EQ(read_install_journal(state.path()).value(), journal);

    auto full = journal;
    full.origin.window_image = "/opt/Окно\\\n\x01";
    full.committed = {"0.72a24", "ab", "0.72a24", "client", InstallJournal::Component{.present = true, .digest = "cd"}};
    ASSERT_TRUE(write_install_journal(state.path(), full));
    EXPECT_THAT(text(name), HasSubstr(R"("window_image":"/opt/Окно\\\n\u0001"})"));
    EXPECT_THAT(text(name), EndsWith(R"("window_role":"client","opposite_window":{"present":true,"version":null,)"
                                     R"("digest":"cd"}}})"));
    EXPECT_EQ(read_install_journal(state.path()).value(), full);
}

TEST_F(Journals, AreFollowedOnlyWhenEveryWordIsRight) {
    EXPECT_EQ(refusal(with(R"("fault":null,)", "") + "\n"), "") << "what may be null may be missing";
    const std::string malformed = "журнал транзакции без проверенного формата v1";
    const std::string wrong[] = {
        "",
        record.substr(0, record.size() - 1),
        record + "{}",
        "[" + record + "]",
        with(R"("fault":null)", R"("fault":null,"more":1)"),
        with(R"("fault":null)", R"("fault":null,"fault":null)"),
        with(R"("service_staged":null)", R"("service_staged":null,"service_staged":"/tmp/evil")"),
        with(R"("phase":"Running",)", ""),
        with(R"("Running")", R"("Resting")"),
        with(R"("Running")", R"("")"),
        with(R"("Running")", "5"),
        with("[1,1", "[1"),
        with("[1,1", "[256,1"),
        with("1700000000", "-1"),
        with("1700000000", "1.5"),
        with(R"("version":1)", R"("version":257)"),
        with(R"("version":1)", R"("version":true)"),
    };
    for (const auto& each : wrong) EXPECT_EQ(refusal(each), malformed) << each;
    EXPECT_EQ(refusal(with(R"("version":1)", R"("version":2)")), "неподдерживаемая версия журнала транзакции");
    EXPECT_EQ(refusal(with("[1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1]", "[0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0]")),
              "нулевой nonce журнала транзакции");
    EXPECT_EQ(refusal(record + std::string(16384 - record.size(), ' ')), "");
    EXPECT_EQ(refusal(record + std::string(16385 - record.size(), ' ')), "журнал транзакции превысил лимит");

    put(name, record);
    chmod((state / name).c_str(), 0666);
    EXPECT_EQ(read_install_journal(state.path()).value(), std::nullopt) << "anybody could have written it";
    EXPECT_FALSE(exists(state / name));
}

TEST_F(Journals, CountAsCommittedWhenOnlyTheLastRenameIsMissing) {
    int drafts = 0;
    const auto draft = [&](InstallJournal of) {
        ASSERT_TRUE(write_install_journal(state.path(), of));
        rename(state / name, state / fmt::format(".qz-state-{}.tmp", drafts++));
    };
    const auto recovered = [&] { return read_install_journal(state.path()).value().value_or(InstallJournal()); };
    const InstallJournal::Facts facts{"0.72a24", "ab", "0.72a24", {}, {}};

    auto other = journal;
    other.committed = facts;  // of the installation before
    draft(other);
    put(".qz-state-x.tmp", "half a rec");
    EXPECT_EQ(read_install_journal(state.path()).value(), std::nullopt);

    auto committed = journal;
    committed.phase = Phase::Committed;
    committed.committed = facts;
    draft(committed);
    other.phase = Phase::Committed;
    other.nonce = bytes(2);
    other.created += 100;
    draft(other);
    EXPECT_EQ(recovered(), other) << "the newest";
    ASSERT_TRUE(write_install_journal(state.path(), journal));
    EXPECT_EQ(recovered(), committed) << "of the same installation";
    auto undone = journal;
    undone.phase = Phase::RolledBack;
    ASSERT_TRUE(write_install_journal(state.path(), undone));
    EXPECT_EQ(recovered(), undone);
}

const WindowTarget anna{"q-zandrel-client", {1, "S-1-22-1-1000", {7, 9}, bytes(3)}};
const WindowTarget boris{"q-zandrel-admin", {2, "S-1-22-1-1001", {8, 0}, bytes(3)}};

TEST(WindowTargets, TravelAsText) {
    const std::string text =
        R"(qz-launch-v2:{"role":"q-zandrel-client","identity":{"session":1,"sid":"S-1-22-1-1000","logon":[7,9],)"
        R"("boot":[3,3,3,3,3,3,3,3,3,3,3,3,3,3,3,3]}})";
    EXPECT_EQ(encode_window_target(anna), text);
    EXPECT_EQ(decode_window_target(text), anna);
    EXPECT_EQ(decode_window_target(text.substr(1)), std::nullopt);
    const platform::WindowIdentity owner{1, "S-1-22-1-1000", 0x900000007, bytes(3)};
    EXPECT_EQ(owner_of(anna), owner);
    EXPECT_EQ(window_target("q-zandrel-client", owner), anna);

    const auto refused = [](auto change) {
        auto target = anna;
        change(target, target.identity);
        return !is_valid(target) && !encode_window_target(target);
    };
    EXPECT_TRUE(refused([](auto& target, auto&) { target.role = "../q-zandrel-client"; }));
    EXPECT_TRUE(refused([](auto& target, auto&) { target.role = "q-service"; }));
    EXPECT_TRUE(refused([](auto&, auto& who) { who.session = 0; }));
    EXPECT_TRUE(refused([](auto&, auto& who) { who.session = UINT32_MAX; }));
    EXPECT_TRUE(refused([](auto&, auto& who) { who.sid = "S-1-5;21"; }));
    EXPECT_TRUE(refused([](auto&, auto& who) { who.sid = "S-1-" + std::string(181, '1'); }));
    EXPECT_TRUE(refused([](auto&, auto& who) { who.logon = {}; }));
    EXPECT_TRUE(refused([](auto&, auto& who) { who.boot = {}; }));
}

RelaunchPlan plan_for(std::vector<WindowTarget> original, std::vector<WindowTarget> planned) {
    return {.nonce = bytes(1),
            .created = 100,
            .original = std::move(original),
            .planned = planned,
            .jobs = jobs_for(planned, 100)};
}

TEST(RelaunchPlans, OpenNoWindowThatWasNotOpen) {
    auto renamed = anna, other_program = anna, other_person = anna;
    renamed.role = "qzandrel-client";
    other_program.role = "q-zandrel-admin";
    other_person.identity.sid = boris.identity.sid;

    EXPECT_TRUE(is_valid(plan_for({}, {})));
    EXPECT_TRUE(is_valid(plan_for({anna, boris}, {boris})));
    EXPECT_TRUE(is_valid(plan_for({renamed}, {anna})));
    EXPECT_FALSE(is_valid(plan_for({anna}, {other_program})));
    EXPECT_FALSE(is_valid(plan_for({anna}, {other_person})));
    EXPECT_FALSE(is_valid(plan_for({}, {anna}))) << "nobody asked for it";
    EXPECT_TRUE(is_valid(plan_for(std::vector(64, anna), {})));
    EXPECT_FALSE(is_valid(plan_for(std::vector(65, anna), {})));

    auto asked = plan_for({boris}, {boris, anna});
    asked.initial = anna;
    EXPECT_TRUE(is_valid(asked));
    asked.initial = renamed;
    EXPECT_FALSE(is_valid(asked));

    auto tired = plan_for({anna}, {anna});
    tired.jobs[0].tries = 3;
    EXPECT_TRUE(is_valid(tired));
    tired.jobs[0].tries = 4;
    EXPECT_FALSE(is_valid(tired));
}

TEST(RelaunchPlans, AreSettledOnce) {
    const auto prepared = plan_for({anna, boris}, {boris});
    auto plan = prepared;
    ASSERT_TRUE(settle(plan, Stage::Rollback));
    EXPECT_EQ(plan.jobs, jobs_for({anna, boris}, 100));
    EXPECT_TRUE(is_valid(plan));
    EXPECT_TRUE(settle(plan, Stage::Rollback));
    EXPECT_EQ(settle(plan, Stage::Forward).error().text, "исход завершённой транзакции менять запрещено");

    plan = prepared;
    plan.jobs[0].tries = 1;
    EXPECT_EQ(settle(plan, Stage::Forward).error().text, "Prepared уже содержит попытку запуска");
    EXPECT_EQ(plan.stage, Stage::Prepared);
}

TEST_F(Records, OfWindowsToOpenAreReadBackOrRefused) {
    const auto name = "launch-windows.v2.json";
    EXPECT_EQ(read_relaunch_plan(state.path()).value(), std::nullopt);
    auto plan = plan_for({}, {});
    ASSERT_TRUE(write_relaunch_plan(state.path(), plan));
    EXPECT_EQ(text(name), R"({"version":2,"nonce":[1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1],"created":100,"stage":"Prepared",)"
                          R"("original":[],"planned":[],"jobs":[]})");
    EXPECT_EQ(read_relaunch_plan(state.path()).value(), plan);

    plan = plan_for({anna}, {anna, boris});
    plan.initial = boris;
    ASSERT_TRUE(write_relaunch_plan(state.path(), plan));
    EXPECT_THAT(text(name), HasSubstr(R"("tries":0,"next":100,"phase":"Pending"}],"initial":{"role")"));
    EXPECT_EQ(read_relaunch_plan(state.path()).value(), plan);
    plan.initial.reset();
    ASSERT_TRUE(write_relaunch_plan(state.path(), plan));
    EXPECT_EQ(read_relaunch_plan(state.path()).error().text, "недопустимый план marker");
}

TEST_F(Records, OfARemovalDecideNothingWhenTheyAreDamaged) {
    const auto name = "uninstall-removal.v1.json";
    RemovalReceipt receipt{.nonce = bytes(1), .entries = {{"q-service"}}};
    ASSERT_TRUE(write_removal_receipt(state.path(), receipt));
    const auto record = text(name);
    EXPECT_EQ(record,
              R"({"version":1,"nonce":[1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1],)"
              R"("entries":[{"name":"q-service","state":"Removed"}],"reboot_required":false,"finished":false})");
    EXPECT_EQ(open_removal_receipt(state.path(), bytes(2)), receipt);

    const RemovalReceipt fresh{.nonce = bytes(2)};
    put(name, record.substr(1));
    EXPECT_EQ(open_removal_receipt(state.path(), bytes(2)), fresh);
    EXPECT_FALSE(exists(state / name));
    receipt.finished = true;
    ASSERT_TRUE(write_removal_receipt(state.path(), receipt));
    EXPECT_EQ(open_removal_receipt(state.path(), bytes(2)), fresh);
}

}  // namespace
}  // namespace qz::records
