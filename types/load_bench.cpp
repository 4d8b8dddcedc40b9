// Benchmark: measures how long it takes to load the library with the management API's types, which includes registering
// them.
#include <dlfcn.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>
#include <filesystem>

#include "platform/runtime/testing/compare.h"

namespace {

constexpr std::int64_t kBoundMicros = 10'000;

/// Returns the processor time that this process has used. It doesn't include the time that the process waited.
std::int64_t UsedMicros() {
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    return (usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) * 1'000'000 + usage.ru_utime.tv_usec +
           usage.ru_stime.tv_usec;
}

std::int64_t LoadMicros(const std::filesystem::path& library) {
    const std::int64_t start = UsedMicros();
    if (::dlopen(library.c_str(), RTLD_NOW) == nullptr) return -1;
    return UsedMicros() - start;
}

/// Returns how long it takes to load the library in a new process, or a negative number on failure. A new process is
/// necessary because each process loads a library only once.
std::int64_t LoadInNewProcess(const std::filesystem::path& library) {
    std::array<int, 2> ends{};
    if (::pipe(ends.data()) != 0) return -1;
    const pid_t child = ::fork();
    if (child == 0) {
        const std::int64_t micros = LoadMicros(library);
        ::_exit(::write(ends[1], &micros, sizeof(micros)) == sizeof(micros) ? 0 : 1);
    }
    std::int64_t micros = -1;
    ::close(ends[1]);
    if (child < 0 || ::read(ends[0], &micros, sizeof(micros)) != sizeof(micros)) micros = -1;
    ::close(ends[0]);
    ::waitpid(child, nullptr, 0);
    return micros;
}

}  // namespace

int main() {
    const auto library =
        std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../lib" / "libpexamgmt-types.so";
    std::array<std::int64_t, 101> times{};
    for (std::int64_t& time : times) time = LoadInNewProcess(library);
    const std::int64_t best = std::ranges::min(times);  // the run that was least disturbed by other programs
    if (best < 0) {
        std::printf("%s can't be loaded\n", library.c_str());
        return 1;
    }
    const bool isKept = Welmo::Test::IsTrialRun() || best < kBoundMicros;
    std::printf("%-44s %9.2f ms, below %g%s\n", "load the API's types and register them",
                static_cast<double>(best) / 1000, static_cast<double>(kBoundMicros) / 1000,
                isKept ? "" : "  <-- BROKEN");
    return isKept ? 0 : 1;
}
