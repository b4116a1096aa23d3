// What the sanitizers find in libraries of the system, where we can't mend it.
extern "C" const char* __lsan_default_suppressions() {
    // They keep what they have read until the process ends.
    return "leak:libfontconfig\nleak:libdbus-1\n";
}
// How these libraries' threads wait for each other isn't seen.
extern "C" const char* __tsan_default_options() { return "ignore_noninstrumented_modules=1"; }
extern "C" const char* __tsan_default_suppressions() {
    // libX11 unlocks twice when it closes a connection whose display has gone. OpenH264's last worker tells that it is
    // done before it lets go of the lock that is then destroyed.
    return "mutex:libX11\nrace:WelsEnc::CWelsTaskManageBase\n";
}
