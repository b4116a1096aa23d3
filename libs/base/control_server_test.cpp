#include "base/control_server.h"

#include <gtest/gtest.h>

namespace qz {
namespace {

TEST(ControlServer, IsNamedInLines) {
    EXPECT_EQ(read_control_server("# c\r\n control = a:1 \r\n\r\ncontrol =\r\ncontrol\nname=b\nname = c\nControl = x"),
              (ControlServer{"a:1", "c"}));
    EXPECT_EQ(read_control_server("# control = a:1"), ControlServer());
}

}  // namespace
}  // namespace qz
