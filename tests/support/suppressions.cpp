// What the sanitizers find in libraries of the system, where we can't mend it.
extern "C" const char* __lsan_default_suppressions() {
    // Keeps its configuration until the process ends.
    return "leak:libfontconfig\n";
}
