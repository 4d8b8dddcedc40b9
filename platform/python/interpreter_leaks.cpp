// Prevents LeakSanitizer from reporting the memory of the Python interpreter, which doesn't free everything when it
// exits. In builds with the address sanitizer, the interpreter allocates its memory through the functions below.
// cmake/leak_suppressions.cpp names them, so LeakSanitizer ignores their leaks, but still finds leaks in our own code.
// Every program that runs a Python interpreter must be built with this file.

#ifdef __SANITIZE_ADDRESS__

#include <Python.h>

#include <cstdlib>
#include <initializer_list>

extern "C" {

static void* InterpreterMemoryMalloc(void*, size_t size) { return std::malloc(size ? size : 1); }
static void* InterpreterMemoryCalloc(void*, size_t count, size_t size) {
    return count && size ? std::calloc(count, size) : std::calloc(1, 1);
}
static void* InterpreterMemoryRealloc(void*, void* old, size_t size) { return std::realloc(old, size ? size : 1); }
static void InterpreterMemoryFree(void*, void* memory) { std::free(memory); }
}

static const bool installed = [] {
    PyMemAllocatorEx allocator{nullptr, InterpreterMemoryMalloc, InterpreterMemoryCalloc, InterpreterMemoryRealloc,
                               InterpreterMemoryFree};
    for (const auto domain : {PYMEM_DOMAIN_RAW, PYMEM_DOMAIN_MEM, PYMEM_DOMAIN_OBJ}) {
        PyMem_SetAllocator(domain, &allocator);
    }
    return true;
}();

#endif
