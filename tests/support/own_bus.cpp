// No test may lock or switch off the machine that it runs on, nor meet the desktop of whoever runs it: the test
// programs and all that they start have no message bus but their own (logind.h, desktop_bus.h).
#include <stdlib.h>

[[maybe_unused]] static const int none = setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nonexistent", 1) +
                                         setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nonexistent", 1);
