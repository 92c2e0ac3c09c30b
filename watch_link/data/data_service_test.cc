/*
 * Drives the data service, its SQLite storage and the transport to the watch inside a simulated
 * phone. A write goes in through the service or as a message from the watch; the tests then look
 * at what a listener heard, what the outbox holds, or what a second storage object finds in the
 * same file, as after a restart. Faults come from a callback that returns an error number, a cap
 * on file sizes, a lack of descriptors or overwritten bytes. They are often lifted again within
 * the test, so that recovery shows in the same world.
 */
#include "watch_link/data/data_service.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "foundation/config/file_paths.h"
#include "foundation/config/service_locator.h"
#include "messages/link/bundle_field.proto.h"
#include "messages/link/set_asset.proto.h"
#include "messages/link/sync_start.proto.h"
#include "platform/storage/testing/limits.h"
#include "platform/storage/user_defaults.h"
#include "watch_link/rpc/link_notifications.h"
#include "watch_link/testing/phone_world.h"
#include "watch_link/testing/refusing_disk.h"
#include "watch_link/transport/util.h"

namespace dulm {
namespace {

using Texts = std::vector<std::string>;

// Sorted, so that comparisons don't hang on the order in which the storage answers. The node is
// left out of a relative path, so one path written under the phone and under the watch appears
// twice.
Texts paths(const std::vector<BXRDataItemRecord::Ref>& records) {
    Texts all;
    for (auto& record : records) all.push_back(record->dataItem()->relativePath());
    std::sort(all.begin(), all.end());
    return all;
}

/// Notes each change, as "path#number", "path deleted#number".
struct Listener : NSObject, BXRDataItemListener {
    Texts heard;
    std::function<void(const BXRDataItemRecord&)> onChange;
    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override {
        heard.push_back(record->dataItem()->relativePath() + (record->isDeleted() ? " deleted#" : "#") + std::to_string(record->seqId()));
        // Runs after the note is taken, so that a change which the callback itself writes is noted
        // behind the one that caused it.
        if (onChange) onChange(*record);
    }
    // Empties the list, so that the next expectation covers only what has come since.
    Texts take() { return std::exchange(heard, {}); }
};

struct ListeningWorld : PhoneWorld {
    // The service holds its listeners weakly; without an owner here this one would be gone at once
    // and hear nothing.
    std::shared_ptr<Listener> listener = make<Listener>();
    ListeningWorld() { data().addDataItemListener(listener); }
    // A failed ASSERT leaves only this function, and the test that called it goes on.
    void set(const std::string& path, const std::string& payload) { ASSERT_TRUE(data().setDataItem(item(path, Data(payload)), *home)); }
};

TEST(DataService, TellsOfChangesOnly) {
    ListeningWorld world;
    world.set("a/1", "x");
    world.set("a/1", "x");
    EXPECT_TRUE(world.data().deleteDataItemWithAppKey(*world.home, world.address("a/none")));
    EXPECT_TRUE(world.data().deleteDataItemWithAppKey(*world.home, world.address("a/1")));
    EXPECT_TRUE(world.data().deleteDataItemWithAppKey(*world.home, world.address("a/1")));
    EXPECT_TRUE(world.data().setDataItem(world.item("a/1", std::nullopt), *world.home)) << "equals the tombstone: stays deleted";
    EXPECT_EQ(world.data().dataItemWithAppKey(*world.home, world.address("a/1"), false), nullptr);
    world.set("a/1", "x");
    // Seven calls make three changes. The equal write, the deletion of an absent item, the second
    // deletion and the write that equals the tombstone take no number, so the changes are numbered
    // 1, 2, 3 without a gap.
    EXPECT_EQ(world.listener->take(), (Texts{"a/1#1", "a/1 deleted#2", "a/1#3"}));

    const auto twice =
        world.data().setDataItems({world.item("a/2", Data("1")), world.item("a/1", Data("x")), world.item("a/2", Data("2"))}, *world.home);
    // Three items go in and two count as changed: a/1 holds "x" already, while a/2 comes twice in
    // the one call with different data. Both of its versions are announced, and the later one
    // stays.
    EXPECT_EQ(twice->size(), 2u);
    EXPECT_EQ(world.listener->take().size(), 2u);
    EXPECT_EQ(world.data().dataItemWithAppKey(*world.home, world.address("a/2"), false)->data(), Data("2"));
}

/// What a listener writes in return is newer than everything that it is told of at the time.
TEST(DataService, TheWatchGetsChangesInOrderWhateverListenersWrite) {
    ListeningWorld world;
    // The watch reports its state first, and what that brings out is sent off, so that the outbox
    // afterwards holds only what the writes below cause.
    auto start = make<BFZMessage>();
    start->syncStart()->setReceivedSeqId(0);
    world.transport->messageTransportDidReceiveMessage(start, "watch");
    world.sendAll();
    world.listener->onChange = [&](auto& record) {
        // The path test ends the recursion: the write of a b/ item calls this listener again, from
        // within itself.
        if (record.dataItem()->relativePath().starts_with("a/")) world.set("b/" + std::to_string(record.seqId()), "answer");
    };
    EXPECT_TRUE(world.data().setDataItems({world.item("a/1", Data("x")), world.item("a/2", Data("x"))}, *world.home));
    std::vector<int64_t> numbers;
    for (auto& sent : world.outbox->take()) numbers.push_back(sent.message->setDataItem()->seqId());
    // Two writes and one answer to each make four. They must lie in the outbox in rising order,
    // although the answers are written while the first two are still being announced.
    EXPECT_EQ(numbers.size(), 4u);
    EXPECT_TRUE(std::is_sorted(numbers.begin(), numbers.end())) << FormatArgument(numbers).asText();
}

TEST(DataService, AnnouncesAnItemOfTheWatchWithItsLastAsset) {
    ListeningWorld world;
    const Data first("first"), second("second");
    const auto item = world.item("dulm://watch/a/1", Data("x"));
    // Only the digests are given, as when an item arrives ahead of its files. The texts serve as
    // keys, which is how the check below finds the asset "first".
    for (auto& bytes : {first, second}) item->putAssetWithKey(bytes.string(), make<BXRAsset>(std::nullopt, BXRUtil::computeDigest(bytes)));
    EXPECT_TRUE(world.data().setDataItemFromTransport(world.home, item, "watch", false));
    EXPECT_EQ(world.outbox->take().size(), 2u) << "asked for both";
    EXPECT_TRUE(world.data().addAssetFromTransport(make<BXRAsset>(first, BXRUtil::computeDigest(first))));
    // One of two assets is there, so the item is stored but must not be announced yet.
    EXPECT_EQ(world.listener->take(), Texts());
    // The record handed to a listener carries the bytes themselves, here checked for the asset
    // that came earlier, not the one that completed the item.
    world.listener->onChange = [&](auto& record) { EXPECT_EQ(record.dataItem()->assetForKey("first")->bytes(), first); };
    EXPECT_TRUE(world.data().addAssetFromTransport(make<BXRAsset>(second, BXRUtil::computeDigest(second))));
    // The number is the one from when the item was stored; the arrival of its assets takes no new
    // one.
    EXPECT_EQ(world.listener->take(), Texts{"a/1#1"});
}

// Module and notifications in one object: it is handed to the service locator and then provides
// itself. It keeps plain texts only; the other two kinds of message are ignored, as these tests
// don't look at them.
struct UserTold : ServiceModule, BXRLinkNotifications {
    std::vector<std::string> texts;
    void configure() override {
        bindProvider<BXRLinkNotifications>([this] { return strong(this); });
    }
    void presentText(const std::string& text) override { texts.push_back(text); }
    void presentLink(const std::string&, const std::string&) override {}
    void presentWifiManualEntry(const std::string&, int32_t) override {}
};

/// A watch that is paired anew sends its removed items, too, and one that the disk refuses comes every minute.
TEST(DataService, AnnouncesABugReportOnlyWhenItComes) {
    int error = 0;
    // The callback reads the variable whenever it is asked, so setting error is enough to fill the
    // disk or to make room again.
    RefusingDisk disk([&](const std::string&) { return error; });
    PhoneWorld world;
    disk.joinProcess();
    const auto user = make<UserTold>();
    BXRServiceLocator::sharedInstance().configureWithModules({user});
    // Sends the same item each time, alike but for the deleted flag, so a difference in outcome
    // comes from that flag, from the disk or from what is stored already.
    const auto receive = [&](bool deleted) {
        const auto item = world.item("dulm://watch/bugreport/bugreport/1", Data("x"));
        item->putAssetWithKey("0", make<BXRAsset>(std::nullopt, "its file"));
        return world.data().setDataItemFromTransport(world.home, item, "watch", deleted);
    };
    EXPECT_TRUE(receive(true));
    error = ENOSPC;
    EXPECT_FALSE(receive(false));
    // Neither the removed item nor the refused write has told the user anything. The refused one
    // still has to be an error, or the watch would not send it again.
    EXPECT_EQ(user->texts, Texts());
    error = 0;
    EXPECT_TRUE(receive(false));
    EXPECT_EQ(user->texts, Texts{"Transferring bug report. Please wait."});

    const auto announcement = make<BFZMessage>(), piece = make<BFZMessage>();
    announcement->setAsset()->setDigest("its file");
    announcement->setHasFile(true);
    // The pieces refer to the digest of the message that announced the file, not to the asset's
    // own digest.
    piece->filePiece()->setOriginDigest(digest(*announcement));
    piece->filePiece()->setPayload(Data(std::string(10'000'000, 'x')));
    world.assets->messageTransportDidReceiveMessage(announcement, "watch");
    // The same piece six times makes 60,000,000 bytes. The loop only has to pass the limit
    // somewhere on the way, which is why the last text is looked at and not the whole list.
    for (int i = 0; i < 6; ++i) world.assets->messageTransportDidReceiveMessage(piece, "watch");
    EXPECT_EQ(user->texts.back(), "The watch's bug report is too large for the phone.");
    EXPECT_TRUE(world.data().itemsOf({"/bugreport/"}).empty()) << "it would come again with each link";
}

/// An error would make the watch send it anew, every minute.
TEST(DataService, AnItemThatNoDiskCanTakeIsNoError) {
    PhoneWorld world;
    // The length is given because a string made from the bare literal would end at its zero byte.
    // "\xff" is no valid UTF-8, and the last text is 100,000 characters long. Each text serves as
    // path, payload, asset key, digest and application at once.
    for (const std::string& odd : {std::string("\0x", 2), std::string("\xff"), std::string(), std::string(100'000, 'x')}) {
        const auto item = world.item("dulm://watch/" + odd, Data(odd));
        item->putAssetWithKey(odd, make<BXRAsset>(std::nullopt, odd));
        EXPECT_TRUE(world.data().setDataItemFromTransport(appKeyProto(odd, odd), item, "watch", false)) << odd.substr(0, 10);
    }
}

TEST(DataService, AsksAgainForAnAssetWhoseFileIsDamaged) {
    ListeningWorld world;
    const Data bytes("asset");
    const std::string digest = BXRUtil::computeDigest(bytes);
    const auto item = world.item("dulm://watch/a/1", Data("x"));
    item->putAssetWithKey("0", make<BXRAsset>(std::nullopt, digest));
    EXPECT_TRUE(world.data().setDataItemFromTransport(world.home, item, "watch", false));
    EXPECT_TRUE(world.data().addAssetFromTransport(make<BXRAsset>(bytes, digest)));
    // An asset's file is named by the digest of its bytes, so emptying it leaves a content that no
    // longer fits its name. The damage shows when the asset is next read.
    EXPECT_TRUE(NSFileManager::defaultManager().write(Data(), BXRFilePaths::filePaths().tessalinePathWithName("assets/" + digest)));
    world.expectComplaint("is damaged");
    EXPECT_FALSE(world.data().assetForDigest(digest));
    // Drops the requests made so far, so that the one counted below comes from clearing the
    // transport's state, which makes it ask anew for what is missing.
    world.outbox->take();
    world.assets->clearState();
    EXPECT_EQ(world.outbox->take().size(), 1u);
    EXPECT_TRUE(world.data().addAssetFromTransport(make<BXRAsset>(bytes, digest)));
    // The item is announced a second time, with its old number, because it is only now whole
    // again.
    EXPECT_EQ(world.listener->take(), (Texts{"a/1#1", "a/1#1"}));
}

TEST(DataService, CollectsAssetsThatNoItemNames) {
    ListeningWorld world;
    const std::string lonely = *world.data().addAssetWithAppKey(*world.home, Data("lonely"));
    const auto item = world.item("a/1", Data("x"));
    item->putAssetWithKey("0", make<BXRAsset>(Data("needed"), ""));
    EXPECT_TRUE(world.data().setDataItem(item, *world.home));
    EXPECT_FALSE(world.data().assetForDigest(lonely)) << "the first write collects";
    const std::string needed = item->assetForKey("0")->digest();
    EXPECT_TRUE(world.data().deleteDataItemWithAppKey(*world.home, item->path()));
    // The item is gone but its asset stays for the moment, because collections are spaced out in
    // time. After 7200 seconds, two hours, and one more write it has been collected.
    EXPECT_TRUE(world.data().assetForDigest(needed));
    world.run(7200s);
    world.set("a/2", "x");
    EXPECT_FALSE(world.data().assetForDigest(needed));
}

TEST(DataService, WhatTheDiskRefusesNeverWas) {
    int error = 0;
    RefusingDisk disk([&](const std::string&) { return error; });
    ListeningWorld world;
    disk.joinProcess();
    world.set("a/1", "x");
    error = ENOSPC;
    const auto refused = world.data().setDataItem(world.item("a/1", Data("y")), *world.home);
    ASSERT_FALSE(refused);
    // This is SQLite's own text for a full disk, so the cause reaches the caller unaltered.
    EXPECT_EQ(refused.error().localizedDescription(), "database or disk is full");
    EXPECT_FALSE(world.data().deleteDataItemWithAppKey(*world.home, world.address("a/1")));
    EXPECT_FALSE(world.data().addAssetWithAppKey(*world.home, Data("asset")));
    error = 0;
    // With room on the disk again, the first write is still the only one announced, and its value
    // is what is read. The refused value must linger neither in memory nor in the table.
    EXPECT_EQ(world.listener->take(), Texts{"a/1#1"});
    EXPECT_EQ(world.data().dataItemWithAppKey(*world.home, world.address("a/1"), false)->data(), Data("x"));
}

/// Else the watch, which has had higher ones, would be sent none of the changes.
TEST(DataService, GoesOnWithItsNumbersWhenTheStoreOpensOnlyAtTheSecondTry) {
    ListeningWorld world;
    world.set("a/1", "x");
    world.set("a/1", "y");
    std::shared_ptr<BXRDataService> next;
    {
        // With no descriptor to be had, the storage can't open its file, and the service can't
        // learn the highest number given so far. Both come free again at the end of this block.
        const NoDescriptors none;
        next = make<BXRDataService>(make<BXRPersistentDataItemStorage>());
    }
    next->setWearableNode(world.link.node());
    next->addDataItemListener(world.listener);
    int64_t number = 0;
    world.listener->onChange = [&](auto& record) { number = record.seqId(); };
    EXPECT_TRUE(next->setDataItem(world.item("a/1", Data("z")), *world.home));
    // The two writes above took 1 and 2. The service has to look up the highest number at this
    // write instead of beginning at 1; a gap would do no harm, hence the check for greater only.
    EXPECT_GT(number, 2);
}

TEST(DataItemStorage, ADiskThatFillsUpInTheMiddleOfAWriteLeavesTheItemAsItWas) {
    PhoneWorld world;
    // The file in which SQLite, in its write-ahead mode, puts changes before they go into the
    // database itself. Its growth is what the cap below cuts short.
    const std::string path = world.address("a/1"), log = BXRFilePaths::filePaths().libraryPathWithName("tessalinedataitems.db-wal");
    std::map<bool, int> outcomes;
    Data stored("first");
    ASSERT_TRUE(world.data().setDataItem(world.item(path, stored), *world.home));
    for (size_t i = 0; i < 200; ++i) {
        // Grows by 37 bytes a round, up to 7,363 in the last, and changes its letter, so that a
        // round does not repeat the stored value. An equal item would change nothing and write
        // nothing.
        const Data next(std::string(i * 37, char('a' + i % 26)));
        bool isStored = false;
        {
            // The cap lies i * 61 bytes beyond the present end of the log: nothing at first,
            // 12,139 bytes in the last round. The write thus breaks off at many different points.
            // The block ends before the reading, which must not suffer from the cap.
            const LimitedFileSize full(std::filesystem::file_size(log) + i * 61);
            isStored = bool(world.data().setDataItem(world.item(path, next), *world.home));
        }
        if (isStored) stored = next;
        ++outcomes[isStored];
        const auto found = make<BXRPersistentDataItemStorage>()->fetchDataItemWithPath(path, *world.home);  // as the next launch would
        ASSERT_TRUE(found && *found);
        ASSERT_EQ((*found)->dataItem()->data().value_or(Data()), stored) << i;
    }
    // More than 20 rounds must end each way; with caps that were too tight or too wide throughout,
    // the test would prove nothing.
    EXPECT_GT(std::min(outcomes[true], outcomes[false]), 20);
}

TEST(DataItemStorage, KeepsOneRowForEachOwnerAndPath) {
    PhoneWorld world;
    auto& storage = *world.data().dataItemStorage();
    EXPECT_EQ(*storage.fetchMaxSeqId(), 0);
    std::vector<BXRDataItemInternal::Ref> items;
    for (int i = 0; i < 1001; ++i) items.push_back(world.item("many/" + std::to_string(i), Data("x")));
    EXPECT_EQ(world.data().setDataItems(items, *world.home)->size(), 1001u);
    EXPECT_TRUE(world.data().setDataItem(world.item("many/0", Data("another owner's")), *appKeyProtoForFitApp()));
    EXPECT_TRUE(world.data().setDataItem(world.item("many/0", Data("y")), *world.home));
    // The 1001 items and the other owner's many/0 make 1002 rows, as the last write replaces a
    // row. It still takes a number of its own, so the highest is 1001 + 1 + 1 = 1003.
    EXPECT_EQ(storage.getNonDeletedDataItemsCount(), 1002);
    EXPECT_EQ(*storage.fetchMaxSeqId(), 1003);
    EXPECT_EQ(world.data().dataItemWithAppKey(*world.home, items[0]->path(), false)->data(), Data("y"));

    // Deleted in the order 7, 3, 5, which also orders the tombstones' numbers. Newest first gives
    // 5, then 3, and the limit of two cuts off 7.
    Texts names{items[7]->path(), items[3]->path(), items[5]->path()};
    EXPECT_TRUE(world.data().deleteDataItemsWithAppKey(*world.home, names));
    const auto newest = world.data().fetchDeletedDataItemsInDescOrderFromSeqId(0, 2);
    ASSERT_EQ(newest.size(), 2u);
    EXPECT_EQ(newest[0]->dataItem()->path(), items[5]->path());
    EXPECT_EQ(newest[1]->dataItem()->path(), items[3]->path());
}

/// Of which a report of trouble keeps the end: thousands of contacts must not push out the rest.
TEST(DataItemStorage, SumsUpTheCrowdFirst) {
    PhoneWorld world;
    for (auto* path :
         {"settings/a", "contacts2/contact/1", "contacts2/contact/2", "contacts2/contact/3", "settings/b", "contacts2/contact/4"})
        EXPECT_TRUE(world.data().setDataItem(world.item(path, Data("x")), *world.home)) << path;
    const auto lines = world.data().summaries();
    // The lines are grouped by kind, the commonest first, and within a kind the newest comes last.
    // The four contacts take 0 to 3 and the two settings 4 and 5, although they were written in
    // mixed order.
    ASSERT_EQ(lines.size(), 6u);
    EXPECT_NE(lines[3].find("/contact/4"), std::string::npos) << lines[3];
    EXPECT_NE(lines[4].find("/settings/a"), std::string::npos) << lines[4];
}

TEST(DataItemStorage, FindsTheItemsOfAnArea) {
    PhoneWorld world;
    // Near misses for a search by pattern. In SQL's LIKE an underscore matches any one character
    // and a percent sign any run of them, so careless patterns would take axb for a_b or
    // watchXface for watch_face. The quote would break a statement put together as text.
    for (auto* path : {"mutedapps/chat",
                       "dulm://watch/mutedapps/chat",
                       "mutedappsX/1",
                       "mute_reason/a_b",
                       "mute_reason/axb",
                       "muteXreason/a_b",
                       "watch_face/p/1",
                       "watch_face/p/2",
                       "watch_face/px/1",
                       "watch_face_current/1",
                       "watchXface/1",
                       "settings/sync_completed",
                       "settings/sync_completedX",
                       "settings/s.ON",
                       "settings/s.ON/watch",
                       "contacts/1",
                       "contacts2/contact/1",
                       "calendar/phone/1",
                       "calendar/it's",
                       "calendar/100%25",
                       "x/calendar/1",
                       "bugreport/bugreport/1",
                       "bugreport/bugreport-2",
                       "bugreport/screenshot/1"})
        ASSERT_TRUE(world.data().setDataItem(world.item(path, Data("x")), *world.home)) << path;
    // Lies in the calendar area by its path, but under another application's key, and is expected
    // in none of the lists below.
    ASSERT_TRUE(world.data().setDataItem(world.item("calendar/of another application", Data("x")), *appKeyProtoForHvqCoreApp()));
    for (auto* path : {"mute_reason/a_b", "calendar/phone/1"})
        ASSERT_TRUE(world.data().deleteDataItemWithAppKey(*world.home, world.address(path)));

    struct Case {
        Texts areas, live, deleted;
    };
    // An area that ends in a slash covers the item at that very path and those beneath it:
    // "/watch_face/p/1/" finds watch_face/p/1, and "/settings/sync_completed/" leaves out
    // sync_completedX. Without the slash it is a plain prefix, so "/bugreport/bugreport" finds
    // bugreport-2 as well.
    for (const Case& one : {
             Case{{"/mutedapps/"}, {"mutedapps/chat", "mutedapps/chat"}, {}},
             Case{{"/mute_reason/"}, {"mute_reason/axb"}, {"mute_reason/a_b"}},
             Case{{"/mute_reason/a_b/"}, {}, {"mute_reason/a_b"}},
             Case{{"/mute%/"}, {}, {}},
             Case{{"/watch_face/", "/watch_face_current/", "/settings/sync_completed/"},
                  {"settings/sync_completed", "watch_face/p/1", "watch_face/p/2", "watch_face/px/1", "watch_face_current/1"},
                  {}},
             Case{{"/watch_face/p/"}, {"watch_face/p/1", "watch_face/p/2"}, {}},
             Case{{"/watch_face/p/1/"}, {"watch_face/p/1"}, {}},
             Case{{"/settings/s.ON"}, {"settings/s.ON", "settings/s.ON/watch"}, {}},
             Case{{"/contacts/"}, {"contacts/1"}, {}},
             Case{{"/calendar/"}, {"calendar/100%25", "calendar/it's"}, {"calendar/phone/1"}},
             Case{{"/calendar/it's/"}, {"calendar/it's"}, {}},
             Case{{"/bugreport/bugreport"}, {"bugreport/bugreport-2", "bugreport/bugreport/1"}, {}},
         }) {
        SCOPED_TRACE(one.areas[0]);
        // The lists in the table must be written in the order in which strings sort, where "-"
        // comes before "/".
        EXPECT_EQ(paths(world.data().itemsOf(one.areas)), one.live);
        Texts all = one.live;
        all.insert(all.end(), one.deleted.begin(), one.deleted.end());
        std::sort(all.begin(), all.end());
        const auto found = world.data().itemsOf(one.areas, true);
        EXPECT_EQ(paths(found), all);
        // The same question is answered twice in the program: by the search for a whole table and
        // by isItemOf for one record. This checks that what the search finds satisfies the other;
        // what it misses shows only in the lists above.
        for (auto& record : found)
            EXPECT_TRUE(std::ranges::any_of(one.areas, [&](auto& area) { return isItemOf(*record, area); })) << record->description();
    }
}

TEST(DataItemStorage, ForgetsWhatOnlyTheOldWatchNeeded) {
    PhoneWorld world;
    for (auto* path : {"calendar/1", "watch_face/1", "package_manager/1", "dulm://old/settings/1", "dulm://old/mutedapps/1"})
        EXPECT_TRUE(world.data().setDataItem(world.item(path, Data("x")), *world.home));
    {
        const LimitedFileSize full(0);
        EXPECT_FALSE(world.data().clearItemsFromOldDevice());
    }
    // The refused clearing has removed nothing: it works as a whole or not at all, so it can
    // simply be tried again.
    EXPECT_EQ(world.data().fetchNonDeletedDataItemsSortedBySeqId().size(), 5u);
    EXPECT_TRUE(world.data().clearItemsFromOldDevice());
    // Of the old watch's own two items the muted apps stay and the settings go; of the phone's
    // three only the calendar stays.
    EXPECT_EQ(paths(world.data().fetchNonDeletedDataItemsSortedBySeqId()), (Texts{"calendar/1", "mutedapps/1"}));
}

/// The settings are written apart from the table, and later: losing them must not cost the items.
TEST(DataItemStorage, SurvivesTheLossOfTheSettings) {
    PhoneWorld world;
    constexpr const char* version = "TessalineDataItemsSchemaVersion";
    EXPECT_TRUE(world.data().setDataItem(world.item("a/1", Data("x")), *world.home));
    auto& defaults = NSUserDefaults::standardUserDefaults();
    EXPECT_EQ(defaults.integerForKey(version), 3);
    EXPECT_THAT(world.log->lines(), testing::Not(testing::Contains(testing::HasSubstr("no such table")))) << "a first launch is no fault";
    // A version that is absent must not be taken for an old one. The table keeps its item, whose
    // number 1 is read back, and the version is written anew as 3.
    defaults.removeObject(version);
    EXPECT_EQ(*make<BXRPersistentDataItemStorage>()->fetchMaxSeqId(), 1);
    EXPECT_EQ(defaults.integerForKey(version), 3);
    defaults.setObject(2, version);
    EXPECT_EQ(*make<BXRPersistentDataItemStorage>()->fetchMaxSeqId(), 0) << "a table of an older form goes";
}

TEST(DataItemStorage, FindsWhatTheWatchLacksByItsNumberAlsoInAnOlderFile) {
    PhoneWorld world;
    EXPECT_TRUE(world.data().setDataItem(world.item("a/1", Data("x")), *world.home));
    // Leaves the file as one from before there was such an index, while the stored schema version
    // stays as it is. Opening it must add the index without regard to that version.
    ASSERT_EQ(world.data().dataItemStorage()->db()->executeSQL("DROP INDEX data_items_by_seq_id"), SQLiteOk);
    const auto updated = make<BXRPersistentDataItemStorage>();
    const auto plan = *BVKSQLiteStatement::statementWithSQL("EXPLAIN QUERY PLAN SELECT * FROM data_items WHERE seq_id > 1", updated->db());
    ASSERT_EQ(plan->stepRow(), SQLiteRow);
    // Column 3 of a row of EXPLAIN QUERY PLAN is the text that tells how the table will be read.
    // It names an index only if the query uses it, so this proves more than that the index exists.
    EXPECT_THAT(*plan->resultStringAtPosition(3), testing::HasSubstr("data_items_by_seq_id"));
}

/// The phone has a change of its own to an item of the watch, whose picture is still to come.
struct WorldWithAPictureUnderway : PhoneWorld {
    const Data picture{"picture"};
    const std::string path = "dulm://watch/a/1";

    WorldWithAPictureUnderway() {
        // The order matters: the phone's change is stored first and takes a number, then the
        // watch's version replaces it while its picture is still missing.
        EXPECT_TRUE(data().setDataItem(item(path, Data("phone's")), *home));
        EXPECT_TRUE(data().setDataItemFromTransport(home, withPicture("watch's"), "watch", false));
    }
    BXRDataItemInternal::Ref withPicture(const std::string& payload) {
        auto one = item(path, Data(payload));
        one->putAssetWithKey("0", make<BXRAsset>(std::optional<Data>(), BXRUtil::computeDigest(picture)));
        return one;
    }
    /// What the watch hears of the item when it has received the phone's changes up to a number; a deletion: nothing.
    std::vector<std::optional<Data>> synchronise(int64_t receivedSeqId) {
        const auto start = make<BFZMessage>();
        start->syncStart()->setReceivedSeqId(receivedSeqId);
        transport->messageTransportDidReceiveMessage(start, "watch");
        return heard();
    }
    // Empties the whole queue but keeps only the versions of this one item, so a second call tells
    // what has come since. A deletion yields an entry without data, which sets it apart from
    // silence.
    std::vector<std::optional<Data>> heard() {
        std::vector<std::optional<Data>> versions;
        for (auto& sent : sendAll())
            if (const auto set = sent.message->hasSetDataItem() ? sent.message->setDataItem() : nullptr; set && set->dataItemName() == path)
                versions.push_back(set->deleted() ? std::optional<Data>() : set->data_p());
        return versions;
    }
};

/// Later the watch may have written the next one, or have received newer changes, after which it is never sent an older one.
TEST(DataTransport, GivesTheWatchEachVersionAtOnceAndOnceAlsoWhileItsAssetIsUnderway) {
    WorldWithAPictureUnderway world;
    // The watch is said to have everything up to the highest number, so what is heard below comes
    // from the new writes alone.
    world.synchronise(*world.data().dataItemStorage()->fetchMaxSeqId());
    EXPECT_TRUE(world.data().setDataItem(world.withPicture("phone's again"), *world.home));
    EXPECT_TRUE(world.data().setDataItem(world.item("a/2", Data("newer")), *world.home));
    // Sent although the picture hasn't arrived, and ahead of anything the picture could set off.
    EXPECT_EQ(world.heard(), std::vector{std::optional(Data("phone's again"))});
    // Completes the item on the phone. The watch has meanwhile been sent a/2 with a higher number,
    // so the older version must not follow now.
    EXPECT_TRUE(world.data().addAssetFromTransport(make<BXRAsset>(world.picture, BXRUtil::computeDigest(world.picture))));
    EXPECT_TRUE(world.heard().empty());
}

/// It has nothing of the phone's after it was another phone's for a while, but all that is its own.
TEST(DataTransport, NeverRemovesWhatOnlyTheWatchHasWhole) {
    WorldWithAPictureUnderway world;
    // Numbers begin at 1, so both values say that the watch has none of the phone's changes. The
    // same world is asked twice, which also shows that the first answer doesn't use up the second.
    for (const int64_t received : {-1, 0})  // the link breaks before it has told anything
        EXPECT_EQ(world.synchronise(received), std::vector{std::optional(Data("watch's"))}) << received;
}

/// To keep one with a hundred thousand took minutes, and each link asked for all of them.
TEST(DataTransport, DropsAnItemWithTooManyAssets) {
    PhoneWorld world;
    const auto fromWatch = make<BFZMessage>();
    fromWatch->setDataItem()->setDataItemName("dulm://watch/a/1");
    // Counts from 0 to 1000 inclusive, which makes 1001 assets; different names and digests keep
    // them from falling together.
    for (int i = 0; i <= 1000; ++i) {
        const auto asset = make<BFZBundleField>();
        asset->setName(std::to_string(i));
        asset->value()->setValueAssetDigest(std::to_string(i));
        fromWatch->setDataItem()->assetsArray().add(asset);
    }
    fromWatch->setDataItem()->setSeqId(7);
    world.transport->messageTransportDidReceiveMessage(fromWatch, "watch");
    EXPECT_TRUE(world.data().fetchNonDeletedDataItemsHavingAssets().empty());
    EXPECT_TRUE(world.outbox->take().empty());
    world.transport->sendSyncMessage();
    EXPECT_EQ(world.outbox->take().back().message->syncStart()->receivedSeqId(), 7) << "else the watch sends it again with each link";
}

TEST(DataItemStorage, BeginsAnewWhenItsFileIsDamaged) {
    PhoneWorld world;
    auto fromWatch = make<BFZMessage>();
    fromWatch->setDataItem()->setDataItemName("dulm://watch/a/1");
    fromWatch->setDataItem()->setSeqId(50);
    world.transport->messageTransportDidReceiveMessage(fromWatch, "watch");
    // Gives the received number 50 time to reach the disk. If it had not been saved, the -1
    // expected below would prove nothing.
    world.run(1s);
    auto& files = NSFileManager::defaultManager();
    const std::string path = BXRFilePaths::filePaths().libraryPathWithName("tessalinedataitems.db");
    // Overwrites the beginning of the file, where SQLite keeps its header, so that it can't be
    // opened as a database at all.
    EXPECT_TRUE(files.write(Data(std::string(8192, 'x')), path));
    EXPECT_TRUE(files.remove(path + "-wal"));  // it holds good copies of the pages

    world.expectComplaint("tessalinedataitems.db” is damaged");
    // Storage, service and transport are built again as at a launch, each from the one before. The
    // transport must not go on from 50, because the items up to that number went with the file.
    const auto storage = make<BXRPersistentDataItemStorage>();
    const auto service = make<BXRDataService>(storage);
    service->setWearableNode(world.link.node());
    const auto transport = make<BXRDataTransport>(world.outbox);
    transport->setDataService(service);
    transport->sendSyncMessage();
    EXPECT_EQ(world.outbox->take().back().message->syncStart()->receivedSeqId(), -1) << "the watch sends everything once more";
    EXPECT_TRUE(service->setDataItem(world.item("a/2", Data("x")), *world.home));
    EXPECT_EQ(paths(*storage->fetchNonDeletedDataItemsSortedBySeqId()), Texts{"a/2"});
    // The damaged file is put aside under another name, not deleted.
    EXPECT_TRUE(files.exists(path + ".damaged-1"));
}

TEST(DataItemStorage, BeginsAnewAlsoWhenItsFileIsDamagedWhileTheProgramRuns) {
    PhoneWorld world;
    auto fromWatch = make<BFZMessage>();
    fromWatch->setDataItem()->setDataItemName("dulm://watch/a/1");
    fromWatch->setDataItem()->setSeqId(50);
    world.transport->messageTransportDidReceiveMessage(fromWatch, "watch");
    world.run(2min);
    const auto receivedSeqId = [&] {
        // A new transport for each question, so that the answer comes from what has been saved and
        // not from the memory of one that is running.
        make<BXRDataTransport>(world.outbox)->sendSyncMessage();
        return world.outbox->take().back().message->syncStart()->receivedSeqId();
    };
    EXPECT_EQ(receivedSeqId(), 50);

    damageDataItems();
    world.expectComplaint("tessalinedataitems.db” is damaged");
    // The write that meets the damage fails and is not repeated by itself. A second later the same
    // call finds a new, empty store and succeeds.
    EXPECT_FALSE(world.data().setDataItem(world.item("a/2", Data("x")), *world.home));
    world.run(1s);
    EXPECT_TRUE(world.data().setDataItem(world.item("a/2", Data("x")), *world.home));
    EXPECT_EQ(receivedSeqId(), -1) << "the watch sends everything once more";
}

TEST(DataItemStorage, LosesOnlyWhatLiesOnADamagedPage) {
    constexpr size_t page = 4096;
    SimulatedWorld world;
    world.expectComplaint("is damaged");
    auto& files = NSFileManager::defaultManager();
    const std::string path = BXRFilePaths::filePaths().libraryPathWithName("tessalinedataitems.db");
    const auto fill = [](BXRPersistentDataItemStorage& storage) {
        BXRPersistentDataItemStorage::Records records;
        for (int i = 0; i < 300; ++i) {
            records.push_back(make<BXRDataItemRecord>(appKeyProtoForHomeApp()));
            records.back()->setDataItem(make<BXRDataItemInternal>(format("dulm://1/a/%d", i)));
        }
        size_t saved = 0;
        EXPECT_TRUE(storage.saveDataItemRecords(records, saved));
    };
    // The storage lives only for this statement. When the last connection closes, SQLite moves the
    // log into the database file, and the search for "a/150" in that file relies on it.
    fill(*make<BXRPersistentDataItemStorage>());
    std::string bytes = files.read(path)->string();
    // Rounds down to the start of the page: a find at 10,000 would give 10,000 / 4096 = 2, and 2 *
    // 4096 = 8192.
    const size_t damaged = bytes.find("a/150") / page * page;
    // A page start greater than 4096 is 8192 or more, so the first two pages are spared. The first
    // holds the file's header and schema, without which nothing could be rescued.
    ASSERT_GT(damaged, page);
    EXPECT_TRUE(files.write(Data(bytes.replace(damaged, page, page, 'x')), path));
    const auto storage = make<BXRPersistentDataItemStorage>();
    // Of 300 items more than 250 must survive the loss of one page, and the storage must know that
    // some are missing.
    EXPECT_GT(storage->getNonDeletedDataItemsCount(), 250);
    EXPECT_TRUE(storage->lacksItems());
}

TEST(DataItemStorage, BeginsOnceTheDiskHasRoomForItsTable) {
    int error = ENOSPC;
    const RefusingDisk disk([&](const std::string&) { return error; });
    SimulatedWorld world;
    // Made while the disk is full, so its table can't be created yet. The same object has to make
    // up for that later, without a restart.
    const auto storage = make<BXRPersistentDataItemStorage>();
    EXPECT_FALSE(storage->clearStorage());
    error = 0;
    EXPECT_TRUE(storage->clearStorage());
}

TEST(DataItemStorage, IsReadAlsoWhereNothingCanBeWritten) {
    int error = 0;
    const RefusingDisk disk([&](const std::string&) { return error; });
    SimulatedWorld world;
    const auto write = [](BXRPersistentDataItemStorage& storage, const std::string& path) {
        const auto record = make<BXRDataItemRecord>(appKeyProtoForHomeApp());
        record->setDataItem(make<BXRDataItemInternal>("dulm://1/" + path));
        return bool(storage.saveDataItemRecord(record));
    };
    const auto count = [](BXRPersistentDataItemStorage& storage) { return storage.getNonDeletedDataItemsCount(); };
    EXPECT_TRUE(write(*make<BXRPersistentDataItemStorage>(), "a/1"));
    error = ENOSPC;
    // Opened when nothing can be written, it still has to read the one item there is. A refused
    // write leaves the count at 1, and the same object can write as soon as there is room.
    const auto onFullDisk = make<BXRPersistentDataItemStorage>();
    EXPECT_EQ(count(*onFullDisk), 1);
    EXPECT_FALSE(write(*onFullDisk, "a/2"));
    EXPECT_EQ(count(*onFullDisk), 1);
    error = 0;
    EXPECT_TRUE(write(*onFullDisk, "a/2"));
    EXPECT_EQ(count(*onFullDisk), 2);
}

TEST(DataItemStorage, SetsItsLastChangesAsideWithTheDamagedFile) {
    SimulatedWorld world;
    auto& files = NSFileManager::defaultManager();
    const std::string path = BXRFilePaths::filePaths().libraryPathWithName("tessalinedataitems.db");
    const auto before = make<BXRPersistentDataItemStorage>();
    // Moves everything into the main file and cuts the log to nothing, so that the log then holds
    // just the row inserted next. The storage stays open until the end, as closing it would move
    // that row as well.
    before->db()->executeSQL("PRAGMA wal_checkpoint(TRUNCATE)");
    before->db()->executeSQL("INSERT INTO data_items (key) VALUES ('last')");
    const Data lastChanges = *files.read(path + "-wal");
    EXPECT_TRUE(files.write(Data(std::string(files.read(path)->size(), 'x')), path));

    world.expectComplaint("tessalinedataitems.db” is damaged");
    make<BXRPersistentDataItemStorage>()->db();
    // SQLite looks for a log under its database's name with "-wal" added. Keeping that pattern for
    // the damaged copy leaves the two together, and the log must be the same byte for byte.
    EXPECT_EQ(files.read(path + ".damaged-1-wal").valueOr({}), lastChanges);
}

TEST(PersistentNode, HasItsIdAlsoWhenThatCannotBeReadForAMoment) {
    SimulatedWorld world;
    const auto idAtAStart = [] {
        const auto node = make<BXRPersistentNode>();
        node->start();
        return node->nodeId();
    };
    const std::string id = idAtAStart();
    world.run(1s);  // and all is saved
    // It lasts for half a minute.
    Process::current().background->after(30s, [none = std::make_shared<std::optional<NoDescriptors>>(std::in_place)] { none->reset(); });
    // No descriptor is free when this start begins. It must come out with the saved id and not
    // invent a new one because the file could not be read.
    EXPECT_EQ(idAtAStart(), id);
}

TEST(DataTransport, SendsAllThatIsNewAndEveryDeletion) {
    PhoneWorld world;
    std::vector<BXRDataItemInternal::Ref> items;
    Texts names;
    for (int i = 0; i < 1500; ++i) items.push_back(world.item("many/" + std::to_string(i), Data("x")));
    EXPECT_TRUE(world.data().setDataItems(items, *world.home));
    for (int i = 0; i < 1400; ++i) names.push_back(items[size_t(i)]->path());
    EXPECT_TRUE(world.data().deleteDataItemsWithAppKey(*world.home, names));
    EXPECT_TRUE(world.data().setDataItemFromTransport(world.home, world.item("dulm://watch/a/1", Data("x")), "watch", false));

    auto synchronise = [&](int64_t receivedSeqId) {
        auto start = make<BFZMessage>();
        start->syncStart()->setReceivedSeqId(receivedSeqId);
        world.transport->messageTransportDidReceiveMessage(start, "watch");
        std::vector<int64_t> numbers;
        int deleted = 0;
        for (auto& sent : world.sendAll()) {
            if (!sent.message->hasSetDataItem()) continue;
            numbers.push_back(sent.message->setDataItem()->seqId());
            deleted += sent.message->setDataItem()->deleted();
            // An item that came from the watch itself is not sent back to it.
            EXPECT_NE(sent.message->setDataItem()->dataItemName(), "dulm://watch/a/1");
        }
        EXPECT_TRUE(std::is_sorted(numbers.begin(), numbers.end())) << "or a lost link would hide some";
        return std::pair(int(numbers.size()), deleted);
    };
    // The items took the numbers up to 1500, so this watch has them all and needs every one of the
    // 1400 tombstones that followed.
    EXPECT_EQ(synchronise(1500).second, 1400);
    EXPECT_EQ(synchronise(-1).second, 0) << "who has nothing needs no tombstones";
}

TEST(DataTransport, RemembersHowFarItHasReceived) {
    PhoneWorld world;
    auto receive = [&](int64_t seqId) {
        auto message = make<BFZMessage>();
        message->setDataItem()->setDataItemName("dulm://watch/a/" + std::to_string(seqId));
        message->setDataItem()->setSeqId(seqId);
        world.transport->messageTransportDidReceiveMessage(message, "watch");
    };
    auto asked = [&](BXRDataTransport& transport) {
        transport.sendSyncMessage();
        return world.outbox->take().back().message->syncStart()->receivedSeqId();
    };
    EXPECT_EQ(asked(*world.transport), -1);
    receive(50);
    // The lower number comes later and must not pull the mark back from 50.
    receive(40);
    EXPECT_EQ(asked(*world.transport), 50);
    world.run(1s);
    EXPECT_EQ(asked(*make<BXRDataTransport>(world.outbox)), 50) << "after a restart, too";

    auto& files = NSFileManager::defaultManager();
    // Forgetting is done in memory at once but can't be saved. Two minutes with room on the disk
    // must be enough for it to be written without another call.
    files.setWriteFault([](auto&) { return ENOSPC; });
    world.transport->forgetPeers();
    files.setWriteFault(nullptr);
    world.run(2min);
    EXPECT_EQ(asked(*make<BXRDataTransport>(world.outbox)), -1) << "forgotten on the disk, too, once it has room";

    receive(51);
    EXPECT_EQ(asked(*world.transport), -1) << "it was on its way";
    // A new link makes received numbers count again. Until then, those of the peer just forgotten
    // are ignored, as 51 was.
    world.transport->onPeerConnecting();
    receive(60);
    // The number is taken as it comes, although nothing between 51 and 60 has been seen; gaps are
    // normal, since a changed item moves on to a new number.
    EXPECT_EQ(asked(*world.transport), 60) << "also when the watch has changed all that it had told before";

    // The watch's announcement that it has nothing comes first, then the forgetting. The former
    // must not leave the transport ready to count the late item 3.
    auto anew = make<BFZMessage>();
    anew->syncStart()->setReceivedSeqId(-1);
    world.transport->messageTransportDidReceiveMessage(anew, "watch");
    world.transport->forgetPeers();
    receive(3);
    EXPECT_EQ(asked(*world.transport), -1) << "also when the watch had just begun anew";
}

}  // namespace
}  // namespace dulm
