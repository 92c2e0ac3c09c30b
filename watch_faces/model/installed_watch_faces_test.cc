/*
 * Checks how installed faces, wishes to activate one and the favorites follow the items that a
 * watch writes. The tests write or remove items on the watch's side, then compare what the
 * listener heard, what the shared objects report or which calls reached the watch. The listener
 * keeps one string, so a comparison also covers the order of events and the absence of others. In
 * the activation tests the simulated seconds are chosen around the one-minute limit.
 */
#include <gmock/gmock.h>

#include "watch_faces/model/favorite_watch_faces.h"
#include "watch_faces/testing/faces_world.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;

// Must equal the name in BXRWatchFaceStore::isComponentBlacklisted, or the tests would install an
// ordinary face that is heard and listed.
constexpr const char* hiddenFace =
    "com.quemba.brisken.wearable.app/com.quemba.brisken.tessaline.watchfaces.communication.dulm.CommunicationWatchFaceService";

// Each event ends with a space, so several read as one line, such as "off:p/b on:p/a ".
struct Ear : NSObject, BXEInstalledWatchFacesListener, BXEFavoriteWatchFacesListener {
    void watchFaceIsInstalled(const BXRInstalledWatchFace::Ref& face) override { heard += "+" + face->componentName() + " "; }
    void watchFaceDidUninstall(const std::string& activity, const std::string& package) override {
        heard += "-" + package + "/" + activity + " ";
    }
    void watchFaceDidDeactivate(const BXRInstalledWatchFace::Ref& face) override { heard += "off:" + face->componentName() + " "; }
    void watchFaceDidActivate(const BXRInstalledWatchFace::Ref& face) override { heard += "on:" + face->componentName() + " "; }
    void favoriteWatchFacesDidChange(const std::vector<std::string>& names) override { heard += "[" + join(names, " ") + "] "; }
    void watchFaceActivationDidFail() override { heard += "failed "; }
    // Empties the record too, so that the next check sees only later events.
    std::string take() { return std::exchange(heard, ""); }
    std::string heard;
};

/// The test plays the watch's part.
struct FaceItemsWorld : FacesWorld {
    FaceItemsWorld() : FacesWorld(Bare) {}
    // An empty title leaves its key out of the item. Installing a component again rewrites the
    // item at the same path.
    void install(const std::string& component, const std::string& title, double rank = 0) {
        watch::Bundle item;
        if (!title.empty()) item.add("KEY_WATCH_FACE_DISPLAYED_NAME", title);
        atWatch([&](auto& store) { store.write("watch_face/" + component, item.addDouble("KEY_WATCH_FACE_RANK", rank).payload()); });
    }
    // The package is fixed, so show("b") names p/b. Another item path gives the watch a second
    // record of its current face.
    void show(const std::string& activity, const std::string& item = "watch_face_current/face") {
        const Data payload =
            watch::Bundle().add("KEY_WATCH_FACE_PACKAGE", std::string("p")).add("KEY_WATCH_FACE_ACTIVITY", activity).payload();
        atWatch([&](auto& store) { store.write(item, payload); });
    }
    void remove(const std::string& path) {
        atWatch([&](auto& store) { store.remove(path); });
    }
    const std::shared_ptr<Ear> ear = make<Ear>();
};

std::vector<std::string> titles() {
    std::vector<std::string> all;
    for (const auto& face : BXRInstalledWatchFaces::sharedInstance().allInstalledWatchFaces()) all.push_back(face->title());
    return all;
}

TEST(InstalledFaces, FollowTheWatchsItems) {
    FaceItemsWorld world;
    BXRInstalledWatchFaces::sharedInstance().addListener(world.ear);
    world.install("p/a", "Zebra");
    world.install("p/b", "Apple");
    // Without a slash there is no activity, so no event is expected.
    world.install("p", "No activity");
    world.install(hiddenFace, "Hidden");
    // Rewrites the item of Zebra, hence the second "+p/a" below.
    world.install("p/a", "Yak");
    world.show("b");
    world.show("a");
    // No such face is installed: p/a is announced as off, and nothing as on.
    world.show("unknown");
    EXPECT_EQ(world.ear->take(), "+p/a +p/b +p/a on:p/b off:p/b on:p/a off:p/a ");
    EXPECT_FALSE(BXRInstalledWatchFaces::sharedInstance().installedWatchFace(hiddenFace));
    EXPECT_THAT(world.fetched("/p/b.png"), ElementsAre(EndsWith("/dulm_ios/watchfaces/previews/round/p/b.png")));

    world.show("b");
    world.killAndRestartPhone();
    auto& faces = BXRInstalledWatchFaces::sharedInstance();
    // By title, though p/a would come first by component name.
    EXPECT_THAT(titles(), ElementsAre("Apple", "Yak"));
    // p/none is left out rather than returned as null, so the first entry is p/b.
    EXPECT_TRUE(faces.installedWatchFaces({"p/none", "p/b", "p/a"}).at(0)->active());
    world.run(30s);
    world.ear->take();
    faces.addListener(world.ear);
    world.remove("watch_face/p/a");
    world.remove(std::string("watch_face/") + hiddenFace);
    EXPECT_EQ(world.ear->take(), "-p/a ");

    world.install("p/c", "Pear");
    // Two items now tell of a current face. Removing the older one must not clear p/c, which the
    // newer one names.
    world.show("c", "watch_face_current/another");
    world.remove("watch_face_current/face");
    EXPECT_TRUE(faces.installedWatchFace("p/c")->active()) << "what goes is what was shown before";
}

TEST(InstalledFaces, ShowTheWatchsOwnPictureThoughTheHostsArrivesFirst) {
    FaceItemsWorld world;
    world.air->latency = 100ms;
    const auto picture = [](int side) { return UIImage(std::make_shared<Bitmap>(side, side)).pngRepresentation()->string(); };
    world.host("/dulm_ios/watchfaces/previews/round/p/a.png", picture(10));
    world.atWatch([&](auto& store) {
        // The spaces behind the picture make the asset much bigger than the host's file, as the
        // test needs the host's picture to show first.
        store.write("watch_face/p/a", watch::Bundle().addAssetIndex("KEY_WATCH_FACE_PREVIEW", 0).payload(),
                    {{"0", Data(picture(20) + std::string(50'000, ' '))}});
    });
    const auto showsPictureOf = [](double side) {
        const auto face = BXRInstalledWatchFaces::sharedInstance().installedWatchFace("p/a");
        // The face is null until its item has crossed the link.
        return face && face->previewImage()->image()->size().width == side;
    };
    EXPECT_TRUE(world.runUntil([&] { return showsPictureOf(10); }));
    EXPECT_TRUE(world.runUntil([&] { return showsPictureOf(20); }));
}

TEST(InstalledFaces, AreActivatingUntilTheWatchNamesAFaceAnew) {
    FaceItemsWorld world;
    std::vector<std::string> calls;
    world.watchsStore->onCall = [&](const std::string& action, auto&) {
        if (action.starts_with("/watch_face")) calls.push_back(action);
    };
    for (const std::string name : {"a", "b", "c"}) world.install("p/" + name, name);
    world.show("a");
    auto& faces = BXRInstalledWatchFaces::sharedInstance();
    const auto a = faces.installedWatchFace("p/a"), b = faces.installedWatchFace("p/b");
    a->activate();
    // Replaces the wish for p/a, for which no call is expected at the watch.
    b->activate();
    world.run(50s);
    EXPECT_THAT(calls, ElementsAre("/watch_face_select/p/b"));
    EXPECT_FALSE(a->activating());
    EXPECT_TRUE(faces.installedWatchFace("p/b")->activating());  // which shows it the old item again
    // The watch names neither the face wished for nor the one it showed before, yet that settles
    // the wish for p/b.
    world.show("c");
    EXPECT_FALSE(b->activating() || b->active() || a->active());

    world.setWatchInReach(false);
    // Gives the phone time to notice the break; once it knows, activate() leaves no wish behind.
    world.run(1s);
    b->activate();
    EXPECT_FALSE(b->activating());
}

TEST(InstalledFaces, AreAskedForAgainAfterALinkThatBreaksButNotForEver) {
    FaceItemsWorld world;
    std::vector<std::string> calls;
    world.watchsStore->onCall = [&](const std::string& action, auto&) {
        if (action.starts_with("/watch_face")) calls.push_back(action);
    };
    world.install("p/a", "a");
    auto& faces = BXRInstalledWatchFaces::sharedInstance();
    faces.addListener(world.ear);
    const auto a = faces.installedWatchFace("p/a");
    world.setWatchInReach(false);
    a->activate();  // the phone doesn't know yet
    EXPECT_TRUE(a->activating());
    world.run(20s);
    EXPECT_THAT(calls, IsEmpty());
    world.setWatchInReach(true);
    // Makes 50 seconds since the wish, still within the minute. The 11 below bring it to 61, so
    // the limit counts from the wish and not from the call after the reconnection.
    world.run(30s);
    EXPECT_THAT(calls, ElementsAre("/watch_face_select/p/a"));
    EXPECT_TRUE(a->activating());
    world.run(11s);
    EXPECT_FALSE(a->activating());
    EXPECT_EQ(world.ear->take(), "failed ");
}

TEST(InstalledFaces, AreAskedForAgainThoughTheWatchHasOnlyAnsweredAnEarlierChoice) {
    FaceItemsWorld world;
    std::vector<std::string> calls;
    world.watchsStore->onCall = [&](const std::string& action, auto&) {
        if (action.starts_with("/watch_face")) calls.push_back(action);
    };
    for (const std::string name : {"a", "b", "c"}) world.install("p/" + name, name);
    world.show("c");
    auto& faces = BXRInstalledWatchFaces::sharedInstance();
    faces.activate("p/a");
    world.run(1s);
    // The answer naming p/a takes 500 ms and so arrives after p/b was chosen at 300. The call for
    // p/b would need until 800, but the link breaks at 700. If the answer settled the wish for
    // p/b, nothing would be sent after the reconnection.
    world.air->latency = 500ms;
    mainQueue()->after(300ms, [&] { faces.activate("p/b"); });         // while the answer is on its way
    mainQueue()->after(700ms, [&] { world.setWatchInReach(false); });  // which arrives, but the new wish doesn't
    world.show("a");
    world.air->latency = {};
    world.setWatchInReach(true);
    world.run(30s);
    EXPECT_THAT(calls, ElementsAre("/watch_face_select/p/a", "/watch_face_select/p/b"));
    world.show("b");
    EXPECT_FALSE(faces.isActivating("p/b"));
}

TEST(FavoriteFaces, AreTheActiveOneAndTheBestRankedOnceTheWatchHasSaidAll) {
    FaceItemsWorld world;
    auto& favorites = BXRFavoriteWatchFaces::sharedInstance();
    favorites.addListener(world.ear);
    world.install("p/five", "A", 5);
    world.install("p/late", "Z", 9);
    // Ties with p/late at rank 9 and goes before it by its empty title; by component name it would
    // go after.
    world.install("p/untitled", "", 9);
    world.install("p/one", "B", 1);
    // NaN compares false with every number, which would upset a plain sort by rank. The face must
    // stay behind p/one with its rank of 1, as the last check shows.
    world.install("p/nan", "C", NAN);
    world.install(hiddenFace, "Hidden", 99);
    world.show("one");
    EXPECT_THAT(favorites.currentFavorites(), IsEmpty());
    world.atWatch([](auto& store) { store.write("settings/sync_completed", {}); });
    // The active face leads in spite of its low rank, and the two best ranked follow.
    EXPECT_EQ(world.ear->take(), "[p/one p/untitled p/late] ");

    // Rank 6 is still below 9, so the three favorites stay as they are and nothing is announced.
    world.install("p/five", "A", 6);
    world.remove("watch_face_current/face");
    EXPECT_EQ(world.ear->take(), "");
    world.remove("watch_face/p/untitled");
    EXPECT_EQ(world.ear->take(), "[p/one p/late p/five] ");
    // Starts over with no active face, so rank alone decides: 9, 6, 1. Until then p/one had kept
    // its first place.
    favorites.refresh();
    EXPECT_EQ(world.ear->take(), "[] [p/late p/five p/one] ");
}

}  // namespace
}  // namespace dulm
