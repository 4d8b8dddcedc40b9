// Memory that the address sanitizer's search for leaks ignores. Compiled into every program of a sanitizer build,
// because the search doesn't read these functions from shared libraries.

extern "C" {

const char* __lsan_default_suppressions() {
    return
        // The interpreter doesn't free everything when it ends. interpreter_leaks.cpp gives this name to its memory.
        "leak:InterpreterMemory\n"
        // Each thread holds a log context, the text of its last object error, and a list of destructors. The search
        // reports them for a live thread if an ended thread had the same id. On a busy machine, ids are reused within
        // seconds.
        "leak:Welmo::Service::SetLogContext\n"
        "leak:ObjLib_Err2String\n"
        "leak:__cxa_thread_atexit_impl\n";
}

const char* __asan_default_options() { return "print_suppressions=0"; }
}
