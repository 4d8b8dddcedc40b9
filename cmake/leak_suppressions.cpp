// Leaks that LeakSanitizer ignores. This file is compiled into every program of a build with the address sanitizer,
// because LeakSanitizer doesn't find these functions in shared libraries.

extern "C" {

const char* __lsan_default_suppressions() {
    return
        // The Python interpreter doesn't free all of its memory when it exits. It allocates this memory through
        // functions in interpreter_leaks.cpp whose names begin with InterpreterMemory.
        "leak:InterpreterMemory\n"
        // Each thread has a log context, the text of its last object error, and a list of destructors. LeakSanitizer
        // wrongly reports them as leaks for a running thread if an earlier thread had the same id. On a busy machine,
        // ids are reused within seconds.
        "leak:Welmo::Service::SetLogContext\n"
        "leak:ObjLib_Err2String\n"
        "leak:__cxa_thread_atexit_impl\n";
}

const char* __asan_default_options() { return "print_suppressions=0"; }
}
