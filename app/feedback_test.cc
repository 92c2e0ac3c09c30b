/*
 * Takes feedback from the watch's request to the service that receives it, with phone, watch and
 * network simulated. A report starts either with the simulated wearer or with an item written
 * straight into the phone's data store; the phone then shows a form, and tapping Send passes the
 * report on. The outcome is read at both ends: from the reports the service has received, and from
 * the watch's count of those taken from it. Killing and launching the phone again shows what has
 * been kept. The last two tests need no form: one sends a report unasked, the other leaves a crash
 * for the next run.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "analytics/dzw.h"
#include "app/feedback_synchronizer.h"
#include "app/testing/application_world.h"
#include "foundation/logging/log.h"
#include "messages/feedback/common.proto.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/uncaught_exception.h"
#include "simulator/services/crash_service.h"
#include "simulator/services/feedback_service.h"
#include "simulator/watch/bundle.h"
#include "ui/kit/dialogs/alert_view.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/wearable_service.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

struct AppFeedback : testing::Test, ApplicationWorld {
    AppFeedback() {
        NSUserDefaults::standardUserDefaults().setObject(true, "SHUNWICK_IGNORE_DEBUGGER");
        // EXPECT rather than ASSERT, which returns from its function and so can't be used in a
        // constructor.
        EXPECT_TRUE(launchAndPair());
    }
    // The minute after the launch leaves time for what was kept to be sent or shown again.
    void killAndLaunchAgain() {
        phone->kill();
        restartPhone();
        launch();
        run(1min);
    }

    // Asked for on each call, so that a test holds no pointer from before the phone was started
    // again.
    static BXRDataService& data() { return *BXRWearableService::sharedInstance().dataService(); }
    static bool isStored(const std::string& path) { return data().dataItemWithAppKey(*appKeyProtoForHomeApp(), path, false) != nullptr; }
    // Stores an item as if the watch had sent it. The two assets have to be stored first, because
    // the item refers to them by what addAssetWithAppKey returns. Their contents are "asset 0" and
    // "asset 1", so a test can tell which one ended up in a file.
    static void watchWrites(const std::string& path, const Data& payload, bool deleted = false) {
        const auto item = make<BXRDataItemInternal>(path);
        item->setData(payload);
        for (const std::string index : {"0", "1"})
            item->putAssetWithKey(
                index, make<BXRAsset>(std::nullopt, *data().addAssetWithAppKey(*appKeyProtoForHomeApp(), Data("asset " + index))));
        ASSERT_TRUE(data().setDataItemFromTransport(appKeyProtoForHomeApp(), item, "watch", deleted));
    }
    std::vector<std::shared_ptr<UFMMobileBugReport>> reports() { return services.get<services::FeedbackService>()->reports; }
    // The map sorts by name, which lets the tests compare with ElementsAre whatever the order in
    // the report. Of two files with one name, the later would replace the earlier.
    static std::map<std::string, std::string> filesOf(UFMMobileBugReport& report) {
        std::map<std::string, std::string> files;
        for (auto&& file : report.mobileData()->userInitiatedFeedbackData()->productSpecificBinaryDataArray())
            files[file->name()] = file->data_p().string();
        return files;
    }
    // The bug report points to asset 1 and the picture to asset 0, so mixing them up would show in
    // the contents.
    static Data bothFiles() {
        return watch::Bundle()
            .add("bugreport_name", std::string("dump"))
            .addAssetIndex("watch_bugreport_asset", 1)
            .addAssetIndex("watch_screenshot_asset", 0)
            .payload();
    }
};

TEST_F(AppFeedback, AWatchsBugReportSentOfflineArrivesOnceInTheNextRun) {
    signIn();
    network->failOn("https://www.", NSURLErrorNotConnectedToInternet);
    logError("something odd");
    wearerDoes("bugreport", "send");
    ASSERT_TRUE(tap("Send"));
    run(1min);
    // The watch may let go of its report although the service has nothing yet: from here on the
    // phone's own copy has to last until the next run.
    EXPECT_EQ(onWatch("bugreport")["taken"], 1);
    EXPECT_FALSE(user.find("Send"));
    EXPECT_THAT(reports(), IsEmpty());

    killAndLaunchAgain();
    EXPECT_FALSE(user.find("Send")) << "the watch's report came again";
    ASSERT_EQ(reports().size(), 1U);
    const auto report = reports()[0];
    EXPECT_THAT(filesOf(*report), ElementsAre(Pair("bugreport-1.zip", HasSubstr("What the watch has")),
                                              Pair("watch_screenshot_asset.png", HasSubstr("picture 1"))));
    // The empty line after the heading comes from the heading's own newline and the one that joins
    // the pieces.
    EXPECT_THAT(report->mobileData()->systemData()->systemLog(),
                testing::AllOf(HasSubstr("*** ERROR ***\n\n"), HasSubstr("something odd")));
    EXPECT_TRUE(report->mobileData()->userInitiatedFeedbackData()->hasScreenshot());
    EXPECT_EQ(report->commonData()->userEmail(), services::sampleUser().email);
}

TEST_F(AppFeedback, AWatchsBugReportIsKeptUntilTheUserHasDecided) {
    wearerDoes("bugreport", "send");
    ASSERT_TRUE(sees("Send"));
    // An open form is no decision yet, so the watch must still have the report. That is why the
    // form can come back after the phone was killed.
    EXPECT_EQ(onWatch("bugreport")["taken"], 0);
    killAndLaunchAgain();
    ASSERT_TRUE(tap("Send"));
    run(1min);
    EXPECT_EQ(onWatch("bugreport")["taken"], 1);
    EXPECT_EQ(reports().size(), 1U);
    EXPECT_FALSE(user.find("Send"));
}

TEST_F(AppFeedback, AWatchsBugReportSurvivesAnUpgradeToo) {
    signIn();
    wearerDoes("bugreport", "send");
    ASSERT_TRUE(sees("Send"));
    phone->kill();
    restartPhone();
    // Without this folder, and with the former keys set below, the next launch finds the settings
    // as an older version left them.
    std::filesystem::remove_all(NSFileManager::defaultManager().libraryFolder() + "/Decisions/");  // older versions had none
    auto& settings = NSUserDefaults::standardUserDefaults();
    const char* const formerKeys[] = {"kJEUCurrentAccountIdentityID", "BXELastSearchUserID", "BXEOwnerOfEventsOnWatch"};
    for (const char* key : formerKeys) settings.setObject(services::sampleUser().id, key);
    launch();
    run(1min);
    // The same user under the former keys must not be taken for a new one, which would cost them
    // the report.
    EXPECT_TRUE(user.find("Send"));
    // The launch has to clear the former keys away once it has dealt with them.
    for (const char* key : formerKeys) EXPECT_TRUE(settings.objectForKey(key).isNull()) << key;
}

TEST_F(AppFeedback, AWatchsBugReportFromBeforeIsNotForTheNextUser) {
    signIn();
    // Out of reach, the watch holds on to the first user's report until the second has signed in.
    air->setReachable("watch", false);
    run(20s);
    wearerDoes("bugreport", "send");
    signIn(services::secondUser());
    air->setReachable("watch", true);
    run(2min);
    EXPECT_FALSE(user.find("Send"));
    // The report is taken from the watch without being shown; left there, it would turn up again.
    // The next one belongs to the second user and does get its form.
    EXPECT_EQ(onWatch("bugreport")["taken"], 1);
    wearerDoes("bugreport", "send");
    EXPECT_TRUE(sees("Send"));
}

/// It writes them where the phone has removed the former ones.
TEST_F(AppFeedback, ABugReportOfAWatchThatWasResetIsAnotherOne) {
    for (const bool isReset : {false, true}) {
        if (isReset) {
            resetWatch();
            ASSERT_TRUE(tap("Pair a watch again") && tap("watch 3141") && sees("Connected"));
            run(1min);
        }
        wearerDoes("bugreport", "send");
        ASSERT_TRUE(tap("Send"));
        run(1min);
        // One in both rounds, as the watch that was reset counts from the beginning, while the
        // service ends up with two reports.
        EXPECT_EQ(onWatch("bugreport")["taken"], 1);
    }
    EXPECT_EQ(reports().size(), 2U);
}

TEST_F(AppFeedback, AWatchsBugReportLeavesAnOpenDialogToTheUser) {
    FUEAlertView::infoDialog()->show();
    run(1s);
    // The form goes up beneath the dialog, and has to be there still when OK has closed that.
    wearerDoes("bugreport", "send");
    run(5s);
    EXPECT_TRUE(user.tap("OK"));
    run(1s);
    EXPECT_TRUE(user.tap("Send"));
}

TEST_F(AppFeedback, AWatchsBugReportThatTheDiskHasNoRoomForStaysUntilItIsSent) {
    network->failOn("https://www.", NSURLErrorNotConnectedToInternet);
    // Just the files ending in .fbr fail to be written, so the rest of the phone goes on working.
    // With the network failing too, the report can be neither sent nor kept, and the watch must
    // not give it up.
    NSFileManager::defaultManager().setWriteFault([](const std::string& path) { return path.ends_with(".fbr") ? ENOSPC : 0; });
    wearerDoes("bugreport", "send");
    ASSERT_TRUE(tap("Send"));
    run(5min);
    EXPECT_EQ(onWatch("bugreport")["taken"], 0);
    killAndLaunchAgain();
    ASSERT_TRUE(tap("Send"));
    run(5min);
    EXPECT_EQ(reports().size(), 1U);
    EXPECT_EQ(onWatch("bugreport")["taken"], 1);
}

TEST_F(AppFeedback, EachKindOfItemBringsItsOwnFiles) {
    // None of these three may open a form: a kind that isn't known, a path that has the right
    // words in the wrong place, and an item that was deleted.
    watchWrites("dulm://watch/bugreport/other", bothFiles());
    watchWrites("dulm://watch/calendar/bugreport/bugreport", bothFiles());
    watchWrites("dulm://watch/bugreport/bugreport/gone", bothFiles(), true);
    run(1s);
    EXPECT_FALSE(user.find("Send"));
    EXPECT_TRUE(isStored("dulm://watch/bugreport/other"));

    // Carries both files, but its kind is screenshot, so just the picture may come along.
    watchWrites("dulm://watch/bugreport/screenshot/1", bothFiles());
    // No bundle can be read from this, yet the form still comes, without files. The space ends the
    // \xff escape, which would otherwise take in hex digits that follow.
    watchWrites("dulm://watch/bugreport/bugreport/2", Data("\xff no bundle"));
    for (int form = 0; form < 2; ++form) {
        run(2s);
        ASSERT_TRUE(user.tap("Send"));
    }
    run(2s);
    EXPECT_FALSE(user.find("Send"));
    ASSERT_EQ(reports().size(), 2U);
    EXPECT_THAT(filesOf(*reports()[0]), ElementsAre(Pair("watch_screenshot_asset.png", "asset 0")));
    // Nobody has signed in, hence no address; and a screenshot's form is opened without logs.
    EXPECT_FALSE(reports()[0]->commonData()->hasUserEmail());
    EXPECT_FALSE(reports()[0]->mobileData()->systemData()->hasSystemLog());
    EXPECT_THAT(filesOf(*reports()[1]), IsEmpty());
}

TEST_F(AppFeedback, ReportsComeOneAfterTheOtherAndNoneIsLost) {
    const auto watchReports = [](const std::string& name) {
        const auto bundle = watch::Bundle().add("bugreport_name", name).addAssetIndex("watch_bugreport_asset", 1).payload();
        watchWrites("dulm://watch/bugreport/bugreport/" + name, bundle);
    };
    for (const char* name : {"a", "b", "c"}) watchReports(name);  // as after a day out of reach
    run(5s);
    const auto form = UIScreen::mainScreen().keyWindow()->rootViewController()->presentedViewController();
    ASSERT_TRUE(form);
    // Three reports are waiting, but one form may be open at a time, not a pile of them.
    EXPECT_FALSE(form->presentedViewController());
    ASSERT_TRUE(user.tap("Send"));
    // A fourth comes in just after the first was sent, and must queue up like the others.
    watchReports("d");
    while (sees("Send", 5s)) ASSERT_TRUE(tap("Send"));

    std::vector<std::string> names;
    // Each report has one file, named after the item, such as "a.zip" for "a". Taking the first
    // relies on there being one.
    for (const auto& report : reports()) names.push_back(filesOf(*report).begin()->first);
    EXPECT_THAT(names, testing::UnorderedElementsAre("a.zip", "b.zip", "c.zip", "d.zip"));
}

TEST_F(AppFeedback, AReportThatTheWatchRewritesWhileItsFormIsOpenComesAnew) {
    for (const char* name : {"old", "new"}) {
        // Both go to the same path, so the second replaces the item whose form is already open.
        watchWrites("dulm://watch/bugreport/bugreport",
                    watch::Bundle().add("bugreport_name", std::string(name)).addAssetIndex("watch_bugreport_asset", 1).payload());
        run(2s);
    }
    for (const char* name : {"old.zip", "new.zip"}) {
        ASSERT_TRUE(tap("Send"));
        run(5s);
        // The open form keeps the file it was made with, and the rewritten item gets a form of its
        // own. Sending the old one must not remove the new item.
        EXPECT_THAT(filesOf(*reports().back()), ElementsAre(Pair(name, "asset 1")));
    }
    EXPECT_FALSE(user.find("Send"));
    EXPECT_FALSE(isStored("dulm://watch/bugreport/bugreport"));
}

TEST_F(AppFeedback, AReportTellsWhatHasHappenedAndWhatTheWatchShouldHaveHoweverMuchThatIs) {
    logError("something odd");
    std::map<std::string, Data> contacts;
    // As text the keys sort with "999" last, which is the contact looked for below: it has to
    // survive the cutting of the state from the front.
    for (int i = 0; i < 1000; ++i) contacts[std::to_string(i)] = Data("a contact");
    mirrorItems("/contacts2/contact/", contacts);
    run(1s);
    BXEFeedbackSynchronizer::sharedInstance().sendAutomatedFeedbackReport();
    run(1s);
    const std::string log = reports().at(0)->mobileData()->systemData()->systemLog();
    EXPECT_THAT(log, testing::AllOf(HasSubstr("something odd"), HasSubstr(" Connected #ble"), HasSubstr("path: /contacts2/contact/999,")));
    // The thousand contacts must neither push out the error nor let the whole grow without bounds.
    EXPECT_LT(log.size(), 250'000U);
}

TEST_F(AppFeedback, AnUncaughtExceptionIsReportedByTheNextRun) {
    DZW::sharedInstance().setTrackUncaughtExceptions(true);  // shares the handler
    // Puts the clock 1000 days, or 86,400,000 seconds, ahead. The running time checked below must
    // not take in that jump: it has to stay under 600,000 milliseconds, which is ten minutes.
    engine.setWallClock(Date::now() + 1000 * 86400.);        // the network has told the phone what day it is
    reportUncaughtException(NSException("Trouble", "a reason"));
    killAndLaunchAgain();
    auto crashes = services.get<services::CrashService>()->crashes;
    ASSERT_EQ(crashes.size(), 1U);
    EXPECT_EQ(crashes[0].fields["prod"], "Dulm_iOS");
    EXPECT_EQ(crashes[0].fields["exceptionName"], "Trouble");
    EXPECT_LT(integerFromText(crashes[0].fields["ptime"]), 600'000) << "the program's time, in milliseconds";
    // The field's name is percent-encoded: %5B and %5D are the brackets, %20 is the space.
    EXPECT_TRUE(crashes[0].fields.contains("%5BExperiment%5D%20WKWebView"));
}

}  // namespace
}  // namespace dulm
