// For test programs with windows; they need no display.
#include <gmock/gmock.h>

#include "ui/application.h"

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    testing::InitGoogleMock(&argc, argv);
    qz::ui::Application app(argc, argv);
    return RUN_ALL_TESTS();
}
