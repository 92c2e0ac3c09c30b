/*
 * Drives the mirroring calls against a simulated phone, with a disk that can be told to refuse,
 * and looks at what the data store then holds. Refused writes and long lists are both finished
 * later, so the tests compare the store right after a call with the store after simulated time has
 * passed.
 */
#include "watch_link/data/mirrored_items.h"

#include <gtest/gtest.h>

#include "watch_link/testing/phone_world.h"
#include "watch_link/testing/refusing_disk.h"

namespace dulm {
namespace {

TEST(MirroredItems, WhatTheDiskRefusesFollowsUnlessSomethingNewerCame) {
    int error = 0;
    // The lambda reads `error` by reference, so each later assignment changes what the disk does
    // from then on.
    RefusingDisk disk([&](auto&) { return error; });
    PhoneWorld world;
    const auto bundle = make<BFZDataBundle>();
    const auto paths = [&] {
        std::string all;
        for (auto& record : world.data().fetchNonDeletedDataItemsSortedBySeqId()) all += record->dataItem()->relativePath() + " ";
        return all;
    };
    mirrorItems("/area/", {{"old", Data("x")}, {"kept", Data("x")}});
    mirrorItem("/a/removed", *bundle);
    EXPECT_TRUE(mirroredItemIsWritten("/a/removed"));
    error = ENOSPC;
    // Only "kept" needs nothing. Removing "old" and adding "new" are both refused.
    mirrorItems("/area/", {{"kept", Data("x")}, {"new", Data("x")}});
    removeMirroredItem("/a/removed");
    mirrorItem("/a/taken back", *bundle);
    for (const char* path : {"/a/removed", "/a/taken back"}) EXPECT_FALSE(mirroredItemIsWritten(path)) << path;
    const auto package = world.item("a/package", Data("x"));
    package->putAssetWithKey("0", make<BXRAsset>(Data("bytes"), ""));
    mirrorItem(package);
    // The store never got this item, so dropping the waiting write leaves nothing to do and the
    // path counts as written.
    removeMirroredItem("/a/taken back");
    EXPECT_TRUE(mirroredItemIsWritten("/a/taken back"));
    mirrorItems("/of the old watch/", {{"a", Data("x")}});
    mirrorItem("/of the old watch/b", *bundle);
    forgetRefusedItems("/of the old watch/");
    // Refused removals are still listed, refused additions aren't.
    EXPECT_EQ(paths(), "area/kept area/old a/removed ");
    error = 0;
    world.run(2min);
    EXPECT_EQ(paths(), "area/kept a/package area/new ");
    EXPECT_EQ(world.data().dataItemWithAppKey(*world.home, package->path(), true)->assetForKey("0")->bytes(), Data("bytes"));
}

/// Thousands of contacts, say, which are changed while they are still being written.
TEST(MirroredItems, ManyHoldTheMainThreadOnlyForAMoment) {
    PhoneWorld world;
    std::map<std::string, Data> wanted;
    for (int i = 0; i < 2000; ++i) wanted[std::to_string(i)] = Data("old");
    const auto present = [&] {
        std::map<std::string, Data> found;
        for (auto& record : world.data().fetchNonDeletedDataItemsSortedBySeqId())
            found[lastPathComponent(record->dataItem()->path())] = *record->dataItem()->data();
        return found;
    };
    mirrorItems("/area/", wanted);
    // The call returns with at most 500 of 2000 stored. The rest follow while the world runs.
    EXPECT_LE(present().size(), 500U);
    wanted.erase("1");
    wanted["1999"] = Data("new");
    mirrorItems("/area/", wanted);
    world.run(1s);
    EXPECT_EQ(present(), wanted);
}

}  // namespace
}  // namespace dulm
