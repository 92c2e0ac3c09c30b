/*
 * Checks what the formatters make of a line, which lines the console writer holds back, and how
 * the log file is opened, cut and read back. Each test sets up a SimulatedWorld before it makes
 * formatters, writers or loggers. The console tests put recorders in place of standard error and
 * the system's log, while the file writer does its real work; the last test goes through the
 * shared logger as a whole.
 */
#include "foundation/logging/log_output.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/config/file_paths.h"
#include "foundation/logging/testing/recorded_log.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/limits.h"
#include "platform/storage/user_defaults.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::MatchesRegex;

// The text serves as the format and there are no arguments, so it must not contain placeholders.
std::string line(LogLevel level, std::string_view function, std::string_view text) {
    return *make<BXRLogFormatter>()->stringForFunc(function, text, {}, level);
}

TEST(LogFormatter, WritesTheApplicationsLine) {
    SimulatedWorld world;
    const std::string start = "[0-9]+-[0-9]+-[0-9]+ [0-9:]+\\.[0-9]+ dulm\\[[0-9]+ *\\] ";
    EXPECT_THAT(line(LogLevel::Error, "-[A b]", "hi"), MatchesRegex(start + "E hi"));
    EXPECT_THAT(line(LogLevel::Info, "-[A b]", "hi"), MatchesRegex(start + "I -\\[A b\\] hi"));
    EXPECT_THAT(line(LogLevel::Assert, "b", "hi"), MatchesRegex(start + "A b\\(\\) hi"));
    EXPECT_THAT(line(LogLevel::Unknown, "", "hi"), MatchesRegex(start + "\\? \\(unknown\\) hi"));
    // The sample before the bracket has 34 characters. A shorter process id is padded up to that,
    // and a longer one moves the bracket further right.
    EXPECT_GE(line(LogLevel::Error, "", "").find(']'), std::string("2015-01-01 00:00:00.000 dulm[12345").size()) << "at least five places";
}

TEST(LogFormatter, ShortensTheNamesOfBlocks) {
    SimulatedWorld world;
    struct Case {
        const char *name, *shown;
    };
    // Uses the information level because error lines leave the name out. In the third case an
    // underscore precedes the number, so the pattern doesn't fit and the name gets "()" like a
    // plain function's.
    for (auto& [name, shown] : {Case{"__23-[A b]_block_invoke", "-[A b]^"},
                                {"__23-[A b]_block_invoke3", "-[A b]^3"},
                                {"__23-[A b]_block_invoke_3", "__23-[A b]_block_invoke_3()"}})
        EXPECT_EQ(BXRLogFormatter::undecoratedMessage(line(LogLevel::Info, name, "hi")), std::string(shown) + " hi");
}

TEST(LogFormatter, TakesTheDecorationOffAgain) {
    SimulatedWorld world;
    EXPECT_EQ(BXRLogFormatter::undecoratedMessage(line(LogLevel::Error, "f", "hi")), "hi");
    EXPECT_EQ(BXRLogFormatter::logLevelIndicatorForMessage(line(LogLevel::Error, "f", "hi")), "E");
    // Seven digits fill more than the five places, so no blank comes before the bracket. The
    // function stays, being part of what follows the decoration.
    EXPECT_EQ(BXRLogFormatter::undecoratedMessage("2015-06-03 12:00:00.000 dulm[4194303] D f() hi"), "f() hi") << "a long process id";
    // Each of the three misses the pattern for a reason of its own: the letter A, the line break,
    // and the lack of a date.
    for (auto& whole : {line(LogLevel::Assert, "f", "hi"), line(LogLevel::Error, "f", "one\ntwo"), std::string("hi")})
        EXPECT_EQ(BXRLogFormatter::undecoratedMessage(whole), whole);
}

TEST(LogFormatter, ConciseLinesNameTheThread) {
    SimulatedWorld world;
    auto say = [](std::string_view function) { return *make<BXRConciseLogFormatter>()->stringForFunc(function, "hi", {}, LogLevel::Info); };
    EXPECT_THAT(say("f"), MatchesRegex("[0-9]+-[^ ]+ [^ ]+ f hi"));
    EXPECT_THAT(say(""), MatchesRegex("[0-9]+-[^ ]+ [^ ]+ \\(no func\\) hi"));
    std::string elsewhere, named;
    auto group = make<Group>();
    group->async(world.phone.global, [&] { elsewhere = say("f"); });
    // The result is written on another thread into a local variable, so it may be read only after
    // this.
    group->wait();
    EXPECT_THAT(elsewhere, MatchesRegex("\\[[0-9]+\\] [0-9]+-[^ ]+ [^ ]+ f hi"));
}

// The file writer stands beside the console writer, not behind it, so silencing a tag doesn't
// touch the file. The logger comes last because members are initialized in order and it uses those
// above.
struct Logs {  // the application's logger, with recorders where the console would be
    std::shared_ptr<RecordedLog> stderrLog = make<RecordedLog>(), aslLog = make<RecordedLog>();
    std::shared_ptr<BXRLogFileWriter> file = make<BXRLogFileWriter>(LogLevel::Error, "dulm.log");
    std::shared_ptr<BVKLogger> logger = make<BVKLogger>(
        make<BVKArrayCompositeLogWriter>(std::vector<std::shared_ptr<BVKLogWriter>>{make<BXRConsoleWriter>(stderrLog, aslLog), file}),
        make<BXRLogFormatter>());
    void say(LogLevel level, std::string_view text) { logger->logInternalFunc("f", text, {}, level); }
};

TEST(ConsoleWriter, SilencesTheComponentsThatTheUserDefaultsName) {
    SimulatedWorld world;
    auto& defaults = NSUserDefaults::standardUserDefaults();
    // The second tag belongs to no component and must be passed over.
    defaults.setObject(Array{"#ble", "#nobody"}, "kBXEConsoleLoggingChangedSettings");
    Logs logs;
    logs.say(LogLevel::Error, "before #ble");
    // The writer exists already, so this also shows that it follows a switch flipped later.
    BXRLogComponent::loadLogToConsoleChangesFromUserDefaults();
    EXPECT_EQ(BXRLogComponent::components().front()->description(), "<BXRLogComponent: BLE Connectivity \"#ble\" 0>");
    logs.say(LogLevel::Error, "silent #ble");
    logs.say(LogLevel::Info, "heard #fit");
    EXPECT_THAT(logs.aslLog->lines(), ElementsAre("before #ble", "f() heard #fit"));
    EXPECT_THAT(logs.stderrLog->lines(), ElementsAre(MatchesRegex(".* E before #ble"), MatchesRegex(".* I f\\(\\) heard #fit")));
    // The file keeps the silenced line but not the one of information level, which is below its
    // minimum.
    EXPECT_THAT(*logs.file->logContentsWithMaxSize(0), MatchesRegex("[^\n]*before #ble\n[^\n]*silent #ble\n"));

    BXRLogComponent::saveLogToConsoleChangesToUserDefaults();
    // Saving starts from the components, so the unknown tag is gone.
    EXPECT_EQ(defaults.arrayForKey("kBXEConsoleLoggingChangedSettings"), Array{"#ble"});
    // Back at its default, the component needs no entry, and its lines are heard again: the
    // recorder then has "before", "heard" and "again".
    BXRLogComponent::components().front()->logToConsole = true;
    BXRLogComponent::saveLogToConsoleChangesToUserDefaults();
    EXPECT_EQ(defaults.arrayForKey("kBXEConsoleLoggingChangedSettings"), Array());
    logs.say(LogLevel::Error, "again #ble");
    EXPECT_EQ(logs.stderrLog->lines().size(), 3u);
}

TEST(SystemLogWriter, MapsLevelsToPriorities) {
    SimulatedWorld world;
    auto writer = make<BVKLogASLWriter>("link");
    // The numbers 0 to 4 are the levels from Unknown to Assert.
    for (int level = 0; level < 5; ++level) writer->logMessage("hi", LogLevel(level));
    std::vector<int> priorities;
    for (auto& one : SystemLog::system().lines()) {
        priorities.push_back(one.priority);
        EXPECT_EQ(one.facility, "link");
        EXPECT_EQ(one.readableBy, getuid());
    }
    // These are the usual syslog numbers: 5 is notice, 3 is error and 1 is alert.
    EXPECT_THAT(priorities, ElementsAre(5, 5, 5, 3, 1));
}

TEST(LogFile, GrowsAcrossLaunchesAndIsCutToItsEnd) {
    SimulatedWorld world;
    // This writer is gone at the end of the statement; the next one finds the file as a new launch
    // would.
    make<BXRLogFileWriter>(LogLevel::Error, "a.log")->logMessage("0123456789", LogLevel::Assert);
    auto file = make<BXRLogFileWriter>(LogLevel::Error, "a.log");
    file->logMessage("dropped", LogLevel::Info);
    // The accented letter takes two bytes, so this line has 2 + 8 + 1 = 11 bytes, as many as the
    // first, and the file 22.
    file->logMessage("é23456789", LogLevel::Error);
    EXPECT_EQ(file->logContentsWithMaxSize(0), "0123456789\né23456789\n");
    EXPECT_EQ(file->logContentsWithMaxSize(4), "789\n");
    // The last 10 of 22 bytes begin at offset 12, the second byte of the accented letter. It is
    // dropped, which leaves 9.
    EXPECT_EQ(file->logContentsWithMaxSize(10), "23456789\n") << "the cut falls inside a character";

    // A size equal to the length changes nothing.
    file->truncateLogToSize(22);
    EXPECT_EQ(file->tailData(0)->size(), 22u);
    file->truncateLogToSize(10);
    // The file itself keeps the stray byte; only reading it as text leaves it out.
    EXPECT_EQ(file->tailData(0)->size(), 10u);
    file->logMessage("next", LogLevel::Error);
    EXPECT_EQ(file->logContentsWithMaxSize(0), "23456789\nnext\n") << "also after the cut was made for good";
    // For cutting, 0 means to keep nothing, whereas in the next line it asks for the whole log.
    file->truncateLogToSize(0);
    EXPECT_EQ(file->logContentsWithMaxSize(0), "");
}

TEST(LogFile, CanBeReadThoughAFullDiskHasCutACharacter) {
    SimulatedWorld world;
    auto file = make<BXRLogFileWriter>(LogLevel::Error, "a.log");
    {
        // Of the 9 bytes only 5 fit: two whole letters and the first byte of a third. The next
        // line follows directly on that byte, which reads as one replacement character.
        const LimitedFileSize full(5);
        file->logMessage("éééé", LogLevel::Error);
    }
    file->logMessage("next", LogLevel::Error);
    EXPECT_EQ(file->logContentsWithMaxSize(0), "éé\uFFFDnext\n");
}

TEST(LogFile, StaysShortHoweverLongTheProgramRuns) {
    SimulatedWorld world;
    auto file = make<BXRLogFileWriter>(LogLevel::Error, "a.log");
    // With its line break each line has 1,000 bytes, so the loop writes 5,000,000 and forces
    // several cuts.
    const std::string line(999, 'x');
    for (int i = 0; i < 5'000; ++i) file->logMessage(line, LogLevel::Error);
    file->logMessage("the last", LogLevel::Error);
    // A cut follows as soon as the length exceeds 1,024,000, so one line more than that is the
    // longest to expect, well below this bound.
    EXPECT_LT(file->tailData(0)->size(), 1'100'000u);
    // 1,000 bytes for the long line and 9 for the last one.
    EXPECT_EQ(file->logContentsWithMaxSize(1009), line + "\nthe last\n");
}

TEST(LogFile, TakesThePlaceOfWhateverCannotBeUsed) {
    SimulatedWorld world;
    auto& files = NSFileManager::defaultManager();
    const std::string path = BXRLogFileWriter::absolutePathForLogBasename("a.log");
    // Puts a folder that isn't empty where the file belongs, so opening fails and the writer has
    // to remove it with its contents.
    ASSERT_TRUE(files.makeFolder(path + "/inside"));
    auto file = make<BXRLogFileWriter>(LogLevel::Error, "a.log");
    file->logMessage("hi", LogLevel::Error);
    EXPECT_EQ(files.read(path)->string(), "hi\n");
}

TEST(LogPersistence, KeepsErrorsOnly) {
    SimulatedWorld world;
    testing::internal::CaptureStderr();
    BVKLogger::setSharedLogger(BVKLogger::BXRLogger());
    logInfo("informational");
    logError("an error");
    logAssert("worse");
    EXPECT_THAT(testing::internal::GetCapturedStderr(), MatchesRegex("[^\n]*informational\n[^\n]*an error\n[^\n]*worse\n"));

    auto logger = BVKLogger::sharedBXELogger();
    // No file is kept for this level, which gives none rather than an empty text.
    EXPECT_EQ(logger->logContentsForMinimumLevel(LogLevel::Debug, 1024000), std::nullopt);
    EXPECT_EQ(logger->logContentsForMinimumLevel(LogLevel::Error, 6), "worse\n");
    // Naming another level must leave the error log alone.
    logger->truncateLogForMinimumLevel(LogLevel::Info, 0);
    EXPECT_NE(logger->logContentsForMinimumLevel(LogLevel::Error, 0), "");

    auto& files = NSFileManager::defaultManager();
    const std::string old = BXRFilePaths::filePaths().libraryPathWithName("dulm_event.log");
    // A file that this test writes by itself, to show that clearing removes it as well.
    ASSERT_TRUE(files.write(Data(std::string("x")), old));
    logger->clearAllLogs();
    EXPECT_FALSE(files.exists(old));
    // The error log is emptied but still there, hence an empty text and not none.
    EXPECT_EQ(logger->logContentsForMinimumLevel(LogLevel::Error, 0), "");

    EXPECT_TRUE(BVKLogger::standardLogger()->bxe_logFileWriters().empty());
    EXPECT_EQ(LogLevelName(LogLevel::Error), "Error");
    // The levels end at 4, so 5 is the first number without a name.
    EXPECT_EQ(LogLevelName(LogLevel(5)), std::nullopt);
}

}  // namespace
}  // namespace dulm
