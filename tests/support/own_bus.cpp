// No test may lock or switch off the machine that it runs on: the test programs and all that they start have no system
// bus but their own (logind.h).
#include <stdlib.h>

[[maybe_unused]] static const int none = setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nonexistent", 1);
