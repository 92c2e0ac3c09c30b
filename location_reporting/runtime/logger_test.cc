/*
 * Tests the log, the errors and the descriptions together. Each test first sets up a
 * ReportingWorld, which collects the logged lines for counting and lets days pass without waiting.
 * What the logger leaves on disk is checked by listing the temporary folder and reading the files
 * back.
 */
#include "location_reporting/runtime/logger.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "location_reporting/testing/reporting_world.h"
#include "platform/system/notification_center.h"

namespace dulm {
using namespace testing;

namespace {

std::vector<std::string> temporaryFiles() {
    return *NSFileManager::defaultManager().list(NSFileManager::defaultManager().temporaryFolder());
}

}  // namespace

TEST(Logger, ByDefaultWritesNoFileAndNoTrace) {
    ReportingWorld world;
    int posted = 0;
    NSNotificationCenter::defaultCenter().addObserver(ULRLoggerLogEntryWrittenToFileNotification, nullptr, nullptr,
                                                      [&](auto&) { ++posted; });
    // Level 3 reaches the console, 4 is posted though no sink takes it, and 5 is dropped before
    // the notification. That makes one line and two posts.
    for (const int level : {3, 4, 5}) ULRLogger::sharedLogger().logAtLevel(ULRLogLevel(level), format("level %d", level));
    // An empty message is dropped too, and must not raise the count.
    ULRLogger::sharedLogger().logAtLevel(ULRLogLevel::Misuse, "");
    EXPECT_EQ(world.logged("level"), 1u);
    EXPECT_EQ(posted, 2);
    EXPECT_THAT(temporaryFiles(), IsEmpty());
}

TEST(Logger, KeepsAPrivateFileForEachOfTheLastSevenDays) {
    ReportingWorld world;
    auto& logger = ULRLogger::sharedLogger();
    auto& files = NSFileManager::defaultManager();
    logger.fileLogLevel = ULRLogLevel::Trace;
    // A file of somebody else's, which has to survive both the daily deletion and `clear`.
    ASSERT_TRUE(files.write(Data("x"), files.temporaryFolder() + "/Another.log"));
    std::vector<std::string> expected{"Another.log"};
    for (int day = 0; day < 9; ++day) {
        world.run(24h);
        ULRLog(ULRLogLevel::Trace, "day %d", day);
        // Nine days give nine files and seven are kept, so those of days 0 and 1 must be gone.
        if (day >= 2) expected.push_back(lastPathComponent(logger.filePath()));
    }
    EXPECT_EQ(temporaryFiles(), expected);
    EXPECT_THAT(expected.back(), MatchesRegex("ULR_201506[0-9]{2}\\.log"));
    EXPECT_THAT(files.read(logger.filePath())->string(), MatchesRegex("2015-06-.. ..:..:..\\.000\\[[0-9a-f]+\\]: day 8\n"));
    struct stat status;
    ASSERT_EQ(::stat(logger.filePath().c_str(), &status), 0);
    // The mask leaves the permission bits and drops the file type.
    EXPECT_EQ(status.st_mode & 0777, 0600u);

    logger.clear();
    EXPECT_THAT(temporaryFiles(), ElementsAre("Another.log"));
    // `clear` let go of the open file, so this line has to open one afresh.
    ULRLog(ULRLogLevel::Trace, "again");
    EXPECT_THAT(files.read(logger.filePath())->string(), EndsWith("]: again\n"));
}

TEST(Errors, KnowWhereTheyWereMadeAndAreLoggedWithTheirCauses) {
    ReportingWorld world;
    // The empty description makes the log say "Error" for this cause.
    const NSError cause = ULRErrorCreate("D", 3, "", NSError("E", 7));
    const NSError error = ULRError(2500, "U", cause);
    // Refers to the line directly above, so nothing may be put between the two.
    EXPECT_EQ(error.userInfo().at("line"), Value(__LINE__ - 1));
    EXPECT_EQ(error.userInfo().at("func"), Value("TestBody"));
    ULRLogError(error);
    EXPECT_EQ(world.logged("U (com.quemba.UserLocation:2500) [Error (D:3, E:7)]"), 1u);
    // With no description, no cause and no function, no key is left to store.
    EXPECT_THAT(ULRErrorCreate("D", 1, std::nullopt, {}, "").userInfo(), IsEmpty());
    EXPECT_FALSE(ULRErrorCreate("", 1, "no domain"));
}

TEST(Descriptions, NestByTabs) {
    ReportingWorld world;
    // "two" ends up three tabs deep: two from its dictionary entry and one from the array around
    // it.
    EXPECT_EQ(ulrDescription(Array{Dictionary{{"a", "one\ntwo"}}, Dictionary{}, Array{}, Value()}),
              "(\n\t{\n\t\ta = one\n\t\t\ttwo;\n\t},\n\t{ },\n\t( ),\n\t(null)\n)");
    EXPECT_EQ(ulrDescription(Date(1e300)), "(no date)");  // a damaged file can bring a fix of any time
    EXPECT_EQ(ulrSetDescription({}), "{( )}");
    // The first value is an archive and appears as its content, the second isn't one and stays as
    // bytes.
    EXPECT_EQ(ulrKeychainMetadataDescription({{"a", *NSKeyedArchiver::archivedData("text")}, {"b", Data("\x01")}}),
              "{\n\ta = text;\n\tb = <01>;\n}");
    EXPECT_THAT(ulrDescription(richLocation()),
                AllOf(HasSubstr("\n\t\tcoordinate=<47.370000, 8.540000>\n"), HasSubstr("\n\t\t\t\tradius=50.00m\n"),
                      HasSubstr("transmissionPower=unknown"), HasSubstr("\n\tsource=CLVisit Arrival\n")));
}

}  // namespace dulm
