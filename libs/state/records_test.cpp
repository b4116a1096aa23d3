#include "state/records.h"

#include <gtest/gtest.h>

#include "support/scratch.h"

namespace qz::secure_state {

struct Step {
    int number;
};
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Step, number)

TEST(Records, AreReadWholeOrNotAtAll) {
    test::ScratchDir state;
    const auto read = [&](const std::string& text) {
        test::write_text(state / "step.json", text);
        return read_state_file<Step>(state.path(), "step.json", "журнал", "v1");
    };
    EXPECT_FALSE(read_state_file<Step>(state.path(), "step.json", "журнал", "v1")->has_value());
    const std::string record = R"({"number": 7})";
    EXPECT_EQ((*read(record + std::string(16384 - record.size(), ' ')))->number, 7);
    EXPECT_EQ(read(record + std::string(16385 - record.size(), ' ')).error().text, "журнал превысил лимит");
    for (const auto* text : {"", "{}", "{\"number\": 7}}", "{\"number\": \"x\"}", "[7]"})
        EXPECT_EQ(read(text).error().text, "журнал без проверенного формата v1") << text;
}

}  // namespace qz::secure_state
