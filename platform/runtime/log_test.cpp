#include "platform/runtime/log.h"

#include <gtest/gtest.h>

#include "platform/runtime/exception.h"
#include "platform/runtime/log_sinks.h"
#include "platform/runtime/on_exit.h"
#include "platform/runtime/thread.h"

namespace Welmo {
namespace {

using Test::LogCapture;

using Service::Logger;

/// Throws when it has to write the message "lost", and logs a message itself when it writes any other.
class FailingSink : public LogSink {
public:
    FailingSink() { Service::AddSink(this); }
    ~FailingSink() override { Service::RemoveSink(this); }
    void Write(const LogLine& line) override {
        if (line.text == "lost") throw Exception("No space left on device");
        Logger::sDefaultLogger->Log(LEVEL_INFO, "a sink's own line ends here");
        written++;
    }
    int written = 0;
};

struct ThrowingArgument {
    friend std::string ToLogText(const ThrowingArgument&) { throw Exception("gone"); }
};

struct Counting {
    int* rendered;
    friend std::string ToLogText(const Counting& value) { return std::to_string(++*value.rendered); }
};

TEST(Log, FillsPlaceholders) {
    LogCapture log;
    const Logger& logger = *Logger::sDefaultLogger;
    logger.Log(LEVEL_INFO, "%1 is called %2 times", "RemoveDisk", 10);
    logger.Log(LEVEL_INFO, "%1%, Time Remaining: %2 days 100% %9 %0", 62, 1L);
    logger.Log(LEVEL_INFO, "%2 before %1", std::string("one"), Exception("two"));
    logger.Log(LEVEL_INFO, "%1 %2", Ref<Object>(), nullptr);
    std::vector<std::string> texts;
    for (const LogLine& line : log.Lines()) texts.push_back(line.text);
    EXPECT_EQ(texts,
              (std::vector<std::string>{"RemoveDisk is called 10 times", "62%, Time Remaining: 1 days 100% %9 %0",
                                        "two before one", "<null> <null>"}));
}

TEST(Log, ConvertsArgumentsOnlyForMessagesThatAreWritten) {
    LogCapture log;
    const Ref<Logger> child = Logger::CreateLogger(Logger::sDefaultLogger, "Disks");
    int rendered = 0;
    child->Log(LEVEL_VERBOSE, "%1", Counting{&rendered});
    EXPECT_EQ(rendered, 0);
    Logger::sDefaultLogger->SetLevel(LEVEL_VERBOSE);  // also changes the level of the child
    child->Log(LEVEL_VERBOSE, "%1", Counting{&rendered});
    EXPECT_EQ(rendered, 1);
    child->SetLevel(LEVEL_ERROR);
    child->Log(LEVEL_WARNING, "%1", Counting{&rendered});
    EXPECT_EQ(rendered, 1);
    ASSERT_EQ(log.Lines().size(), 1U);
    EXPECT_EQ(log.Lines()[0].logger, "Disks");
}

TEST(Log, AddsTheOperationIdToMessages) {
    LogCapture log;
    EXPECT_EQ(Service::SetLogContext("opID", "req-1"), "");
    Logger::sDefaultLogger->Log(LEVEL_INFO, "inside");
    EXPECT_EQ(Service::SetLogContext("opID", ""), "req-1");
    Logger::sDefaultLogger->Log(LEVEL_INFO, "outside");
    EXPECT_EQ(log.Find("inside").opId, "req-1");
    EXPECT_EQ(log.Find("outside").opId, "");
}

TEST(Log, ContinuesIfASinkOrAnArgumentThrows) {
    FailingSink failing;
    LogCapture log;
    Logger::sDefaultLogger->Log(LEVEL_INFO, "lost");
    Logger::sDefaultLogger->Log(LEVEL_INFO, "disk %1", ThrowingArgument());
    EXPECT_EQ(failing.written, 1);
    ASSERT_EQ(log.Lines().size(), 2U);
    EXPECT_EQ(log.Lines()[1].text, "disk %1 (an argument can't be shown: gone)");
}

TEST(Log, ShortensOverlongMessages) {
    LogCapture log;
    std::string text = "x";
    for (int i = 0; i < 40'000; i++) text += "\u00E9";
    Logger::sDefaultLogger->Log(LEVEL_INFO, "%1", text);
    ASSERT_EQ(log.Lines().size(), 1U);
    // The first 65,536 bytes would end in the middle of a character.
    EXPECT_TRUE(log.Lines()[0].text == text.substr(0, 65'535) + "... (14466 more bytes)");
}

TEST(Log, WritesMessagesOfThreadsThatAreEnding) {
    LogCapture log;
    struct LateLine {
        ~LateLine() { Logger::sDefaultLogger->Log(LEVEL_INFO, "late"); }
    };
    System::Thread("ends", [] {
        // Created before the thread's log context, and therefore destroyed after it.
        static thread_local const LateLine made;
        [[maybe_unused]] const void* use = &made;
        Service::SetLogContext("opID", "req-1");
    }).Join();
    EXPECT_EQ(log.Count("late"), 1);
}

TEST(OnExit, LogsExceptionsInsteadOfPassingThemOn) {
    LogCapture log;
    {
        const OnExit first([] { throw Exception("still mounted"); });
        const OnExit second([] { throw 7; });
        OnExit dismissed([] { throw Exception("not run"); });
        dismissed.Dismiss();
    }
    EXPECT_EQ(log.Count("still mounted"), 1);
    EXPECT_EQ(log.Lines().size(), 2U);
}

/// Counts its living instances.
class Part : public ObjectImpl {
public:
    Part() { sLiving++; }
    Part(const Part& other) : ObjectImpl(other) { sLiving++; }
    ~Part() override { sLiving--; }
    static int sLiving;
};
int Part::sLiving = 0;

TEST(Objects, AreDestroyedWithTheirLastReference) {
    Ref<Part> part(new Part);
    EXPECT_EQ(Ref<Part>(new Part(*part))->GetRefCount(), 1);
    Ref<Object> moved = std::move(part);
    EXPECT_FALSE(part);  // NOLINT(bugprone-use-after-move)
    EXPECT_EQ(moved->GetRefCount(), 1);
    moved = moved.Get();
    EXPECT_EQ(Part::sLiving, 1);

    AtomicRef<Part> slot;
    Part* const first = slot.InstallIfEmpty(new Part);
    EXPECT_EQ(slot.InstallIfEmpty(new Part), first);
    EXPECT_EQ(Part::sLiving, 2);
    EXPECT_EQ(slot.Take()->GetRefCount(), 1);
    moved = nullptr;
    EXPECT_EQ(Part::sLiving, 0);
}

TEST(Exceptions, KeepTheirClassWhenTheyAreCopiedOrThrown) {
    const std::unique_ptr<Throwable> copy(FileIONotFoundException("gone").Clone());
    EXPECT_THROW(copy->Throw(), FileIONotFoundException);
    try {
        ThrowTypeMismatchException(typeid(std::vector<unsigned char>), typeid(std::string));
    } catch (const TypeMismatchException& e) {
        EXPECT_STREQ(e.what(), "Type Mismatch: expected: std::vector<unsigned char>, found: std::string");
    }
}

}  // namespace
}  // namespace Welmo
