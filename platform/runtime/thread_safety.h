// Short names for Clang's thread-safety annotations. They declare which lock guards a variable, and which locks a
// function acquires, requires or releases. Other compilers ignore them.
#pragma once

#if defined(__clang__)
#define WELMO_ANNOTATE(x) __attribute__((x))
#else
#define WELMO_ANNOTATE(x)
#endif

#define CAPABILITY(name) WELMO_ANNOTATE(capability(name))
#define SCOPED_CAPABILITY WELMO_ANNOTATE(scoped_lockable)
#define GUARDED_BY(...) WELMO_ANNOTATE(guarded_by(__VA_ARGS__))
#define REQUIRES(...) WELMO_ANNOTATE(requires_capability(__VA_ARGS__))
#define ACQUIRE(...) WELMO_ANNOTATE(acquire_capability(__VA_ARGS__))
#define ACQUIRE_SHARED(...) WELMO_ANNOTATE(acquire_shared_capability(__VA_ARGS__))
#define TRY_ACQUIRE(...) WELMO_ANNOTATE(try_acquire_capability(__VA_ARGS__))
#define RELEASE(...) WELMO_ANNOTATE(release_capability(__VA_ARGS__))
#define RELEASE_SHARED(...) WELMO_ANNOTATE(release_shared_capability(__VA_ARGS__))
#define NO_THREAD_SAFETY_ANALYSIS WELMO_ANNOTATE(no_thread_safety_analysis)
