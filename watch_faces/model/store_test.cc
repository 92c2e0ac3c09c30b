/*
 * Checks the store, its packages and the watch's frame against simulated hosts and a simulated
 * clock. A StoreWorld serves an index, lets the held one expire and asks the store; the tests then
 * compare names, addresses, pictures or the number of requests. The store and the frame fetcher
 * are shared instances, so the tests that ask them make their world first. Waiting is done with
 * run, which lets delays and retries be tested to the second.
 */
#include <gmock/gmock.h>

#include "foundation/config/hosts.h"
#include "foundation/config/preference_keys.h"
#include "foundation/config/watch_locale.h"
#include "watch_faces/model/frame_image_fetcher.h"
#include "watch_faces/testing/faces_world.h"
#include "watch_link/settings/settings_manager.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::SizeIs;

struct StoreWorld : FacesWorld {
    StoreWorld() : FacesWorld(Bare) {}
    /// After the held index has expired.
    Result<BXRWatchFaceStore::Packages> askWithIndex(const std::string& json) {
        host("/dulm_ios/watchfaces/packages/index." + BXRLocale::tessalineLocalizationID() + ".json", json);
        // One second more than the twenty minutes for which an index is held; with less the store
        // would answer from the old one.
        run(1201s);
        return askStore();
    }
    BXRWatchFaceStore& store = BXRWatchFaceStore::sharedInstance();
};

std::string namesOf(const Result<BXRWatchFaceStore::Packages>& packages) {
    if (!packages) return format("%@ %ld", packages.error().domain(), packages.error().code());
    std::vector<std::string> names;
    for (const auto& package : *packages) names.push_back(package->packageName());
    return join(names, " ");
}

// An object is taken as well as an array, and members that aren't manifests are passed over. A bad
// name or a permission that needs consent costs the whole package, a wrong type in the other
// fields only that field. Broken JSON or a bare number is an error, whereas an index without a
// sound package is an empty list.
TEST(FaceStore, ShowsWhatIsSoundOfAnIndexNewestFirst) {
    StoreWorld world;
    const std::pair<const char*, const char*> cases[] = {
        {R"([{"package": "old", "updated": 1000}, {"package": "new", "updated": 2000}, {"package": "undated"}])", "new old undated"},
        {R"({"x": {"package": "a.b_C9", "permissions": ["brisken.permission.WAKE_LOCK"]}, "y": 7, "z": null})", "a.b_C9"},
        {R"([{"package": "nosy", "permissions": ["brisken.permission.WAKE_LOCK", "brisken.permission.CAMERA"]}])", ""},
        {R"([{"package": "../a"}, {"package": "a b"}, {"package": ""}, {"package": 5}, {"label": "nameless"}, ["package"]])", ""},
        {R"([{"package": "odd", "label": 5, "permissions": "all", "gallery": {}, "icon": [], "updated": {}}])", "odd"},
        {"[{", "kBXEWatchFaceStoreErrorDomain 0"},
        {"7", "kBXEWatchFaceStoreErrorDomain 0"},
    };
    for (const auto& [json, shown] : cases) {
        EXPECT_EQ(namesOf(world.askWithIndex(json)), shown) << json;
        // Expected to be false only for an index that was read and shows nothing; after an error
        // there may still be packages.
        EXPECT_EQ(world.store.mayHaveStorePackages(), *shown != 0) << json;
    }
}

TEST(FaceStore, KeepsItsIndexForTwentyMinutesAndItsPackagesForGood) {
    StoreWorld world;
    const auto kept = world.askWithIndex(R"([{"package": "a"}, {"package": "b"}])")->front();
    const size_t fetches = world.fetched("/index.").size();
    world.run(1199s);
    EXPECT_EQ(namesOf(world.askStore()), "a b");
    EXPECT_THAT(world.fetched("/index."), SizeIs(fetches));

    // A page that isn't JSON leaves the store without an index, so the next ask goes to the host
    // at once and meets the 403.
    EXPECT_FALSE(world.askWithIndex("<html>"));
    EXPECT_FALSE(world.store.isWatchFaceMetaDataAvailable());
    world.hosts.get<services::WatchPackages>()->misbehave({.status = 403});
    EXPECT_EQ(namesOf(world.askStore()), "com.quemba.HTTPStatus 403");
    const auto merged = world.askWithIndex(R"([{"package": "a", "version_code": 2}, {"package": "c"}])");
    EXPECT_EQ(namesOf(merged), "a c");
    // The same object, not an equal one: the package stays across indexes and takes over the new
    // manifest, so whoever holds it sees version 2.
    EXPECT_EQ(merged->front(), kept);
    EXPECT_EQ(kept->versionNumber(), 2);
}

TEST(FaceStore, BeginsAnewWithTheVariantOfANewWatch) {
    StoreWorld world;
    const auto before = world.askStore()->front();
    world.hosts.get<services::StaticFiles>()->put("/dulm_ios/oem_customizations/Simulated_watch.json",
                                                  R"({"watchface_store_variant": "gold"})");
    make<BXEWatchFacesReplacement>()->clearWatchFaceStore();
    world.run(5s);
    EXPECT_THAT(world.fetched("/index.").back(), EndsWith("/packages/index.gold." + BXRLocale::tessalineLocalizationID() + ".json"));
    EXPECT_NE(world.store.getHostedWatchFaceMetaDataIfAvailable()->front(), before);
}

TEST(FaceStore, HasTheVariantOfAWatchThatTellsItsNameLate) {
    StoreWorld world;
    ASSERT_TRUE(world.askStore());
    world.hosts.get<services::StaticFiles>()->put("/dulm_ios/oem_customizations/Golden_watch.json",
                                                  R"({"watchface_store_variant": "gold"})");
    world.host("/dulm_ios/watchfaces/packages/index.gold." + BXRLocale::tessalineLocalizationID() + ".json", R"([{"package": "golden"}])");
    // Neither a clearing nor an expiry comes in between; the new name alone has to lead to the
    // gold index.
    BXRSettingsManager::sharedInstance().setPairedDeviceDisplayName("Golden watch");
    EXPECT_EQ(namesOf(world.askStore()), "golden");
}

TEST(FaceStore, TakesNoLateIndexOfTheFormerWatch) {
    StoreWorld world;
    const std::string language = BXRLocale::tessalineLocalizationID();
    world.host("/dulm_ios/watchfaces/packages/index.gold." + language + ".json", R"([{"package": "golden"}])");
    world.run(1201s);
    // Holds back only the plain index: the gold one has another path, as its variant stands before
    // the language.
    world.hosts.get<services::WatchPackages>()->misbehave(
        {.kind = services::Fault::Delay, .delay = 20s, .path = "/dulm_ios/watchfaces/packages/index." + language});
    std::string answer;
    world.store.fetchHostedWatchFaceMetaDataWithCompletionHandler([&](const auto& packages) { answer = namesOf(packages); });
    world.run(5s);
    world.hosts.get<services::StaticFiles>()->put("/dulm_ios/oem_customizations/Simulated_watch.json",
                                                  R"({"watchface_store_variant": "gold"})");
    world.store.clearState();
    // Long enough for the index delayed by twenty seconds to arrive and be ignored. Were it
    // reported as well, it would overwrite the answer.
    world.run(1min);
    EXPECT_EQ(answer, "golden");
    EXPECT_EQ(namesOf(world.askStore()), "golden");
}

// A name is escaped byte by byte: é gives %C3%A9 and a percent sign %25, so %2e stays text instead
// of turning into a dot. A name that climbs out of the folder gets no address at all.
TEST(HostedFiles, AreNotLedElsewhereByTheNamesThatAWatchGives) {
    const std::pair<const char*, const char*> cases[] = {
        {"Ré?x#100%", "/dulm_ios/watchfaces/frames/R%C3%A9%3Fx%23100%25.9.png"},
        {"%2e%2e\\x", "/dulm_ios/watchfaces/frames/%252e%252e%5Cx.9.png"},
        {"../../x", ""},
    };
    for (const auto& [name, path] : cases) {
        const std::string address = BXRWatchFaceFrameImageFetcher::frameImageUrlForDeviceName(name).absoluteString();
        EXPECT_EQ(address, *path ? hosts::https(hosts::staticFiles, path) : "");
    }
}

TEST(FacePackage, ReadsItsManifest) {
    StoreWorld world;
    const auto package = world
                             .askWithIndex(R"([{"package": "p", "updated": 86400000, "developer_url": "", "icon": "p.png",
        "banner": "https://s.test/dulm_ios/b.png?x=/dulm_ios/",
        "gallery": ["https://s.test/dulm_ios/dev/1.png", "https://s.test/x/dulm_ios/2.png", "file:///etc/passwd", "no address", 3]}])")
                             ->front();
    // The manifest counts in milliseconds: 86400000 of them are 86400 seconds, one day.
    EXPECT_EQ(package->lastUpdated(), Date::since1970(86400));
    EXPECT_FALSE(package->developerWebsite());
    EXPECT_THAT(package->previewImageURL().absoluteString(), EndsWith(".test/dulm_ios/watchfaces/previews/p.png"));
    // The setting is read when an address is asked for, so a package made before the change moves
    // as well.
    NSUserDefaults::standardUserDefaults().setObject(true, kJEUPrefDebugUseDevWatchfaceStore);
    EXPECT_THAT(package->previewImageURL().absoluteString(), EndsWith(".test/dulm_ios/dev/watchfaces/previews/p.png"));
    EXPECT_EQ(package->bannerURL().absoluteString(), "https://s.test/dulm_ios/dev/b.png?x=/dulm_ios/");
    // An address already under dev isn't changed twice, and one with the folder further down isn't
    // changed at all. The file address, the plain text and the number are dropped.
    EXPECT_THAT(package->galleryURLs(), ElementsAre("https://s.test/dulm_ios/dev/1.png", "https://s.test/x/dulm_ios/2.png"));
}

TEST(FacePackage, IsGreyUntilItsPreviewHasComeOnce) {
    StoreWorld world;
    const auto package = world.askWithIndex(R"([{"package": "p", "icon": "p.png"}])")->front();
    std::vector<bool> placeholders;
    const auto screen = make<NSObject>();
    package->previewImageStream().subscribe(screen.get(), [&](const auto& preview) { placeholders.push_back(preview->placeholder()); });
    world.run(10s);
    EXPECT_EQ(package->previewImage()->image()->bitmap()->at(99, 99), 0xffd6d6d6);

    world.host("/dulm_ios/watchfaces/previews/p.png", UIImage(std::make_shared<Bitmap>(3000, 4000)).pngRepresentation()->string());
    ASSERT_TRUE(world.askStore());
    world.run(10s);
    EXPECT_THAT(placeholders, ElementsAre(true, false));
    EXPECT_THAT(world.libraryFiles("WATCHFACE_p"), SizeIs(1));
    // Without an icon there is nothing to fetch, so the picture must come from the file kept for
    // p.
    const auto next = make<BXRWatchFacePackage>(Dictionary{{"package", "p"}});
    world.run(1s);
    // 80 points at two pixels each make 160. The height of 4000 shrinks to that by a factor of 25,
    // and the width of 3000 becomes 120.
    EXPECT_EQ(next->previewImage()->image()->size(), (CGSize{120, 160})) << "as large as the screens show it";

    ASSERT_TRUE(world.askWithIndex(R"([{"package": "q"}])"));
    EXPECT_THAT(world.libraryFiles("WATCHFACE_p"), SizeIs(0));
}

TEST(FacePackage, ShowsThePictureOfItsNewestVersionAlsoWhenAnOlderOneWasStillOnItsWay) {
    StoreWorld world;
    const std::string previews = BXRWatchFaceStore::previewsURL().absoluteString();
    for (const int version : {1, 2}) {
        const std::string png = UIImage(std::make_shared<Bitmap>(version, version)).pngRepresentation()->string();
        world.network->on(previews + std::to_string(version) + ".png", always({.body = png, .delay = version == 1 ? 10s : 1s}));
    }
    const auto package = make<BXRWatchFacePackage>(Dictionary{{"package", "p"}, {"icon", "1.png"}});
    world.run(5s);
    package->setManifest(Dictionary{{"package", "p"}, {"icon", "2.png"}});
    // The first picture comes after 10 s, no longer matches the address and is dropped; only then
    // is the second fetched, which takes 1 s more.
    world.run(20s);
    EXPECT_EQ(package->previewImage()->image()->size(), (CGSize{2, 2}));
}

struct FrameEar : NSObject, BXEWatchFaceFrameImageListener {
    void watchFaceFrameImageDidChange() override { ++changes; }
    int changes = 0;
};

TEST(WatchFrame, ComesFromTheHostAndNextTimeFromItsFile) {
    StoreWorld world;
    auto& frames = BXRWatchFaceFrameImageFetcher::sharedInstance();
    EXPECT_FALSE(frames.currentFrameImageForSize({100, 115}));
    world.run(5s);
    EXPECT_EQ(frames.unstretchedSizeOfCurrentFrameImage(), (CGSize{200, 230}));
    const auto small = frames.currentFrameImageForSize({100, 115});
    EXPECT_EQ(small->contentArea(), CGRect(10, 17.5, 80, 80));
    EXPECT_EQ(frames.currentFrameImageForSize({100, 115}), small);
    const auto large = frames.currentFrameImageForSize({200, 230});
    EXPECT_NE(large, small);

    const auto ear = make<FrameEar>();
    frames.addFrameImageListener(ear);
    frames.clearCachedFrameImage();
    EXPECT_EQ(ear->changes, 2);  // gone, and back from the file
    const auto fromFile = frames.currentFrameImageForSize({200, 230});
    EXPECT_TRUE(fromFile);
    world.run(5s);
    // The file only bridges the wait: the host is asked again, and its answer replaces the image.
    EXPECT_EQ(ear->changes, 3);
    EXPECT_NE(frames.currentFrameImageForSize({200, 230}), fromFile);
}

TEST(WatchFrame, IsAskedForEveryTenSecondsUntilTheHostHasNone) {
    StoreWorld world;
    BXRSettingsManager::sharedInstance().setPairedDeviceInternalName(std::nullopt);
    world.hosts.get<services::WatchPackages>()->misbehave({.times = 2, .status = 403, .path = "/dulm_ios/watchfaces/frames/"});
    // Asks once a second, as a grid does that is laid out again and again.
    const auto layOutFor = [&](int seconds) {
        for (int i = 0; i < seconds; ++i) {
            BXRWatchFaceFrameImageFetcher::sharedInstance().fetchFrameImageIfReady();
            world.run(1s);
        }
        return world.fetched("/frames/Simulated_watch.9.png").size();
    };
    // Nine asks make one request and eighteen make two, both answered with 403. The third finds
    // that the host has no such picture, and the other asks of that minute cause no request.
    EXPECT_EQ(layOutFor(9), 1u);
    EXPECT_EQ(layOutFor(9), 2u);
    EXPECT_EQ(layOutFor(60), 3u);
    make<BXEWatchFacesReplacement>()->clearCachedFrameImage();
    EXPECT_EQ(layOutFor(20), 4u);
    BXRSettingsManager::sharedInstance().setPairedDeviceInternalName("reef");
    layOutFor(20);
    EXPECT_THAT(world.fetched("/frames/reef.9.png"), SizeIs(1));
}

}  // namespace
}  // namespace dulm
