/*
 * Runs the phone's side of the link on a simulated radio and clock, and plays the watch by handing
 * records to the data service as if they had come over the transport. Results are mostly checked
 * by reading the preferences anew, so they show what the records say and not what an object
 * remembers. The test of a full disk sets up its own world, because its disk has to be in place
 * before the service starts.
 */
#include "phone_sources/app_preferences.h"

#include <gmock/gmock.h>

#include "messages/link/app_key.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/dispatch/testing/world.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/testing/refusing_disk.h"
#include "watch_link/wearable_service.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr const char *chat = "test.chat", *mail = "com.quemba.Zirpo";

struct AppPreferences : testing::Test {
    const std::shared_ptr<MemoryAir> air = make<MemoryAir>();
    SimulatedWorld world;

    AppPreferences() {
        // The radio is chosen before the service is initialized, and items() can be used only
        // after that.
        BluetoothRadio::setCurrent(air->radio("phone"));
        BXRWearableService::sharedInstance().initializeIfNecessary();
    }
    static BXRDataService& items() { return *BXRWearableService::sharedInstance().dataService(); }
    // The watch's name becomes the node in the address, so another name gives a separate record
    // about the same application. A deleted record carries no data.
    static void watchWrites(const std::string& path, const Data& payload = {}, bool deleted = false, const std::string& watch = "watch") {
        const auto item = make<BXRDataItemInternal>("dulm://" + watch + "/" + path);
        if (!deleted) item->setData(payload);
        ASSERT_TRUE(items().setDataItemFromTransport(appKeyProtoForHomeApp(), item, watch, deleted));
    }
    static Data time(const std::string& text) {
        const auto bundle = make<BFZDataBundle>();
        bundle->fieldArray().add(BXRDataBundleUtil::buildStringFieldWithName("t", text));
        return bundle->data();
    }
    /// The kinds and applications of all live records about mutes.
    static std::vector<std::string> live() {
        // Mutes come before reasons, which the expected lists rely on. The paths leave out the
        // node, so an application muted by two devices appears twice.
        std::vector<std::string> paths;
        for (const char* kind : {"/mutedapps/", "/mute_reason/"})
            for (const auto& record : items().itemsOf({kind})) paths.push_back(record->dataItem()->relativePath());
        return paths;
    }
    static BXRAppPreferencesUtil::App app(const std::string& id) { return BXRAppPreferencesUtil::appPreferenceByBundleId(id); }
};

TEST_F(AppPreferences, AreReadFromWhatPhoneAndWatchesHaveWritten) {
    watchWrites(std::string("NotificationTimeTracker/") + chat, time("200"));
    // The older time arrives last and from another watch, which shows that the latest time wins
    // and not the latest record.
    watchWrites(std::string("NotificationTimeTracker/") + chat, time("100"), false, "old");
    watchWrites(std::string("NotificationTimeTracker/") + mail, time("soon"));
    // The length is given because a plain C string would end at the zero byte: 4 + 1 + 4 = 9.
    watchWrites(std::string("friendlyappnames/") + chat, Data(std::string("Chat\0room", 9)));
    watchWrites(std::string("friendlyappnames/") + mail, Data("\xff"));
    // No application at all, the text "(null)", and an application that can't be muted: none of
    // them may add to the two counted below.
    for (const char* ignored : {"friendlyappnames", "friendlyappnames/(null)", "mutedapps/com.quemba.Dulm"})
        watchWrites(ignored, Data("x"));

    EXPECT_EQ(BXRAppPreferencesUtil::appRecordsByBundleId().size(), 2);
    EXPECT_EQ(app(chat)->displayName(), "Chat");
    EXPECT_EQ(app(chat)->lastNotifiedTime(), Date::since1970(200));
    EXPECT_EQ(app(mail)->displayName(), "ZIrpo");
    EXPECT_EQ(app(mail)->lastNotifiedTime(), BXRAppPreferences::never);
    EXPECT_FALSE(app(chat)->isMuted());
}

TEST_F(AppPreferences, UnblockingLiftsTheMutesOfEveryNodeAndTheReason) {
    watchWrites(std::string("mutedapps/") + chat);
    ASSERT_TRUE(app(chat)->isMuted()) << "the watch has blocked it";
    ASSERT_TRUE(BXRAppPreferencesUtil::setMuted(true, chat, BXRAppPreferences::BecauseOfRichMailCards));
    // The second call finds the application muted and changes only the reason. The watch's mute
    // stays the only one, as the phone adds none of its own.
    ASSERT_TRUE(BXRAppPreferencesUtil::setMuted(true, chat, 7));
    EXPECT_THAT(live(), ElementsAre("mutedapps/test.chat", "mute_reason/test.chat")) << "it was muted before";
    EXPECT_EQ(app(chat)->muteReason(), 7);

    const std::string own = BXRWearableService::sharedInstance().node()->nodeId();
    watchWrites(std::string("mutedapps/") + chat, {}, false, own);
    // The watch's mute, the phone's mute and the reason. Unblocking has to remove all three, not
    // just the mute that the object remembers.
    ASSERT_EQ(live().size(), 3);
    ASSERT_TRUE(BXRAppPreferencesUtil::setMutedForAppBundleId(chat, false));
    EXPECT_THAT(live(), IsEmpty());
    EXPECT_FALSE(app(chat)->isMuted());
    EXPECT_EQ(app(chat)->muteReason(), BXRAppPreferences::NoReason);
}

/// Among thousands of contacts a question for each application held the settings for seconds.
TEST_F(AppPreferences, OfManyApplicationsAreReadInAFewQuestions) {
    // Half as many questions as applications: with one question for each application, reading
    // would take about twice the time allowed.
    constexpr int applications = 300, contacts = 3000, mostQuestions = 150;
    std::vector<BXRDataItemInternal::Ref> written;
    for (int i = 0; i < applications + contacts; ++i)
        written.push_back(make<BXRDataItemInternal>(format("dulm://watch/%@/%d", i < applications ? "mutedapps" : "contacts2/contact", i)));
    ASSERT_TRUE(items().setDataItems(written, *appKeyProtoForHomeApp()));
    // Measures processor time and not time on the clock, so waiting for other programs doesn't
    // count.
    const auto processorTime = [](const auto& act) {
        const std::clock_t before = std::clock();
        act();
        return std::clock() - before;
    };
    // The yardstick is taken on the same machine and the same table, so the limit needs no fixed
    // number of seconds.
    const auto ofQuestions = processorTime([] {
        for (int i = 0; i < mostQuestions; ++i) EXPECT_TRUE(items().itemsOf({"/mute_reason/"}).empty());
    });
    EXPECT_LT(processorTime([&] { EXPECT_EQ(BXRAppPreferencesUtil::appRecordsByBundleId().size(), applications); }), ofQuestions);
}

TEST(RefusedAppPreferences, AreNotDoneUntilThereIsRoom) {
    std::atomic<bool> isFull = false;
    // Created before the service starts, so that writes meet this disk from the beginning. It
    // refuses them only while isFull is set.
    RefusingDisk disk([&](auto&) { return isFull ? ENOSPC : 0; });
    const auto air = make<MemoryAir>();
    SimulatedWorld world;
    BluetoothRadio::setCurrent(air->radio("phone"));
    BXRWearableService::sharedInstance().initializeIfNecessary();
    const auto app = make<BXRAppPreferences>(chat);
    const auto isStored = [] {
        const auto stored = BXRAppPreferencesUtil::appPreferenceByBundleId(chat);
        return stored && stored->isMuted();
    };
    // The second round unmutes what the first has muted, so both directions meet a full disk.
    for (const bool muted : {true, false}) {
        isFull = true;
        EXPECT_FALSE(BXRAppPreferencesUtil::setMutedForApp(*app, muted));
        // A refused change must not show in the object.
        EXPECT_NE(app->isMuted(), muted);
        isFull = false;
        // Simulated time, enough for the pending write to be made up without another call.
        world.run(1min);
        EXPECT_EQ(isStored(), muted);
        // The object still has its former state although the record is stored by now. The repeated
        // call succeeds and brings the object up to date, which the next round starts from.
        EXPECT_TRUE(BXRAppPreferencesUtil::setMutedForApp(*app, muted));
    }
}

TEST_F(AppPreferences, ANewWatchLearnsOfTheMutesAndTheirReasons) {
    ASSERT_TRUE(BXRAppPreferencesUtil::setMuted(true, mail, BXRAppPreferences::BecauseOfRichMailCards));
    ASSERT_TRUE(items().clearItemsFromOldDevice());
    // The phone's own mute and its reason outlast the change of watch, so there is something for
    // the new one to learn.
    EXPECT_THAT(live(), testing::SizeIs(2));
    ASSERT_TRUE(BXRAppPreferencesUtil::setMuted(false, mail, BXRAppPreferences::NoReason));
    EXPECT_THAT(live(), IsEmpty());
}

}  // namespace
}  // namespace dulm
