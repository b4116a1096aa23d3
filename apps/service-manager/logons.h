// Keeps the table of sessions (platform/sessions.h) as the system's own manager of logons has them.
#pragma once
#include <stop_token>

// Blocks until `stop`. Without such a manager there is no table; when this ends, there is none any more.
void follow_logons(std::stop_token stop);
