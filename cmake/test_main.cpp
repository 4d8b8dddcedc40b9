// The main function of all test programs. Runs each selected test in a process of its own, because tests change state
// that a process can't reset. A single test runs in the program itself, so that a debugger can follow it.

#include <gmock/gmock.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

namespace {

/// The last command-line argument of each child process.
constexpr const char* kChild = "--child";

/// Prints a test's result and its failures, but not the header and the summary of the process.
class TestPrinter : public testing::EmptyTestEventListener {
public:
    explicit TestPrinter(testing::TestEventListener* printer) : _printer(printer) {}

    void OnTestStart(const testing::TestInfo& test) override { _printer->OnTestStart(test); }
    void OnTestPartResult(const testing::TestPartResult& result) override { _printer->OnTestPartResult(result); }
    void OnTestEnd(const testing::TestInfo& test) override { _printer->OnTestEnd(test); }

private:
    const std::unique_ptr<testing::TestEventListener> _printer;
};

/// Runs one test in a child process. Returns the child's status as waitpid() reports it, which is 0 if the test passed.
int RunInChild(std::vector<std::string> arguments, const std::string& test) {
    // Add these flags at the end, because only the last value of a repeated flag is used.
    arguments.insert(arguments.end(), {"--gtest_filter=" + test, "--gtest_repeat=1", kChild});
    std::vector<char*> pointers(arguments.size() + 1);  // the last one is null
    std::ranges::transform(arguments, pointers.begin(), [](std::string& argument) { return argument.data(); });

    static const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    pid_t child = 0;
    if (const int error = posix_spawn(&child, program.c_str(), nullptr, nullptr, pointers.data(), environ)) {
        std::fprintf(stderr, "%s can't be started: %s\n", program.c_str(), std::strerror(error));
        std::exit(1);
    }
    int status = 0;
    while (waitpid(child, &status, 0) < 0 && errno == EINTR) continue;
    return status;
}

/// Describes how the process of a failed test ended. Returns an empty string for exit status 1, because the test has
/// printed its failures in that case.
std::string DescribeEnd(int status) {
    if (WIFSIGNALED(status)) return std::string(" (killed by a signal: ") + strsignal(WTERMSIG(status)) + ")";
    return WEXITSTATUS(status) == 1 ? "" : " (exit status " + std::to_string(WEXITSTATUS(status)) + ")";
}

/// Runs each selected test in a child process, and then exits, so that the test framework doesn't run the tests in this
/// process. If only one test is selected, leaves it to the framework.
class ProcessPerTest : public testing::EmptyTestEventListener {
public:
    explicit ProcessPerTest(std::vector<std::string> arguments) : _arguments(std::move(arguments)) {}

    void OnTestIterationStart(const testing::UnitTest& program, int) override {
        const int repeat = GTEST_FLAG_GET(repeat);
        const int selected = program.test_to_run_count();
        if (selected == 0 || (selected == 1 && repeat == 1)) return;
        const std::string output = GTEST_FLAG_GET(output);
        if (!output.empty() && !output.ends_with('/')) {
            std::fprintf(stderr,
                         "Each test writes a report of its own: name a folder, as in --gtest_output=xml:DIR/\n");
            std::exit(1);
        }
        // The selected tests are already those of this shard. If these variables stayed set, the child processes would
        // skip some of them.
        unsetenv("GTEST_TOTAL_SHARDS");
        unsetenv("GTEST_SHARD_INDEX");

        bool hasFailed = false;
        for (int i = 0; i != repeat; i++) {
            if (i > 0) std::printf("\nRepeating all tests (iteration %d) . . .\n\n", i + 1);
            if (!RunAll(program)) hasFailed = true;
            if (hasFailed && GTEST_FLAG_GET(fail_fast)) break;
        }
        std::exit(hasFailed ? 1 : 0);
    }

private:
    /// Returns false if a test failed.
    bool RunAll(const testing::UnitTest& program) const {
        std::size_t passed = 0;
        std::vector<std::string> failed;
        for (int i = 0; i < program.total_test_suite_count(); i++) {
            const testing::TestSuite& suite = *program.GetTestSuite(i);
            for (int j = 0; j < suite.total_test_count(); j++) {
                if (!suite.GetTestInfo(j)->should_run()) continue;
                if (!failed.empty() && GTEST_FLAG_GET(fail_fast)) continue;
                const std::string name = std::string(suite.name()) + "." + suite.GetTestInfo(j)->name();
                std::fflush(stdout);
                if (const int status = RunInChild(_arguments, name); status != 0) {
                    failed.push_back(name + DescribeEnd(status));
                } else {
                    passed++;
                }
            }
        }
        std::printf("[==========] Each test ran in a process of its own.\n");
        std::printf("[  PASSED  ] %zu of %zu tests\n", passed, passed + failed.size());
        for (const std::string& test : failed) std::printf("[  FAILED  ] %s\n", test.c_str());
        return failed.empty();
    }

    const std::vector<std::string> _arguments;
};

}  // namespace

int main(int argc, char** argv) {
    const std::vector<std::string> arguments(argv, argv + argc);
    testing::InitGoogleMock(&argc, argv);
    testing::TestEventListeners& listeners = testing::UnitTest::GetInstance()->listeners();
    if (arguments.back() == kChild) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);  // kills this process if its parent dies
        listeners.Append(new TestPrinter(listeners.Release(listeners.default_result_printer())));
    } else {
        listeners.Append(new ProcessPerTest(arguments));
    }
    return RUN_ALL_TESTS();
}
