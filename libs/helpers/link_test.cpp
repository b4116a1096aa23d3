#include "helpers/link.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <thread>

#include "support/run.h"
#include "support/scratch.h"

using namespace qz;
using asio::ip::tcp;

namespace {

// Other users of this PC see the port, too.
TEST(HelperLink, IsFoundAmongManyThatSayNothing) {
    Loop loop, elsewhere;
    const auto self = platform::Process::hold(std::uint32_t(getpid())).value();
    std::vector<tcp::socket> silent;
    std::optional<test::ScratchVariable> token;
    std::thread helper;
    const auto start = [&](const tcp::endpoint& address, std::string_view pass) -> Result<const platform::Process*> {
        for (int i = 0; i < 100; ++i) silent.emplace_back(elsewhere).connect(address);
        token.emplace("QZ_DESK_TOKEN", std::string(pass));
        helper = std::thread([&, text = fmt::format("{}:{}", address.address().to_string(), address.port())] {
            EXPECT_TRUE(helpers::call_back(elsewhere, text));
        });
        return &self;
    };
    EXPECT_TRUE(test::drive(loop, helpers::call_helper(loop, start, 5s)));
    helper.join();
}

// As when somebody signs out while his helper is starting.
TEST(HelperLink, OfAWaitThatWasGivenUpIsNone) {
    Loop loop;
    const auto self = platform::Process::hold(std::uint32_t(getpid())).value();
    const auto start = [&](const auto&, std::string_view) -> Result<const platform::Process*> { return &self; };
    const auto call = [&]() -> Task<> { EXPECT_FALSE(co_await helpers::call_helper(loop, start, 5s)); };
    EXPECT_FALSE(test::drive(loop, first_of(call(), pause_for(10ms))));
}

}  // namespace
