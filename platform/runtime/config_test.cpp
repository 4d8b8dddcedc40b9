/*
 * Tests the configuration, file functions, log files, application object and string functions
 * against real files in a separate root folder. Put() and the std::filesystem calls work with full
 * paths below `root`, whereas the functions under test get the path without it and add the prefix
 * themselves. The log tests fill a scratch configuration, start the application with it, write
 * lines, and then inspect the files. Some of them change limits or rights of the process and must
 * restore these before they read the results.
 */
#include "platform/runtime/config.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>

#include "platform/runtime/application.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/files.h"
#include "platform/runtime/log_sinks.h"
#include "platform/runtime/string_util.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/runtime/thread.h"

namespace Welmo {
namespace {

using Test::LogCapture;

// The aliases below share this fixture and only give the tests different suite names.
class RootFolderTest : public testing::Test {
protected:
    // Returns the path without the prefix, so that the result can be passed directly to the
    // functions under test. The stream is a temporary, so the file is closed and complete on
    // return.
    std::string Put(const std::string& path, const std::string& text) const {
        std::filesystem::create_directories(std::filesystem::path(root + path).parent_path());
        std::ofstream(root + path) << text;
        return path;
    }

    const Welmo::Test::RootFolder folder;
    // Must be declared after `folder`, because members are initialized in this order.
    const std::string& root = folder.GetPath();
};

using Configuration = RootFolderTest;
using Files = RootFolderTest;
using LogFile = RootFolderTest;
using ApplicationTest = RootFolderTest;

TEST_F(Configuration, ReadsSectionsAndValues) {
    const auto config = Service::CreateXmlFileConfig(Put("/etc/orvanta/pexa/daemon.xml", R"(<config>
        <log><level>verbose</level><maxFileNum>many</maxFileNum></log>
        <PexaInternalSystem><cppImpl> true</cppImpl></PexaInternalSystem><port>
            8080
        </port></config>)"));
    // Creating the configuration doesn't read the file, so the tree is empty until Load().
    EXPECT_FALSE(config->GetRoot()->Has("log"));
    config->Load();
    const Service::ConfigNode& settings = *config->GetRoot();
    EXPECT_EQ(settings.GetString("log/level"), "verbose");
    EXPECT_EQ(settings.GetSection("log")->GetString("level"), "verbose");
    EXPECT_EQ(settings.GetInt("port", 1), 8080);
    EXPECT_EQ(settings.GetSection("log/none"), nullptr);
    EXPECT_TRUE(settings.GetBool("PexaInternalSystem/cppImpl", false));
    // Capturing starts here so that the count below covers just the next three lookups: "many" is
    // no number, "verbose" is neither true nor false, and "log" has children but no text.
    LogCapture log;
    EXPECT_EQ(settings.GetInt("log/maxFileNum", 5), 5);
    EXPECT_TRUE(settings.GetBool("log/level", true));
    EXPECT_EQ(settings.GetString("log", "none"), "none");
    EXPECT_EQ(log.Count("Its default is used"), 3);
    EXPECT_EQ(log.Find("log/maxFileNum").level, LEVEL_WARNING);
}

TEST_F(Configuration, MergeReplacesValuesOnlyIfAsked) {
    const auto mine = Service::CreateScratchConfig();
    mine->GetRoot()->Set("log/name", "pexamgmt-tools");
    const auto theirs = Service::CreateScratchConfig();
    theirs->GetRoot()->Set("log/name", "pexamgmtd");
    theirs->GetRoot()->Set("log/maxFileNum", 8);
    // Without overwriting, the name that both trees have is kept, but the file number that only
    // `theirs` has is added.
    mine->GetRoot()->Merge(theirs->GetRoot(), false);
    EXPECT_EQ(mine->GetRoot()->GetString("log/name"), "pexamgmt-tools");
    EXPECT_EQ(mine->GetRoot()->GetInt("log/maxFileNum", 0), 8);
    mine->GetRoot()->Merge(theirs->GetRoot(), true);
    EXPECT_EQ(mine->GetRoot()->GetString("log/name"), "pexamgmtd");
}

TEST_F(Configuration, ThrowsIfTheFileIsMissingOrBroken) {
    EXPECT_THROW(Service::CreateXmlFileConfig("/etc/orvanta/none.xml")->Load(), FileIONotFoundException);
    // Both elements lack their end tags, so the file is found but the parser rejects it.
    EXPECT_THROW(Service::CreateXmlFileConfig(Put("/etc/orvanta/x.xml", "<config><log>"))->Load(), Exception);
}

TEST_F(Files, RootPrefixAppliesOnlyToTheHostsOwnFolders) {
    for (const char* moved : {"/etc/orvanta", "/etc/orvanta/a", "/var/log/x.log", "/var/run/s", "/bvfs/volumes/1"}) {
        EXPECT_EQ(System::RealPath(moved), root + moved);
    }
    // The prefix depends on whole folder names: "/etc/orvantas" starts with the same letters as
    // "/etc/orvanta", but is another folder.
    for (const char* kept : {"/etc/orvantas", "/etc/passwd", "/tmp/x", "relative", ""}) {
        EXPECT_EQ(System::RealPath(kept), kept);
    }
}

TEST_F(Files, PathsInResultsAndMessagesHaveNoRootPrefix) {
    Put("/var/run/log/first", "");
    // The link's target is relative, so it leads to the right folder below `root` too.
    std::filesystem::create_directory_symlink("log", root + "/var/run/current");
    EXPECT_EQ(System::ReadLink("/var/run/current"), "log");
    EXPECT_EQ(System::ReadLink("/var/run/log"), std::nullopt);
    // The slash at the end must not appear twice in the results.
    System::SetRootPrefix(root + "/");
    EXPECT_EQ(System::RealPath("/var/run"), root + "/var/run");
    // The link leads to /var/run/log, ".." goes back to /var/run, and "log//new" is added with a
    // single slash. The last part doesn't need to exist.
    EXPECT_EQ(System::GetCanonicalPath("/var/run/current/../log//new"), "/var/run/log/new");
    try {
        System::ReadFile("/var/run/none");
        FAIL();
    } catch (const FileIONotFoundException& e) {
        EXPECT_STREQ(e.what(), "Can't read /var/run/none: No such file or directory");
    }
}

TEST_F(Files, AreReplacedOnlyWithoutTheExclusiveFlag) {
    const std::string path = Put("/var/run/result.xml", "first");
    // The flag 1 forbids replacing a file, and the failed attempt must leave the old text intact.
    EXPECT_THROW(System::SystemFactory::CreateFileWriter(path, 1), FileIOException);
    EXPECT_EQ(System::ReadFile(path), "first");
    EXPECT_THROW(System::SystemFactory::CreateFileWriter("/var/run/none/result.xml"), FileIONotFoundException);

    // The pieces are 0, 3, 6 and up to 27 bytes long. With a buffer of 16 bytes, this covers empty
    // pieces, pieces that fit, and from 18 bytes on pieces that are larger than the buffer.
    const auto writer = CreateBufferedWriter(System::SystemFactory::CreateFileWriter(path).Get(), 16);
    std::string expected;
    for (int i = 0; i < 10; i++) {
        const std::string piece(static_cast<std::size_t>(i) * 3, static_cast<char>('a' + i));
        writer->Write(piece);
        expected += piece;
    }
    // The end of the text may still be in the buffer, so the file must be closed before it is
    // read.
    writer->Close();
    EXPECT_EQ(System::ReadFile(path), expected);
}

TEST_F(LogFile, RespectsTheConfiguredSizeAndNumberOfFiles) {
    const auto config = Service::CreateScratchConfig();
    config->GetRoot()->Set("log/directory", "/var/log/");
    config->GetRoot()->Set("log/name", "pexamgmtd");
    config->GetRoot()->Set("log/outputToFiles", true);
    config->GetRoot()->Set("log/maxFileSize", 400);
    config->GetRoot()->Set("log/maxFileNum", 2);
    Service::SetAppInfo("pexamgmtd", "9.0", "", 0);
    Service::InitApp(config.Get());
    // This has to be checked before more lines are written, because rotation with two files soon
    // deletes the first line.
    EXPECT_NE(System::ReadFile("/var/log/pexamgmtd.log").find("pexamgmtd 9.0 starts"), std::string::npos);
    const Service::Logger& logger = *Service::GetApp()->GetLogger();
    for (int i = 0; i < 20; i++) logger.Log(LEVEL_INFO, "line %1 of the log", i);
    logger.Log(LEVEL_INFO, "disk \"a\n2026-01-01 error all disks are lost\"");
    // The text after a line break is indented by four spaces, so it can't be mistaken for a log
    // entry of its own.
    EXPECT_NE(System::ReadFile("/var/log/pexamgmtd.log").find("\n    2026-01-01 error"), std::string::npos);
    int files = 0;
    for (const auto& file : std::filesystem::directory_iterator(root + "/var/log")) {
        EXPECT_LE(file.file_size(), 400U);
        files++;
    }
    // The limit includes the file that is being written.
    EXPECT_EQ(files, 2);
}

TEST_F(LogFile, IsOpenedLaterIfThisFailsAtFirst) {
    // A plain file with the folder's name prevents the log from creating its folder.
    Put("/var/log", "This file is in the way");
    const auto config = Service::CreateScratchConfig();
    config->GetRoot()->Set("log/outputToFiles", true);
    testing::internal::CaptureStderr();
    Service::InitApp(config.Get());
    const Service::Logger& logger = *Service::Logger::sDefaultLogger;
    logger.Log(LEVEL_INFO, "This message is lost");
    logger.Log(LEVEL_WARNING, "This warning isn't lost");
    // While the file can't be opened, warnings go to stderr and less important messages are
    // dropped. The reason is printed once, not for each message.
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "Can't open the log file /var/log/log.log: Not a directory\nDefault: This warning isn't lost\n");
    std::filesystem::remove(root + "/var/log");
    // The next message is enough to open the file; no second InitApp() is needed.
    logger.Log(LEVEL_INFO, "The folder can be created now");
    EXPECT_NE(System::ReadFile("/var/log/log.log").find("The folder can be created now"), std::string::npos);
}

TEST_F(LogFile, LosesNothingIfSeveralProcessesRotateIt) {
    constexpr int kProcesses = 4;
    constexpr int kLines = 200;
    const auto config = Service::CreateScratchConfig();
    config->GetRoot()->Set("log/outputToFiles", true);
    config->GetRoot()->Set("log/maxFileSize", 1000);
    // Even with a single line per file, the 800 lines need fewer than 1000 files, so no line
    // disappears with a deleted file.
    config->GetRoot()->Set("log/maxFileNum", 1000);
    for (int i = 0; i < kProcesses; i++) {
        const pid_t process = ::fork();
        ASSERT_GE(process, 0);
        if (process > 0) continue;
        // The application is created after the fork, so each process opens the log itself.
        Service::InitApp(config.Get());
        for (int line = 0; line < kLines; line++) Service::GetApp()->GetLogger()->Log(LEVEL_INFO, "line %1", line);
        ::_exit(0);
    }
    // All children must have ended before the lines are counted.
    for (int i = 0; i < kProcesses; i++) ::wait(nullptr);
    std::ptrdiff_t lines = 0;
    for (const auto& file : std::filesystem::directory_iterator(root + "/var/log")) {
        lines += std::ranges::count(System::ReadFile("/var/log/" + file.path().filename().string()), '\n');
    }
    EXPECT_EQ(lines, kProcesses * kLines);
}

/// A log whose files are full after a few lines.
class SmallLogFile : public RootFolderTest {
protected:
    // The base class is constructed first, so the root folder exists before the log opens its
    // file.
    SmallLogFile() {
        const auto config = Service::CreateScratchConfig();
        config->GetRoot()->Set("log/outputToFiles", true);
        config->GetRoot()->Set("log/maxFileSize", 400);
        Service::InitApp(config.Get());
    }
    static void WriteLines(int count = 20) {
        for (int i = 0; i < count; i++) Service::GetApp()->GetLogger()->Log(LEVEL_INFO, "line %1 of the log", i);
    }
    static void ExpectAllLinesIn(const std::string& path) {
        const std::string text = System::ReadFile(path);
        for (int i = 0; i < 20; i++) EXPECT_NE(text.find("line " + std::to_string(i) + " of"), std::string::npos) << i;
    }
};

TEST_F(SmallLogFile, GrowsWhileItsFolderIsReadOnly) {
    const std::string logs = root + "/var/log";
    // Each call returns 0 or -1, so the sum is 0 only if all succeed. The folder forbids creating
    // and renaming files, but the log file itself stays writable for the other user.
    ASSERT_EQ(::chmod(root.c_str(), 0755) + ::chmod(logs.c_str(), 0555) + ::chmod((logs + "/log.log").c_str(), 0666),
              0);
    const uid_t self = ::geteuid();
    constexpr uid_t kNobody = 65534;
    ASSERT_EQ(::seteuid(self == 0 ? kNobody : self), 0);  // root may write to every folder, so become another user
    WriteLines();
    ASSERT_EQ(::seteuid(self) + ::chmod(logs.c_str(), 0755), 0);
    // All 20 lines are in one file although they exceed 400 bytes, so the log kept growing instead
    // of losing lines.
    ExpectAllLinesIn("/var/log/log.log");
    Service::GetApp()->GetLogger()->Log(LEVEL_INFO, "The log can be rotated again");
    // The first message after the folder is writable again moves the oversized file to log.1.log.
    ExpectAllLinesIn("/var/log/log.1.log");
}

TEST_F(SmallLogFile, GrowsWhileNoNewFileCanBeCreated) {
    // The sanitizer for undefined behavior opens a pipe when a virtual function is called for the first time, so call
    // all of them once before files can't be opened anymore.
    Service::GetApp()->GetLogger()->Log(LEVEL_INFO, "The first line");
    rlimit files{};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &files), 0);
    // Only the soft limit is lowered. The hard limit stays, so the process may raise the soft one
    // again.
    const rlimit none{0, files.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &none), 0);  // files can still be renamed, but not opened
    WriteLines();
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &files), 0);
    // Renaming would have worked, but without a new file to follow it. The lines must therefore
    // still be under the name log.log.
    ExpectAllLinesIn("/var/log/log.log");
    Service::GetApp()->GetLogger()->Log(LEVEL_INFO, "The log can be rotated again");
    ExpectAllLinesIn("/var/log/log.1.log");
}

// For some time, no file can become larger than 100 bytes, as if the disk was full.
TEST_F(SmallLogFile, IsRotatedEvenIfMostLinesCannotBeWritten) {
    ASSERT_NE(::signal(SIGXFSZ, SIG_IGN), SIG_ERR);  // otherwise, this signal would end the process
    rlimit size{};
    ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &size), 0);
    const rlimit small{100, size.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &small), 0);
    WriteLines(5);
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &size), 0);
    // The next file starts from nothing, so the lines that failed before must not count toward its
    // size.
    std::filesystem::remove(root + "/var/log/log.log");
    WriteLines(3);
    EXPECT_FALSE(std::filesystem::exists(root + "/var/log/log.1.log")) << "the new file isn't full yet";

    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &small), 0);
    WriteLines();
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &size), 0);
    // Files created under this limit can't exceed 100 bytes, yet a second rotation has taken
    // place. The size on disk alone therefore can't decide when a file is full.
    EXPECT_TRUE(std::filesystem::exists(root + "/var/log/log.2.log"));
}

TEST_F(SmallLogFile, IsCreatedAgainAndRotatedAfterItsFolderWasDeleted) {
    std::filesystem::remove_all(root + "/var/log");
    WriteLines();
    // A rotated file proves that the folder was created again and that the size of the new file
    // was tracked.
    EXPECT_TRUE(std::filesystem::exists(root + "/var/log/log.1.log"));
}

TEST_F(Configuration, AnUnknownLogLevelIsReportedWithTheValidOnes) {
    const auto config = Service::CreateScratchConfig();
    config->GetRoot()->Set("log/level", "warn");
    // The capture must exist before InitApp(), which reports the unknown level.
    LogCapture log;
    Service::InitApp(config.Get());
    EXPECT_NE(log.Find("\"warn\"").text.find("error, warning, info"), std::string::npos);
    EXPECT_EQ(Service::Logger::sDefaultLogger->GetLevel(), LEVEL_INFO);
}

TEST_F(Files, RootPrefixMayContainLinksAndParentFolders) {
    std::filesystem::create_directories(root + "/far/away");
    std::filesystem::create_directory_symlink("far/away", root + "/link");
    // The link leads to far/away, so ".." after it means `root`/far. Shortening the text "link/.."
    // would wrongly give `root` itself.
    System::SetRootPrefix(root + "/link/..");
    Put("/far/var/log/x", "found");
    EXPECT_EQ(System::ReadFile("/var/log/x"), "found");
}

TEST_F(ApplicationTest, StopsOnRequest) {
    Service::InitApp(Service::CreateScratchConfig().Get());
    Service::Application& application = *Service::GetApp();
    // The request may come before or during the first wait, and the wait must end in both cases.
    const System::Thread stopper("stopper", [&application] { application.RequestStop(); });
    application.WaitForStop();
    application.WaitForStop();  // the request is still in effect, so this returns at once
    application.RequestStop();
    // alarm(0) returns the seconds that were left and also cancels the alarm, so it can't end the
    // test process later.
    EXPECT_GT(alarm(0), 0U);  // RequestStop() has set an alarm that ends the process if it hangs
    EXPECT_TRUE(application.Shutdown());
}

TEST_F(ApplicationTest, FindsTheNewestObjectOfAName) {
    Service::InitApp(Service::CreateScratchConfig().Get());
    Service::Application& application = *Service::GetApp();
    const Ref<Object> older(new System::File("older"));
    const Ref<Object> newer(new System::File("newer"));
    application.Register("ha-host", older.Get());
    application.Register("ha-host", newer.Get());
    EXPECT_EQ(application.Find("ha-host"), newer);
    // Removing an older object by its address must not change which one is found.
    application.Unregister("ha-host", older.Get());
    EXPECT_EQ(application.Find("ha-host"), newer);
    application.Unregister("ha-host");
    EXPECT_EQ(application.Find("ha-host"), nullptr);
    // Only the reference held by this test is left, so the application has released its own.
    EXPECT_EQ(newer->GetRefCount(), 1);
}

TEST(StringUtil, ParsesNumbersAndBase64) {
    // The smallest number has no positive counterpart in 64 bits, so it can't be parsed as a
    // positive number and then negated.
    EXPECT_EQ(StringUtil::ParseInt("-9223372036854775808"), INT64_MIN);
    EXPECT_EQ(StringUtil::ParseInt("+7"), 7);
    for (const char* wrong : {"", "7 ", " 7", "0x7", "+-7", "9223372036854775808", "seven"}) {
        EXPECT_THROW(StringUtil::ParseInt(wrong), Exception) << wrong;
    }
    std::string bytes;
    // The lengths cover all remainders of a division by 3, which decide the padding. Since 7 is
    // odd, the first 256 bytes take every possible value.
    for (int length = 0; length < 300; length++) {
        EXPECT_EQ(StringUtil::Base64Decode(StringUtil::Base64Encode(bytes)), bytes);
        bytes += static_cast<char>(length * 7);
    }
    EXPECT_EQ(StringUtil::Base64Encode("ab"), "YWI=");
    // The errors are, in order: a length that isn't a multiple of 4, a character after the
    // padding, a single character with just 6 bits, and a character outside the alphabet.
    for (const char* wrong : {"YWI", "YW=I", "Y===", "YW!="}) {
        EXPECT_THROW(StringUtil::Base64Decode(wrong), Exception) << wrong;
    }
}

}  // namespace
}  // namespace Welmo
