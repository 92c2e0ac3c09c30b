/*
 * Runs uploaders in a simulated world with a scripted network, disk and clock, against a simulated
 * feedback service. A test hands reports to an uploader or puts files into the archive folder
 * itself, lets simulated time pass, and compares what the service heard with the files that are
 * left. Failures are switched on and off between two stretches of time, so a test can tell
 * waiting, retrying and giving up apart.
 */
#include "feedback/uploader.h"

#include <gmock/gmock.h>

#include "messages/feedback/common.proto.h"
#include "platform/base/encoding.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/folder.h"
#include "platform/storage/testing/limits.h"
#include "platform/system/application.h"
#include "platform/system/phone_user.h"
#include "simulator/services/feedback_service.h"
#include "simulator/services/testing/reach.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

// Keeps what the delegate hears in order; a refusal comes with its HTTP status, so a refusal and
// then a success give 503, 0.
struct Outcomes : NSObject, FKFeedbackReportUploaderDelegate {
    std::vector<int64_t> codes;  // 0: uploaded
    void didUploadFeedbackReport(FKFeedbackReportUploader&, const FKArchivedFeedbackReport&) override { codes.push_back(0); }
    void didFailToUploadWithError(FKFeedbackReportUploader&, const FKArchivedFeedbackReport&, const NSError& error) override {
        codes.push_back(error.code());
    }
};

std::shared_ptr<FKFeedbackReport> reportSaying(const std::string& text) {
    auto report = make<FKFeedbackReport>();
    report->userDescription = text;
    return report;
}

std::vector<std::string> heardBy(services::Services& services) {
    std::vector<std::string> texts;
    const auto service = services.get<services::FeedbackService>();
    for (const auto& report : service->reports) texts.push_back(report->commonData()->description_p());
    return texts;
}

std::string archiveFolder() { return NSFileManager::defaultManager().cachesFolder() + "/UserFeedback"; }
std::vector<std::string> archiveFiles() { return NSFileManager::defaultManager().list(archiveFolder()).valueOr({}); }

void putFile(const std::string& name, const Data& bytes) {
    ASSERT_TRUE(NSFileManager::defaultManager().makeFolder(archiveFolder()));
    ASSERT_TRUE(NSFileManager::defaultManager().write(bytes, archiveFolder() + "/" + name));
}

struct FeedbackUploader : testing::Test {
    services::Services services;
    SimulatedWorld world;
    ScriptedServer& network = reach(services);
    // The uploader holds its delegate weakly, so the fixture has to own it while reports are under
    // way.
    const std::shared_ptr<Outcomes> outcomes = make<Outcomes>();

    // Makes a new uploader at each call. Callers may drop it at once, as it keeps itself alive
    // while it works.
    std::shared_ptr<FKFeedbackReportUploader> uploader() {
        auto made = make<FKFeedbackReportUploader>();
        made->delegate = outcomes;
        return made;
    }
    void refuseOnce() { services.get<services::FeedbackService>()->misbehave({.status = 503}); }
};

TEST(FeedbackArchive, AReportWrittenOfflineArrivesOnceAfterARestart) {
    for (int seed = 0; seed < seeds(30); ++seed) {
        // Service and home folder outlive both worlds, as a server and a disk outlast a restart.
        services::Services services;
        const TemporaryFolder home;
        {
            SimulatedWorld world(seed);
            NSFileManager::defaultManager().setHomeFolder(home.path);
            reach(services).failOn("https://www.", NSURLErrorNotConnectedToInternet);
            make<FKFeedbackReportUploader>()->uploadFeedbackReport(*reportSaying("first"));
            // Files are named by the second of their report, so these two want the same path, and
            // both have to be kept.
            make<FKFeedbackReportUploader>()->uploadFeedbackReport(*reportSaying("in the same second"));
            world.run(1min);
            EXPECT_THAT(heardBy(services), IsEmpty());
            world.phone.kill();
        }
        SimulatedWorld world(seed);
        NSFileManager::defaultManager().setHomeFolder(home.path);
        reach(services);
        // All three uploaders find the same two files, yet each report may arrive only once.
        for (int change = 0; change < 3; ++change) make<FKFeedbackReportUploader>()->uploadAllArchivedFeedbackReports();
        world.run(1min);
        EXPECT_THAT(heardBy(services), UnorderedElementsAre("first", "in the same second"));
        EXPECT_THAT(archiveFiles(), IsEmpty());
        EXPECT_EQ(UIApplication::sharedApplication().backgroundTasks(), 0U);
    }
}

TEST_F(FeedbackUploader, ARefusedReportStaysAsAFileAndIsSentLater) {
    refuseOnce();
    const auto report = reportSaying("later");
    const auto now = int64_t(Date::now().since1970());
    uploader()->uploadFeedbackReport(*report);
    // The retry comes between 50 and 70 seconds after the start: the file is still there now and
    // gone 20 seconds later.
    world.run(50s);
    ASSERT_THAT(archiveFiles(), ElementsAre(std::to_string(now) + ".fbr"));
    const Data file = *NSFileManager::defaultManager().read(archiveFolder() + "/" + archiveFiles()[0]);
    // The first four bytes are the header's length, 16, lowest byte first. The time follows at
    // byte 8 as a 64-bit number, and the report at byte 16.
    EXPECT_EQ(lowercaseHex(file.view().substr(0, 8)), "1000000001000000");
    EXPECT_EQ(file.subdata(8, 8), Data(&now, 8));
    EXPECT_EQ(file.subdata(16), report->exportProto()->data());

    world.run(20s);
    EXPECT_THAT(outcomes->codes, ElementsAre(503, 0));
    EXPECT_THAT(archiveFiles(), IsEmpty());
}

TEST_F(FeedbackUploader, AReportOfAPhoneWithAWrongClockIsSent) {
    const Date rightTime = Date::now();
    // The first clock stands one minute after the start of 1970, the second almost 32 years ahead.
    // Kept as it is, the first date would make the report too old once the clock is right.
    for (const Date wrongTime : {Date::since1970(60), rightTime + 1e9}) {
        world.engine.setWallClock(wrongTime);
        refuseOnce();
        uploader()->uploadFeedbackReport(*reportSaying("dated wrongly"));
        world.run(10s);
        world.engine.setWallClock(rightTime);
        ASSERT_THAT(archiveFiles(), SizeIs(1));
        refuseOnce();
        world.run(1min);
        // 5,000,000 seconds are almost 58 days, under the limit of 60, so a report with a
        // corrected date is still young enough to be sent.
        world.engine.setWallClock(rightTime + 5'000'000);
        world.run(1h);
        EXPECT_THAT(archiveFiles(), IsEmpty());
    }
    EXPECT_THAT(heardBy(services), ElementsAre("dated wrongly", "dated wrongly"));
}

TEST_F(FeedbackUploader, AReportThatCannotBeArchivedIsSentFromMemoryWithRetries) {
    // No file can be written, so the retry after the refusal has to come from the copy in memory.
    NSFileManager::defaultManager().setWriteFault([](auto&) { return ENOSPC; });
    refuseOnce();
    uploader()->uploadFeedbackReport(*reportSaying("no room"));
    world.run(1min);
    EXPECT_THAT(heardBy(services), ElementsAre("no room"));

    world.expectComplaint("torn");
    NSFileManager::defaultManager().setWriteFault(
        [](const std::string& path) -> int { return path.ends_with(".fbr") ? throw std::runtime_error("torn") : 0; });
    uploader()->uploadFeedbackReport(*reportSaying("torn"));
    world.run(1min);
    EXPECT_THAT(heardBy(services), ElementsAre("no room", "torn"));
}

TEST_F(FeedbackUploader, AReportWithNeitherRoomNorNetworkWaitsForTheFirstOfThem) {
    const auto setDiskIsFull = [](bool full) {
        NSFileManager::defaultManager().setWriteFault([full](auto&) { return full ? ENOSPC : 0; });
    };
    setDiskIsFull(true);
    network.failOn("https://www.", NSURLErrorNotConnectedToInternet);
    uploader()->uploadFeedbackReport(*reportSaying("patient"));
    // Ten minutes without either: the report stays in memory, and disk and network are both tried
    // again until one of them works.
    world.run(10min);
    EXPECT_THAT(archiveFiles(), IsEmpty());
    setDiskIsFull(false);
    world.run(1min);
    EXPECT_THAT(archiveFiles(), SizeIs(1));

    setDiskIsFull(true);
    uploader()->uploadFeedbackReport(*reportSaying("more patient"));
    world.run(10min);
    reach(services);
    world.run(1min);
    EXPECT_THAT(heardBy(services), UnorderedElementsAre("patient", "more patient"));
}

TEST_F(FeedbackUploader, AReportThatFindsNoRoomIsNotSentOnceItsUserHasLeft) {
    PhoneUser::current().becomes("104");
    NSFileManager::defaultManager().setWriteFault([](auto&) { return ENOSPC; });
    const auto own = uploader();
    own->uploadFeedbackReport(*reportSaying("private"));
    // The report is neither a file nor waiting for a retry yet, so whether its user is still there
    // has to be checked again after the write has failed.
    FKFeedbackReportUploader::setIsUserOnPhone([](auto&) { return false; });  // while it is written
    own->forgetReportsOfUser("104");
    world.run(10min);
    EXPECT_THAT(heardBy(services), IsEmpty());
    EXPECT_FALSE(FKFeedbackReportUploader::hasUnsavedReports());
}

/// Whoever leaves while the program runs, or just before it ended.
TEST_F(FeedbackUploader, OnlyWhoHasLeftTakesTheirWaitingReportsAlong) {
    for (const bool whileItRuns : {true, false}) {
        reach(services).failOn("https://www.", NSURLErrorNotConnectedToInternet);
        // 1040 begins with 104, so a comparison by prefix would delete too much. The empty name
        // leaves the user unchanged: in the second round that report belongs to 1040.
        for (auto* user : {"", "104", "1040"}) {
            if (*user) PhoneUser::current().becomes(user);
            uploader()->uploadFeedbackReport(*reportSaying(format("of %@", user)));
        }
        world.run(1min);
        ASSERT_THAT(archiveFiles(), SizeIs(3));
        if (whileItRuns)
            uploader()->forgetReportsOfUser("104");
        else
            FKFeedbackReportUploader::setIsUserOnPhone([](const std::string& user) { return user != "104"; });
        reach(services);
        world.run(10min);
        EXPECT_THAT(archiveFiles(), IsEmpty());
    }
    EXPECT_THAT(heardBy(services), UnorderedElementsAre("of 1040", "of ", "of 1040", "of "));
}

/// Whether the report has become a file or not.
TEST_F(FeedbackUploader, AReportThatTheServiceNeverWantsIsSentMoreAndMoreSeldom) {
    network.on("https://www.", [](auto&) { return ServerAnswer{.status = 413}; });
    for (const int fault : {0, ENOSPC}) {
        NSFileManager::defaultManager().setWriteFault([fault](auto&) { return fault; });
        const size_t before = network.heard().size();
        uploader()->uploadFeedbackReport(*reportSaying("too long"));
        // A new uploader asks each hour, 48 times in a round. Fewer than 35 requests show that the
        // growing wait holds across uploaders and isn't cut short by such a call.
        for (int hour = 0; hour < 48; ++hour) {
            uploader()->uploadAllArchivedFeedbackReports();  // the network has returned
            world.run(1h);
        }
        EXPECT_GT(network.heard().size() - before, 10U);
        EXPECT_LT(network.heard().size() - before, 35U);
    }
}

TEST_F(FeedbackUploader, GoesOnPastOldDamagedAndRefusedFiles) {
    const auto aged = [](const std::string& text, int64_t seconds) {
        const auto archived = FKFeedbackReportUploader::createArchivedReport(*reportSaying(text));
        archived->metadata.timestamp -= seconds;
        return archived->fileContents().string();
    };
    putFile("0.fbr", Data(aged("refused", 0)));
    putFile("1.fbr", Data());
    putFile("2.fbr", Data("\x10\0"));
    putFile("3.fbr", Data(aged("header too short", 0).replace(0, 1, "\3")));
    // Byte 3 is the highest of the length, so the header claims 0xff000010 bytes, over four
    // billion.
    putFile("4.fbr", Data(aged("header beyond the end", 0).replace(3, 1, "\xff")));
    // 60 days are 5,184,000 seconds: this file is one second over, the next one second under. The
    // old one outlasts the first 10 seconds and goes within the 48 hours, unsent.
    putFile("5.fbr", Data(aged("too old", 5'184'001)));
    putFile("6.fbr", Data(aged("just young enough", 5'183'999)));
    // 0x14 is 20: four more bytes stand before the report, which has to be read from byte 20.
    putFile("7.fbr", Data(aged("longer header", 0).replace(0, 1, "\x14").insert(16, "more")));
    putFile("8.txt", Data());
    // Hits 0.fbr, which comes first and must not hold up the others. With 6.fbr and 7.fbr that
    // makes three requests.
    refuseOnce();
    uploader()->uploadAllArchivedFeedbackReports();
    world.run(10s);
    EXPECT_THAT(heardBy(services), ElementsAre("just young enough", "longer header"));
    EXPECT_EQ(network.heard().size(), 3U);
    EXPECT_THAT(archiveFiles(), ElementsAre("0.fbr", "5.fbr", "8.txt"));
    world.run(48h);
    EXPECT_THAT(heardBy(services), ElementsAre("just young enough", "longer header", "refused"));
    EXPECT_THAT(archiveFiles(), ElementsAre("8.txt"));
}

TEST_F(FeedbackUploader, AReportOutlastsAClockThatRunsMonthsAheadForAMoment) {
    const Date rightTime = Date::now();
    refuseOnce();
    uploader()->uploadFeedbackReport(*reportSaying("patient"));
    world.run(10s);
    // 6,000,000 seconds are over 69 days, so the report looks too old. After 10 hours it is
    // neither sent nor deleted, as a whole day has not passed.
    world.engine.setWallClock(rightTime + 6'000'000);
    uploader()->uploadAllArchivedFeedbackReports();
    world.run(10h);
    EXPECT_THAT(heardBy(services), IsEmpty());
    world.engine.setWallClock(rightTime + 36'000);
    world.run(7h);
    EXPECT_THAT(heardBy(services), ElementsAre("patient"));
}

TEST_F(FeedbackUploader, AReportWhoseFileCannotBeRemovedIsSentOnce) {
    putFile("1.fbr", FKFeedbackReportUploader::createArchivedReport(*reportSaying("once"))->fileContents());
    const auto own = uploader();
    own->fileIOSchedulingFunction = [](Job work) { work(); };  // on this thread, which can't write there
    {
        // Holds until the end of this block; afterwards the file can go, and has to go without a
        // second sending.
        const ReadOnlyFolder folder(archiveFolder());
        for (int hour = 0; hour < 10; ++hour) {
            own->uploadAllArchivedFeedbackReports();  // the network has returned
            world.run(1h);
        }
        EXPECT_THAT(archiveFiles(), ElementsAre("1.fbr"));
    }
    world.run(7h);
    EXPECT_THAT(heardBy(services), ElementsAre("once"));
    EXPECT_THAT(archiveFiles(), IsEmpty());
}

TEST_F(FeedbackUploader, AReportOfTheSecondInWhichAnotherWasSentArrives) {
    std::vector<Job> fileWork;
    const auto own = uploader();
    own->fileIOSchedulingFunction = [&](Job work) { fileWork.push_back(std::move(work)); };
    // Runs the oldest file work, then its handlers. The job leaves the list first, because running
    // it may add others and move the elements.
    const auto doNext = [&] {
        ASSERT_THAT(fileWork, Not(IsEmpty()));
        const Job next = std::move(fileWork.front());
        fileWork.erase(fileWork.begin());
        next();
        world.run(10ms);
    };
    own->uploadFeedbackReport(*reportSaying("first"));
    doNext();                                 // it is written
    doNext();                                 // and found
    own->uploadAllArchivedFeedbackReports();  // the network has returned
    doNext();                                 // it is sent; its file waits to be removed
    ASSERT_THAT(heardBy(services), ElementsAre("first"));
    // The first report's file still waits for its removal. Under the same path, the second report
    // would be deleted by it.
    own->uploadFeedbackReport(*reportSaying("second"));
    while (!fileWork.empty()) doNext();
    EXPECT_THAT(heardBy(services), ElementsAre("first", "second"));
    EXPECT_THAT(archiveFiles(), IsEmpty());
}

TEST_F(FeedbackUploader, HandlersComeLaterAlsoWhenFileWorkRunsAtOnce) {
    const auto own = uploader();
    own->fileIOSchedulingFunction = [](Job work) { work(); };
    putFile("1.fbr", Data());
    std::optional<NSError> heard;
    own->loadArchivedReportAtPath(archiveFolder() + "/1.fbr", [&](auto&, const NSError& error) { heard = error; });
    // The file work has already run inside the call, but its handler must not run before the call
    // has returned.
    EXPECT_FALSE(heard);
    world.run(1ms);
    EXPECT_EQ(heard, NSError("com.quemba.FeedbackKit.FKFeedbackReportUploader", 2));
}

}  // namespace
}  // namespace dulm
