// The service program's two ways to run the host.
#pragma once
#include "platform/service_manager.h"

namespace q_service {

// Under the service manager: until it orders a stop, or an installer asks for room.
void service_main(qz::platform::ServiceLink& manager);

// Without one: until the process ends. Prints "ready <address>" when QZ_LOCAL_TCP asked for a loopback listener.
void console();

}  // namespace q_service
