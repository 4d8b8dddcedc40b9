#include "platform/runtime/log.h"

#include <gtest/gtest.h>

#include "platform/runtime/exception.h"
#include "platform/runtime/log_sinks.h"

namespace Welmo {
namespace {

using Test::LogCapture;

using Service::Logger;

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
    logger.Log(LEVEL_INFO, "%1", Ref<Object>());
    std::vector<std::string> texts;
    for (const LogLine& line : log.Lines()) texts.push_back(line.text);
    EXPECT_EQ(texts, (std::vector<std::string>{"RemoveDisk is called 10 times",
                                               "62%, Time Remaining: 1 days 100% %9 %0", "two before one", "<null>"}));
}

TEST(Log, ArgumentsAreRenderedOnlyForLinesThatAreWritten) {
    LogCapture log;
    const Ref<Logger> child = Logger::CreateLogger(Logger::sDefaultLogger, "Disks");
    int rendered = 0;
    child->Log(LEVEL_VERBOSE, "%1", Counting{&rendered});
    EXPECT_EQ(rendered, 0);
    Logger::sDefaultLogger->SetLevel(LEVEL_VERBOSE);  // the child follows
    child->Log(LEVEL_VERBOSE, "%1", Counting{&rendered});
    EXPECT_EQ(rendered, 1);
    child->SetLevel(LEVEL_ERROR);
    child->Log(LEVEL_WARNING, "%1", Counting{&rendered});
    EXPECT_EQ(rendered, 1);
    ASSERT_EQ(log.Lines().size(), 1U);
    EXPECT_EQ(log.Lines()[0].logger, "Disks");
}

TEST(Log, LinesCarryTheOperationId) {
    LogCapture log;
    EXPECT_EQ(Service::SetLogContext("opID", "req-1"), "");
    Logger::sDefaultLogger->Log(LEVEL_INFO, "inside");
    EXPECT_EQ(Service::SetLogContext("opID", ""), "req-1");
    Logger::sDefaultLogger->Log(LEVEL_INFO, "outside");
    EXPECT_EQ(log.Find("inside").opId, "req-1");
    EXPECT_EQ(log.Find("outside").opId, "");
}

TEST(Exceptions, KeepTheirClassWhenTheyAreCopiedAndThrown) {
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
