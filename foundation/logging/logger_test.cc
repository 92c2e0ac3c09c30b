/*
 * Follows lines from the logging calls, or from say(), through formatter and filter to a writer
 * that records them, a captured standard stream or a real file. The tests set up a world first
 * where they need a process, since without one the logging calls bypass the shared logger. Tests
 * of the calls install a shared logger; tests of a logger's own parts mostly build one and speak
 * to it directly. Filters are compared as strings of the level digits they let through.
 */
#include "foundation/logging/logger.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/logging/testing/recorded_log.h"
#include "platform/base/text.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/user_defaults.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::MatchesRegex;

// Goes straight to logInternalFunc(), past logs() and the shared logger, so the given logger's own
// parts decide. The text is a format without arguments: "%%" in it still becomes "%".
void say(const std::shared_ptr<BVKLogger>& logger, LogLevel level, std::string_view text, std::string_view function = "") {
    logger->logInternalFunc(function, text, {}, level);
}

TEST(Log, LearnsWhoCalls) {
    SimulatedWorld world;
    auto log = RecordedLog::install();
    logError("%@ has %d", "one", 2);
    // The argument's "%d" must come out untouched, which shows that inserted text isn't formatted
    // again.
    logInfo("100%% of %@", std::string("%d"));
    EXPECT_THAT(log->lines(), ElementsAre("E one has 2", "I TestBody() 100% of %d"));
}

TEST(Log, FormatsNothingThatIsDropped) {
    struct Costly : NSObject {
        std::string description() const override {
            // Counts how often the object is turned into text; the counter is mutable because
            // description() is const.
            ++described;
            return "";
        }
        mutable int described = 0;
    };
    SimulatedWorld world;
    auto log = make<RecordedLog>();
    BVKLogger::setSharedLogger(make<BVKLogger>(log, nullptr, make<BVKLogLevelFilter>()));
    auto costly = make<Costly>();
    // The level filter refuses Debug before formatting, so the count stays 0. The Error line below
    // passes and raises it to 1.
    logDebug("%@", costly);
    EXPECT_EQ(costly->described, 0);
    logError("%@", costly);
    EXPECT_EQ(costly->described, 1);
    EXPECT_EQ(log->lines().size(), 1u);
}

// Has no expectation to check: it passes if ~Late() can log without a crash after the recording
// logger is gone. logs() makes that possible by asking isEnding() first.
TEST(Log, WorksWhileItsProcessEnds) {
    struct Late : NSObject {
        ~Late() override { logError("the last word"); }
    };
    SimulatedWorld world;
    shared<Late>();
    RecordedLog::install();  // made later, so gone earlier
}

TEST(Logger, WritesTheStandardLine) {
    SimulatedWorld world;
    auto log = make<RecordedLog>();
    auto logger = make<BVKLogger>(log, make<BVKLogStandardFormatter>());
    const FormatArgument five(5);
    logger->logInternalFunc("-[A b]", "%d", {&five, 1}, LogLevel::Error);
    // The spaces around the name must be trimmed before "()" is added.
    say(logger, LogLevel::Assert, "hi", " connect ");
    say(logger, LogLevel::Debug, "hi", "");
    say(logger, LogLevel::Debug, "hi", "f(int)");
    const std::string start = "[0-9]+-[0-9]+-[0-9]+ [0-9:]+\\.[0-9]+ dulm\\[[0-9]+/0x[0-9a-f]+\\] ";
    EXPECT_THAT(log->lines(),
                ElementsAre(MatchesRegex(start + "\\[lvl=3\\] -\\[A b\\] 5"), MatchesRegex(start + "\\[lvl=4\\] connect\\(\\) hi"),
                            MatchesRegex(start + "\\[lvl=1\\] \\(unknown\\) hi"), MatchesRegex(start + "\\[lvl=1\\] f\\(int\\) hi")));
}

TEST(Logger, KeepsTheLogReadableAsText) {
    SimulatedWorld world;
    auto log = RecordedLog::install();
    // The byte 0xff can't occur in valid UTF-8, so message() has to replace it.
    logError("%@", "a\xff");
    EXPECT_THAT(log->lines(), ElementsAre("E a\uFFFD"));
}

// The levels that pass, as digits: "034" stands for Unknown, Error and Assert. Also checks that
// the early answer of mayAllow() agrees with filterAllowsMessage().
std::string allowed(BVKLogFilter& filter) {
    std::string levels;
    for (int level = 0; level < 5; ++level) {
        EXPECT_EQ(filter.filterAllowsMessage("", LogLevel(level)), filter.mayAllow(LogLevel(level)));
        if (filter.mayAllow(LogLevel(level))) levels += std::to_string(level);
    }
    return levels;
}

TEST(LogFilter, FollowsTheVerboseSwitch) {
    SimulatedWorld world;
    auto& defaults = NSUserDefaults::standardUserDefaults();
    auto filter = make<BVKLogLevelFilter>();
    EXPECT_EQ(allowed(*filter), "034");
    // The filter already exists, so it can learn of this only through the notification it
    // subscribed to.
    defaults.setObject(true, "BVKVerboseLogging");
    EXPECT_EQ(allowed(*filter), "0234");

    // The user default is still true here, so "034" for "no" and "0" proves that the environment
    // goes first. Each value needs a new filter, because setenv() notifies nobody.
    for (auto& [value, levels] : std::map<std::string, std::string>{
             {"yes", "0234"}, {"True", "0234"}, {"1", "0234"}, {" t ", "0234"}, {"no", "034"}, {"0", "034"}, {"", "034"}}) {
        setenv("BVKVerboseLogging", value.c_str(), 1);
        EXPECT_EQ(allowed(*make<BVKLogLevelFilter>()), levels) << value;
    }
    // The environment belongs to the whole test program, so the variable would otherwise reach
    // later tests.
    unsetenv("BVKVerboseLogging");
}

TEST(LogFilter, AllowsASetOfLevels) {
    EXPECT_EQ(allowed(*BVKLogAllowedLevelFilter::filterWithMinimumLevel(3)), "34");
    EXPECT_EQ(allowed(*BVKLogAllowedLevelFilter::filterWithMaximumLevel(2)), "012");
    EXPECT_EQ(allowed(*make<BVKLogAllowedLevelFilter>()), "01234");
    EXPECT_EQ(BVKLogAllowedLevelFilter::filterWithAllowedLevels({}), nullptr);
    EXPECT_EQ(BVKLogAllowedLevelFilter::filterWithAllowedLevels({3, 5}), nullptr);
    // 5 lies above the highest level: as a minimum it leaves an empty set, as a maximum it puts a
    // sixth level in. Both end in null.
    EXPECT_EQ(BVKLogAllowedLevelFilter::filterWithMinimumLevel(5), nullptr);
    EXPECT_EQ(BVKLogAllowedLevelFilter::filterWithMaximumLevel(5), nullptr);
}

TEST(Logger, PutsADefaultInPlaceOfAMissingPart) {
    SimulatedWorld world;
    auto log = make<RecordedLog>();
    auto logger = make<BVKLogger>(log, make<BVKLogStandardFormatter>(), BVKLogAllowedLevelFilter::filterWithMinimumLevel(4));
    // The old filter began at 4 and would have dropped the Unknown line (0) below.
    logger->setFilter(nullptr);
    logger->setFormatter(nullptr);
    say(logger, LogLevel::Unknown, "plain");
    EXPECT_THAT(log->lines(), ElementsAre("plain"));

    testing::internal::CaptureStdout();
    logger->setWriter(nullptr);
    say(logger, LogLevel::Debug, "out");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "out\n");
}

// Unknown stops at the range check in logMessage(), Debug (1) at the inner filter's minimum of 2.
// The outer logger turns "100%%" into "100%", and the inner one must leave that sign alone.
TEST(Logger, MayBeTheWriterOfAnother) {
    SimulatedWorld world;
    auto log = make<RecordedLog>();
    auto inner = make<BVKLogger>(log, nullptr, BVKLogAllowedLevelFilter::filterWithMinimumLevel(2));
    auto outer = make<BVKLogger>(inner);
    say(outer, LogLevel::Unknown, "dropped by the inner one's rule");
    say(outer, LogLevel::Debug, "dropped by its filter");
    say(outer, LogLevel::Error, "100%%");
    EXPECT_THAT(log->lines(), ElementsAre("100%"));
}

TEST(Logger, SendsErrorsToStandardErrorAndTheRestToStandardOutput) {
    SimulatedWorld world;
    // Without this the outer logger's filter would drop the Info line. Debug is dropped either
    // way, so "three" shows up in neither stream.
    NSUserDefaults::standardUserDefaults().setObject(true, "BVKVerboseLogging");
    auto logger = BVKLogger::standardLoggerWithStdoutAndStderr();
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    say(logger, LogLevel::Info, "one");
    say(logger, LogLevel::Error, "two");
    say(logger, LogLevel::Debug, "three");
    // The pattern allows a single line break, at the end, so a second line in the stream would
    // fail.
    EXPECT_THAT(testing::internal::GetCapturedStdout(), MatchesRegex("[^\n]*\\[lvl=2\\] \\(unknown\\) one\n"));
    EXPECT_THAT(testing::internal::GetCapturedStderr(), MatchesRegex("[^\n]*\\[lvl=3\\] \\(unknown\\) two\n"));
}

TEST(Logger, EightThreadsLoseAndMixNoLine) {
    RealWorld world;
    const std::string path = pathAppending(NSFileManager::defaultManager().documentsFolder(), "a.log");
    BVKLogger::setSharedLogger(BVKLogger::standardLoggerWithPath(path));
    EXPECT_EQ(BVKLogger::standardLoggerWithPath("/nowhere/a.log"), nullptr);
    constexpr int threads = 8, each = 500;
    auto group = make<Group>();
    for (int thread = 0; thread < threads; ++thread)
        group->async(world.phone.global, [=] {
            // Thread and counter identify the line, and the run of x, 0 to 99 long, makes lengths
            // differ so that torn or mixed lines stand out.
            for (int i = 0; i < each; ++i) logError("<%d %d %@>", thread, i, std::string(size_t(i % 100), 'x'));
        });
    group->wait();
    std::map<int, int> next;
    int lines = 0;
    for (auto& line : split(NSFileManager::defaultManager().read(path)->string(), "\n")) {
        if (line.empty()) continue;
        int thread = -1, i = -1;
        // Starts at "<" to skip the prefix of the standard formatter.
        ASSERT_EQ(std::sscanf(line.c_str() + line.find('<'), "<%d %d ", &thread, &i), 2) << line;
        // A new key in the map starts at 0, so each thread's counters must arrive as 0, 1, 2 and
        // so on: a gap, a repeat or a swap fails.
        ASSERT_EQ(i, next[thread]++) << line;
        ASSERT_TRUE(line.ends_with(" " + std::string(size_t(i % 100), 'x') + ">")) << line;
        ++lines;
    }
    // 8 times 500 makes 4000; this also catches lines missing at a thread's end, which the
    // counters can't show.
    EXPECT_EQ(lines, threads * each);
}

}  // namespace
}  // namespace dulm
