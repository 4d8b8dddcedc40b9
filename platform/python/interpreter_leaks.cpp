// The interpreter doesn't free everything when it ends. In a build that searches for leaks, its memory therefore comes
// from functions that cmake/leak_suppressions.cpp names. Leaks of our own code are still found. Compile this file into
// every program that runs an interpreter.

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
