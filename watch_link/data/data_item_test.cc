/*
 * Checks the value types of the data layer without a database or a watch: how addresses are split
 * and joined, what counts as a difference between two items, and what survives an archive or a
 * message. The later tests start from one sample record, change or convert it, and compare the
 * outcome with a freshly built one.
 */
#include "watch_link/data/data_item.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "watch_link/data/path.h"

namespace dulm {
namespace {

using Texts = std::vector<std::string>;

TEST(DataItemPath, TakesAddressesApartAndBuildsThem) {
    struct Case {
        const char* text;
        const char *node, *app;
        Texts data;
        const char* again;
    };
    // The last column shows where building isn't the exact reverse of reading. An address that
    // ends after the app gains a slash, and `a%2Fb` is decoded before it is split, so it becomes
    // the two components `a` and `b`. The empty component between two slashes is kept.
    const Case cases[] = {
        {"dulm://abc/calendar/x/y", "abc", "calendar", {"x", "y"}, "dulm://abc/calendar/x/y"},
        {"/settings/sync_completed", "", "settings", {"sync_completed"}, "/settings/sync_completed"},
        {"dulm://abc/app", "abc", "app", {}, "dulm://abc/app/"},
        {"dulm://abc/app/a%2Fb//c", "abc", "app", {"a", "b", "", "c"}, "dulm://abc/app/a/b//c"},
    };
    for (auto& one : cases) {
        const auto path = BXRPath::pathWithString(one.text);
        ASSERT_TRUE(path) << one.text;
        EXPECT_EQ(path->nodeId(), one.node);
        EXPECT_EQ(path->app(), one.app);
        EXPECT_EQ(path->data(), one.data);
        EXPECT_EQ(path->stringValue(), one.again);
    }
    // Refused are another scheme, one in capitals, an address without an app, one without a
    // leading slash, the empty text, a bare space, an escape cut short, and an escaped byte that
    // can't occur in UTF-8.
    for (auto* wrong : {"file:///app/x", "DULM://abc/app/x", "dulm://abc", "simulator/command/x", "", "dulm://abc/a b", "dulm://abc/a%2",
                        "dulm://abc/%ff"})
        EXPECT_FALSE(BXRPath::pathWithString(wrong)) << wrong;
}

// An absent tag is written as the text `null_tag` and read back as that text, not as an absent
// one.
TEST(DataItemPath, PacksANotificationIntoOneComponent) {
    const auto built = make<BXRStreamPath>("1a", "plomvak", "peer", "com.quemba.ios.qv", 7, std::nullopt);
    EXPECT_EQ(built->stringValue(), "dulm://1a/plomvak/stream_item%3Apeer%3Acom.quemba.ios.qv%3A7%3Anull_tag");
    const auto read = BXRStreamPath::pathWithString(built->stringValue());
    ASSERT_TRUE(read);
    EXPECT_EQ(read->streamNodeId, "peer");
    EXPECT_EQ(read->streamApp, "com.quemba.ios.qv");
    EXPECT_EQ(read->streamNotificationId, 7);
    EXPECT_EQ(read->streamTag, "null_tag");
    // The number is beyond 32 bits and is held at the largest value instead of wrapping or being
    // refused. A colon inside the tag doesn't make the path invalid, while a missing field does.
    EXPECT_EQ(BXRStreamPath::pathWithString("dulm://a/b/stream_item:p:app:99999999999:red:blue")->streamNotificationId, INT32_MAX);
    for (auto* wrong : {"dulm://a/plomvak/stream_item:peer:app:12", "dulm://a/plomvak/item:peer:app:12:red", "dulm://a/plomvak"})
        EXPECT_FALSE(BXRStreamPath::pathWithString(wrong)) << wrong;
}

// Builds new objects at each call, so a test can change one record and compare it with another.
// The number needs more than 32 bits, which would show a conversion that cuts it.
BXRDataItemRecord::Ref record() {
    auto item = make<BXRDataItemInternal>("dulm://abc/calendar/x/y");
    item->setData(Data("payload"));
    item->putAssetWithKey("0", make<BXRAsset>(std::nullopt, "digest"));
    auto record = make<BXRDataItemRecord>(appKeyProtoForHomeApp());
    record->setDataItem(item);
    record->setSourceNodeId("abc");
    record->setSeqId(1'000'000'000'000);
    return record;
}

TEST(DataItem, ComparesAllThatItHolds) {
    auto changed = [](void (*change)(BXRDataItemInternal&)) {
        const auto item = record()->dataItem();
        change(*item);
        return !item->isEqual(*record()->dataItem());
    };
    // The control: with no change the two are equal, so the results below come from the changes
    // alone.
    EXPECT_FALSE(changed([](auto&) {}));
    EXPECT_TRUE(changed([](auto& item) { item.setData(std::nullopt); }));
    // The digest stays the same here; the bytes count in the comparison as well.
    EXPECT_TRUE(changed([](auto& item) { item.assetForKey("0")->setBytes(Data("b")); }));
    EXPECT_TRUE(changed([](auto& item) { item.putAssetWithKey("1", item.assetForKey("0")); }));

    const auto none = make<BXRDataItemInternal>("dulm://abc"), empty = make<BXRDataItemInternal>("dulm://abc");
    empty->setData(Data());
    EXPECT_FALSE(none->isEqual(*empty));
    EXPECT_EQ(none->description(), "[dataSz=null, path=dulm://abc]");
    EXPECT_EQ(none->relativePath(), "");
    EXPECT_EQ(record()->dataItem()->relativePath(), "calendar/x/y");
}

TEST(DataItem, ComesBackFromArchivesAndMessages) {
    SimulatedWorld world;
    // The storage's constructor makes this call elsewhere; no storage is made here.
    allowDataItemsInArchives();
    const auto stored = NSKeyedUnarchiver::unarchivedObject(*NSKeyedArchiver::archivedData(record()));
    ASSERT_TRUE(stored);
    EXPECT_TRUE(equal(stored->object<BXRDataItemRecord>(), record()));

    const auto message = BXRDataItemUtils::newPersistDataItemFromDataItemRecord(*record());
    EXPECT_TRUE(BXRDataItemUtils::newDataItemRecordFromPersistDataItem(*message)->isEqual(*record()));

    // A payload that the watch left out is an empty one; in the phone's own form it stays absent.
    const auto bare = make<BXRDataItemRecord>(appKeyProtoForHomeApp());
    bare->setDataItem(make<BXRDataItemInternal>("dulm://abc/a/b"));
    EXPECT_EQ(BXRDataItemUtils::newDataItemInternalFromSetDataItem(*BXRDataItemUtils::newSetDataItemFromDataItemRecord(*bare))->data(),
              Data());
    EXPECT_EQ(
        BXRDataItemUtils::newDataItemInternalFromPersistDataItem(*BXRDataItemUtils::newPersistDataItemFromDataItemRecord(*bare))->data(),
        std::nullopt);
}

}  // namespace
}  // namespace dulm
