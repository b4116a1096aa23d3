#include "channel/endpoint.h"

#include <gtest/gtest.h>

#include "support/scratch.h"

using namespace qz;

namespace {

TEST(Endpoint, CopiesOfTheSystemHavePipesOfTheirOwn) {
    const std::pair<const char*, std::string> cases[] = {
        {"Test 1/é_x", "-Test1_x"},
        {"***", ""},
        {"", ""},
        {"abcdefghijklmnopqrstuvwxyzabcd", "-abcdefghijklmnopqrstuvwx"}};
    for (const auto& [instance, suffix] : cases) {
        test::ScratchVariable variable("QZ_INSTANCE", instance);
        EXPECT_EQ(instance_suffix(), suffix);
        EXPECT_EQ(pipe_name(), "Q-Zandrel-Client" + suffix);
    }
}

TEST(Endpoint, ComesFromTheEnvironment) {
    test::ScratchDir folder;
    test::write_text(folder / "pass", std::string(32, 'p'));
    test::write_text(folder / "long", std::string(33, 'p'));
    struct Case {
        const char* address;
        const char* pass;
        std::string outcome;
    } cases[] = {
        {"127.0.0.1:5000", "pass", "127.0.0.1:5000"},           {"[::1]:5000", "pass", "[::1]:5000"},
        {"localhost:5000", "pass", "Адрес службы не разобран"}, {"127.0.0.1", "pass", "Адрес службы не разобран"},
        {"::1:5000", "pass", "Адрес службы не разобран"},       {"127.0.0.1:70000", "pass", "Адрес службы не разобран"},
        {"127.0.0.1:5000", "none", "Нет пропуска службы"},      {"127.0.0.1:5000", "long", "Пропуск службы повреждён"},
    };
    for (const auto& c : cases) {
        test::ScratchVariable address("QZ_LOCAL_ADDR", c.address), pass("QZ_LOCAL_TOKEN", folder / c.pass);
        const auto endpoint = resolve_endpoint();
        EXPECT_EQ(endpoint ? endpoint->tcp : endpoint.error().text, c.outcome);
        if (endpoint) EXPECT_EQ(endpoint->pass[31], 'p');
    }
    test::ScratchVariable address("QZ_LOCAL_ADDR", {});
    EXPECT_EQ(resolve_endpoint()->pipe, pipe_name());
}

}  // namespace
