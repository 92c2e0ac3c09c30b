/*
 * Checks the code for pictures, from addresses and bundle files to fetching, fitting and network
 * images, against a simulated device, file system and scripted server. Time is moved on by
 * world.run(), so a test says how long a fetch has had. Results are compared as short texts:
 * outcome() turns a picture into its size or an error into its code, and the NetworkImage fixture
 * collects notifications in the order they come. servePictures() supplies the answers for the
 * tests that use the network.
 */
#include <gmock/gmock.h>

#include <cfloat>
#include <filesystem>

#include "foundation/config/hosts.h"
#include "foundation/logging/testing/recorded_log.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/device.h"
#include "platform/system/notification_center.h"
#include "platform/url/testing/scripted_server.h"
#include "platform_utils/images/image_download.h"
#include "platform_utils/images/image_service_url.h"
#include "platform_utils/images/network_image.h"
#include "platform_utils/images/network_image_fetcher.h"
#include "platform_utils/images/resource_loader.h"

namespace dulm {
namespace {

using Texts = std::vector<std::string>;

NSURL url(const std::string& text) { return NSURL::fromString(text); }
NSURL onServer(const std::string& name) { return url("https://pictures.test/" + name); }
std::string png(int width, int height) { return UIImage(std::make_shared<Bitmap>(width, height)).pngRepresentation()->string(); }
// Sizes are in points, so 18 pixels at scale 2 read "9x9"; a null picture without an error reads
// "0".
std::string outcome(const std::shared_ptr<UIImage>& image, const NSError& error = {}) {
    return image ? format("%gx%g", image->size().width, image->size().height) : std::to_string(error.code());
}

// Addresses

TEST(ImageServiceURL, ReadsAndReplacesOptionsInBothForms) {
    // Each row has a path, the options read from it and the path once 150.2 is asked for, which
    // rounds up to 151. The last two rows show that "public" counts as one of the four segments
    // when options are replaced, and that seven segments are too many for the older form.
    const std::tuple<std::string, std::optional<std::string>, std::string> cases[] = {
        {"abc", std::nullopt, "abc=s151"},
        {"abc=", "", "abc=s151"},
        {"abc=s100-p", "s100-p", "abc=s151"},
        {"abc?x=1", "1", "abc?x=s151"},
        {"a/b/c/d", std::nullopt, "a/b/c/d/s151/"},
        {"a/b/c/d/s100/", "s100", "a/b/c/d/s151/"},
        {"a/b/c/d/p%20q.jpg?sz=9", std::nullopt, "a/b/c/d/s151/p%20q.jpg?sz=9"},
        {"a/b/c/d/s100/photo.jpg", "s100", "a/b/c/d/s151/photo.jpg"},
        {"image/a/b/c/d/s100/photo.jpg", "s100", "image/a/b/c/d/s151/photo.jpg"},
        {"public/a/b/c/d/photo.jpg", "d", "public/a/b/c/s151/photo.jpg"},
        {"a/b/c/d/e/f/g", std::nullopt, "a/b/c/d/e/f/g=s151"},
    };
    for (auto& [path, options, changed] : cases) {
        EXPECT_EQ(DOKUArgumentsString(url("web://h/" + path)), options) << path;
        EXPECT_EQ(DOKUURLRequestingMaxSize(url("web://h/" + path), 150.2).absoluteString(), "web://h/" + changed);
    }
    // Taken for the older form, as 7 - 4 - 1 is 2, but writing counts 3 extra segments and gives
    // no address.
    EXPECT_FALSE(DOKUURLRequestingMaxSize(url("web://h/public/a/b/c/d/s100/photo.jpg"), 1));
    EXPECT_EQ(DOKUURLRequestingCenteredCropToDimensions(url("web://h/a=s1"), {48, 5000}), url("web://h/a=w48-h3200-c-nu"));
    EXPECT_EQ(DOKUURLWithArguments(url("web://h/a=s1"), {}), url("web://h/a"));
    EXPECT_EQ(maximumDOKUImageSize(url("web://h/a=w200-h100-s150-sw5")), (CGSize{150, 100}));
    EXPECT_EQ(maximumDOKUImageSize(url("web://h/a=p-s")), (CGSize{DBL_MAX, DBL_MAX}));
}

TEST(ImageServiceURL, KnowsOnlyTheServicesOwnHosts) {
    const std::string host = hosts::content;
    for (auto& ours : {"https://" + host + "/a", "//p3." + host + "/a"}) EXPECT_TRUE(isDOKUUrl(url(ours))) << ours;
    // In turn: a longer host, a host without the dot in between, the name in a query only, and a
    // scheme other than http or https.
    for (auto& other :
         {"https://" + host + ".evil.test/a", "https://x" + host + "/a", "https://evil.test/?//" + host + "/", "ftp://" + host + "/"})
        EXPECT_FALSE(isDOKUUrl(url(other))) << other;
}

// Resources

struct ResourceLoading : testing::Test {
    SimulatedWorld world;
    NSFileManager& files = NSFileManager::defaultManager();
    // Relies on files being declared above. The assignment points the main bundle at a temporary
    // folder, where a loader then looks for Test.bundle.
    const std::string bundle = (NSBundle::mainBundle().resourcePath = files.temporaryFolder()) + "/Test.bundle";

    void put(const std::string& name, const std::string& bytes = png(18, 18)) {
        ASSERT_TRUE(files.makeFolder(parentOfPath(bundle + "/" + name)));
        ASSERT_TRUE(files.write(Data(bytes), bundle + "/" + name));
    }
};

TEST_F(ResourceLoading, PrefersFinerPicturesAndThenTheDevicesOwn) {
    // From the first choice to the last at a scale above 2. The loop further down removes the file
    // just found, so each round must come upon the next name.
    const Texts order{"Pa@3x.png", "Pa_3x.png", "Pa@2x.png", "Pa_2x.png", "a@3x.png", "a@2x.png", "a_2x.png", "Pa.png", "a.png"};
    for (auto& name : order) put(name);
    const auto found = [&](double scale) {
        UIDevice::current().screenScale = scale;
        return lastPathComponent(make<VRNResourceLoader>(0, "Test.bundle", "P", "T")->pathOfImageNamed("a.png").value_or("none"));
    };
    EXPECT_EQ(found(1), "Pa.png");
    EXPECT_EQ(found(2), "Pa@2x.png");
    UIDevice::current().idiom = UIDevice::Pad;
    EXPECT_EQ(found(2), "a@2x.png");
    UIDevice::current().idiom = UIDevice::Phone;
    for (auto& name : order) {
        EXPECT_EQ(found(2.6), name);
        ASSERT_TRUE(files.remove(bundle + "/" + name));
    }
    put("sub/a.png");
    EXPECT_FALSE(make<VRNResourceLoader>("Test.bundle")->imageNamed("sub/a.png"));
}

TEST_F(ResourceLoading, FindsPicturesAlsoWhenTheirFolderCouldNotBeListed) {
    UIDevice::current().screenScale = 2;
    const auto loader = make<VRNResourceLoader>("Test.bundle");
    // The folder comes into being only now, after the loader was made, so the loader has to find
    // the file without a listing made at the start.
    put("a@2x.png");
    EXPECT_EQ(outcome(loader->imageNamed("a.png")), "9x9");
    EXPECT_FALSE(loader->imageNamed("b.png"));
}

TEST_F(ResourceLoading, TakesTheScaleFromTheNameAndKeepsWhatItLoaded) {
    for (const char* name : {"icon_2x.png", "big_9x.png", "box.png"}) put(name);
    put("broken.png", png(18, 18).substr(0, 40));
    const auto loader = VRNResourceLoader::sharedLoaderForBundleNamed("Test.bundle");
    EXPECT_EQ(outcome(loader->imageNamed("icon.png")), "9x9");
    EXPECT_EQ(outcome(loader->imageNamed("big_9x.png")), "2x2");
    EXPECT_FALSE(loader->imageNamed("broken.png"));
    // With false the loader doesn't keep the picture, so the next request yields another object;
    // but once one is kept, even a request with false returns it.
    const auto once = loader->imageNamed("box.png", false), kept = VRNResourceLoader::imageNamedInBundle("box.png", "Test.bundle");
    EXPECT_EQ(outcome(once), "18x18");
    EXPECT_NE(once, kept);
    EXPECT_EQ(loader->imageNamed("box.png", false), kept);
}

TEST_F(ResourceLoading, ThingsOfOneNameAreNotMistakenForEachOther) {
    const auto log = RecordedLog::install();
    put("a.png");
    put("one/a.png.js", "1");
    put("two/a.png.js", "2");
    const auto loader = make<VRNResourceLoader>(5, "Test.bundle");
    const auto text = [&](const char* folder) {
        return loader->contentsOfFileNamed("a.png", "js", folder, *loader->bundleWithName("Test.bundle"));
    };
    EXPECT_TRUE(loader->imageNamed("a.png"));
    EXPECT_EQ(text("one"), "1");
    EXPECT_EQ(text("two"), "2");
    // The old text still comes back, so contents are kept after the first reading, apart for each
    // folder.
    put("two/a.png.js", "changed");
    EXPECT_EQ(text("two"), "2");
    EXPECT_TRUE(loader->imageNamed("a.png"));
    EXPECT_FALSE(text("three"));
    EXPECT_THAT(log->lines(), testing::ElementsAre(testing::StartsWith("E Unable to load contents of file a.png: ")));
}

TEST_F(ResourceLoading, ServesTheSearchBundle) {
    put("../Search.bundle/wuk-iphone-back@2x.png");
    setupSearchBundleLoader(shared<VRNResourceLoaders>());
    ASSERT_TRUE(searchImageNamed("back.png"));
    EXPECT_EQ(searchImageNamed("back.png"), VRNResourceLoader::imageNamedInBundle("back.png", "Search.bundle"));
}

// The network

ScriptedServer& servePictures() {
    auto& server = ScriptedServer::install();
    const auto serve = [&](const char* name, ServerAnswer answer) {
        // Answers also cover addresses that go on behind the name, which is why the tests can ask
        // for "small.png" or "slow1".
        server.on(onServer(name).absoluteString(), [answer](auto&) { return answer; });
    };
    serve("good", {.body = png(800, 400)});
    serve("small", {.body = png(4, 2)});
    serve("thin", {.body = png(800, 2)});
    serve("slow", {.body = png(4, 2), .delay = 5s});
    serve("padded", {.body = png(4, 2) + "\n"});
    serve("cut", {.body = png(800, 400).substr(0, 60)});
    serve("gone", {.status = 404, .body = png(4, 2)});
    // Its stated size is 33 MiB, 1 above the limit, while the string itself stays near 1 MiB.
    serve("huge", {.body = png(4, 2) + std::string(1 << 20, 'x'), .bodySize = largestImageDownloadInBytes + (1 << 20)});
    return server;
}

struct Owner : NSObject {
    // Fails the test if the last reference to an owner is dropped on another thread than the main
    // one.
    ~Owner() override { EXPECT_TRUE(isMainThread()); }
};

struct ImageFetching : testing::Test {
    SimulatedWorld world;
    ScriptedServer& server = servePictures();
    const std::shared_ptr<VRNNetworkImageFetcher> fetcher = make<VRNNetworkImageFetcher>("pictures");
    Texts outcomes;

    void fetch(const std::string& name, std::shared_ptr<NSObject> owner = nullptr) {
        fetcher->fetchImageURL(onServer(name), std::move(owner),
                               [this](auto& image, auto& error) { outcomes.push_back(outcome(image, error)); });
    }
};

TEST(ImageFetchingAfterRelaunch, ComesFromTheDisk) {
    const std::string home = makeTemporaryFolder();
    // The home folder outlives both worlds: the first round asks the server once, the second gets
    // the same picture with no request at all.
    for (const size_t requests : {1, 0}) {
        SimulatedWorld world;
        NSFileManager::defaultManager().setHomeFolder(home);
        auto& server = servePictures();
        std::string got;
        make<VRNNetworkImageFetcher>("pictures")->fetchImageURL(onServer("good"), nullptr, [&](auto& image, auto& error) {
            got = outcome(image, error);
        });
        world.run(20s);
        EXPECT_EQ(got, "800x400");
        EXPECT_EQ(server.heard().size(), requests);
    }
    std::filesystem::remove_all(home);
}

TEST_F(ImageFetching, WhatIsNoWholePictureIsAnErrorAndIsNotKept) {
    fetcher->shouldValidateImageData = true;
    // Validation goes by the ending: the bytes of a PNG pass under ".JPG" but not ".jpg", and a
    // stray byte at the end matters under ".png" but not ".gif". What fails is not in the cache
    // either, which is what the length tells.
    const std::pair<const char*, const char*> cases[] = {{"small.png", "4x2"},    {"small.jpg", "-1017"}, {"small.JPG", "4x2"},
                                                         {"padded.png", "-1017"}, {"padded.gif", "4x2"},  {"cut", "-1017"},
                                                         {"gone", "404"},         {"huge", "-1017"}};
    for (auto [name, expected] : cases) {
        fetch(name);
        world.run(10s);
        EXPECT_EQ(std::exchange(outcomes, {}), Texts{expected}) << name;
        EXPECT_EQ(fetcher->cachedFetchedLengthForURL(onServer(name)) > 0, expected == std::string("4x2")) << name;
    }
    EXPECT_EQ(outcome(fetcher->cachedImageForURL(onServer("small.png"))), "4x2");
    EXPECT_EQ(fetcher->cachedFetchedLengthForURL({}), -1);
}

TEST_F(ImageFetching, AnOwnerLivesUntilItsFetchesEndOrAreCancelled) {
    auto leaving = make<Owner>(), staying = make<Owner>();
    fetch("slow1", leaving);
    fetch("slow2", staying);
    fetch("slow3");
    // From here only the fetches hold the owners, so the weak pointers tell when the fetcher lets
    // go.
    const std::weak_ptr left = std::exchange(leaving, nullptr), stayed = std::exchange(staying, nullptr);
    world.run(1s);
    fetcher->cancelAllFetchesForOwner(left.lock().get());
    // Null stands for the fetches without an owner, so slow3 ends too and slow2 alone goes on.
    fetcher->cancelAllFetchesForOwner(nullptr);
    world.run(1s);
    EXPECT_TRUE(left.expired() && !stayed.expired());
    world.run(10s);
    EXPECT_EQ(outcomes, Texts{"4x2"});
    EXPECT_TRUE(stayed.expired());
    EXPECT_EQ(fetcher->cache->allKeys(), Texts{onServer("slow2").absoluteString()});
}

TEST_F(ImageFetching, ACancelStopsWhatHasNotBegunButNotAHandlerOnItsWay) {
    // Holding the fetcher's queue keeps the fetch from beginning before the cancel arrives, so the
    // server hears nothing.
    VRNNetworkImageFetcher::dispatchSync([&] {
        fetch("small");
        fetcher->cancelAllFetchesForOwner(nullptr);
    });
    world.run(1s);
    EXPECT_TRUE(server.heard().empty());

    // With the bytes in the cache the result is ready while the main thread is blocked. Its
    // handler is then already waiting for the main loop, and the cancel doesn't take it back.
    fetcher->cache->storeCachedData(Data(png(4, 2)), onServer("small").absoluteString());
    fetch("small");
    Semaphore().wait(1s);  // the main loop stands still
    fetcher->cancelAllFetchesForOwner(nullptr);
    world.run(1s);
    EXPECT_EQ(outcomes, Texts{"4x2"});
}

TEST(ImageFetchingRaces, HandlersComeOnTheAskingThreadAtMostOnce) {
    for (int seed = 0; seed < seeds(60); ++seed) {
        SimulatedWorld world(seed);
        servePictures();
        const auto fetcher = make<VRNNetworkImageFetcher>();
        const auto owner = make<Owner>();
        int calls[2] = {};
        Thread::launch("asker", [&] {
            for (int i : {0, 1}) {
                fetcher->fetchImageURL(onServer("small"), i ? owner : nullptr, [&calls, i](auto& image, auto&) {
                    EXPECT_TRUE(image && Thread::current().name == "asker");
                    ++calls[i];
                });
            }
            // Races with the owner's fetch only: the other handler must come exactly once, the
            // owner's once or not at all.
            mainQueue()->async([&] { fetcher->cancelAllFetchesForOwner(owner.get()); });
            // The handlers come through this thread's run loop, so without running it neither
            // would be called.
            RunLoop::current().run();
        });
        world.run(10s);
        EXPECT_TRUE(calls[0] == 1 && calls[1] <= 1) << seed;
        EXPECT_EQ(owner.use_count(), 1) << seed;
        EXPECT_EQ(fetcher->fetchesInProgress(), 0u);
    }
}

TEST(ImagesForPlaces, AreNoLargerThanTheirPlaceAndKeepTheirShape) {
    // Shrunk by the smaller ratio, left alone, held at a height of 1, and refused because 5000 *
    // 4000 is 20 million pixels.
    const std::tuple<CGSize, CGSize, std::string> cases[] = {
        {{800, 400}, {240, 240}, "240x120"}, {{4, 2}, {240, 240}, "4x2"}, {{800, 1}, {80, 80}, "80x1"}, {{5000, 4000}, {240, 240}, "0"}};
    for (auto& [size, place, expected] : cases)
        EXPECT_EQ(outcome(imageForPlace(Data(png(int(size.width), int(size.height))), place)), expected);
}

struct NetworkImage : testing::Test {
    NetworkImage() {
        // No name and no object, so every notification in the center arrives here. Kept are those
        // with the prefix, shortened and with the error's code at the end, as in
        // "ThumbnailFetchDidFail404".
        NSNotificationCenter::defaultCenter().addObserver(std::nullopt, nullptr, nullptr, [this](const NSNotification& note) {
            const std::string prefix = "kVRNNetworkImage";
            if (!note.name.starts_with(prefix)) return;
            posted.push_back(note.name.substr(prefix.size()));
            if (!note.userInfo.empty()) posted.back() += std::to_string(note.userInfo.at("error").getIf<NSError>()->code());
        });
    }
    Texts postedSoon() {
        world.run(10s);
        return std::exchange(posted, {});
    }
    // Declared before world and so destroyed after it, as the observer registered there writes
    // into this list.
    Texts posted;
    SimulatedWorld world;
    ScriptedServer& server = servePictures();
};

TEST_F(NetworkImage, IsFetchedOnceAndFoundByTheNextOfTheSameSize) {
    const auto first = make<VRNCachedNetworkImage>(onServer("good"), onServer("good"));
    first->maxThumbnailSize = {60, 60};
    EXPECT_TRUE(first->fetchThumbnail());
    EXPECT_FALSE(first->fetchThumbnail());
    EXPECT_EQ(postedSoon(), Texts{"ThumbnailFetchDidSucceed"});
    EXPECT_EQ(VRNCachedNetworkImage::defaultCacheProvider()->cache()->allKeys(), Texts{"https://pictures.test/good;60.000000;60.000000"});
    EXPECT_FALSE(first->fullImage() || first->rawImageData());
    EXPECT_TRUE(first->fetchFullImage());
    postedSoon();

    const auto second = first->copy();
    // False, as nothing is fetched, yet success is announced later: even work queued after this
    // call runs first.
    EXPECT_FALSE(second->fetchFullImage());
    mainQueue()->async([&] { posted.push_back("other work"); });
    EXPECT_EQ(postedSoon(), (Texts{"other work", "FullImageFetchDidSucceed"}));
    EXPECT_EQ(second->rawImageData(), Data(png(800, 400)));
    EXPECT_FALSE(make<VRNNetworkImage>(onServer("good"), NSURL())->fullImage());
}

TEST_F(NetworkImage, IsScaledDownButNeverUp) {
    // 800 pixels are 400 points here, so 1000 changes nothing, nor does a limit with a side of 0.
    // The thin one would shrink to a quarter of a point in height and is held at 1.
    const std::tuple<const char*, CGSize, const char*> cases[] = {
        {"good", {100, 100}, "100x50"}, {"good", {1000, 1000}, "400x200"}, {"good", {100, 0}, "400x200"}, {"thin", {100, 100}, "100x1"}};
    for (const bool isTransparent : {false, true}) {
        for (auto [name, size, expected] : cases) {
            const auto picture = make<VRNNetworkImage>(onServer(name), NSURL());
            picture->maxFullimageSize = size;
            picture->allowTransparentResize = isTransparent;
            picture->fetchFullImage();
            EXPECT_EQ(postedSoon(), Texts{"FullImageFetchDidSucceed"});
            EXPECT_EQ(outcome(picture->fullImage()), expected);
            // The blank picture's pixel turns opaque black only where it was redrawn smaller
            // without transparency; otherwise it stays 0.
            EXPECT_EQ(picture->fullImage()->bitmap()->at(0, 0), !isTransparent && size == CGSize({100, 100}) ? 0xff000000 : 0);
        }
    }
}

TEST_F(NetworkImage, TellsWhyItFailsAndTriesAgainOnlyWhenItMay) {
    auto picture = make<VRNNetworkImage>(onServer("cut"), NSURL());
    picture->loadImageImmediately = true;
    // There is no thumbnail address, so this fails inside the call, with -3002, and doesn't wait
    // for the main loop.
    EXPECT_FALSE(picture->fetchThumbnail());
    EXPECT_EQ(posted.size(), 1u);
    picture->fetchFullImage();
    world.run(1s);
    // The cut picture failed with -3001; asking again gives -3003 until retries are allowed.
    EXPECT_FALSE(picture->fetchFullImage());
    picture->allowFetchRetriesForFailures = true;
    EXPECT_TRUE(picture->fetchFullImage());
    EXPECT_EQ(postedSoon(), (Texts{"ThumbnailFetchDidFail-3002", "FullImageFetchDidFail-3001", "FullImageFetchDidFail-3003",
                                   "FullImageFetchDidFail-3001"}));

    picture = make<VRNNetworkImage>(onServer("slow"), onServer("gone"));
    picture->fetchFullImage();
    picture->fetchThumbnail();
    world.run(1s);
    // The 404 has been announced by now. The full image takes 5 seconds, and with its object gone
    // nothing is posted for it.
    picture = nullptr;
    EXPECT_EQ(postedSoon(), Texts{"ThumbnailFetchDidFail404"});
}

TEST_F(NetworkImage, GoesBySecureAddresses) {
    // Only port 80 after the host is dropped: the 80 in a path, a password or an IPv6 address
    // stays, and port 8080 or another scheme leaves the address as it was.
    const std::pair<const char*, const char*> cases[] = {{"HTTP://h:80/a:80", "https://h/a:80"},
                                                         {"http://u:80@[2001:db8::80]:80?q", "https://u:80@[2001:db8::80]?q"},
                                                         {"//h/a", "https://h/a"},
                                                         {"http://h:8080/", "http://h:8080/"},
                                                         {"ftp://h:80/", "ftp://h:80/"}};
    for (auto [given, used] : cases) EXPECT_EQ(make<VRNNetworkImage>(url(given), NSURL())->fullImageURL().absoluteString(), used);
    const auto plain = make<NSMutableURLRequest>(url("http://h/"));
    plain->properties[kVRNNetworkImageAllowInsecureRequest] = true;
    EXPECT_EQ(VRNNetworkImage::requestWithSecureURLForRequest(plain), plain);
}

TEST_F(NetworkImage, ComesBackFromAnArchive) {
    NSKeyedUnarchiver::setClass<VRNCachedNetworkImage>({"VRNCachedNetworkImage"});
    const auto picture = make<VRNCachedNetworkImage>(onServer("good"), NSURL(), onServer("page"), 7, "Title");
    const auto back = NSKeyedUnarchiver::unarchivedObject(*NSKeyedArchiver::archivedData(picture))->object<VRNNetworkImage>();
    EXPECT_TRUE(back->isEqual(*picture));
    EXPECT_FALSE(back->isEqual(*make<VRNNetworkImage>(onServer("good"), NSURL())));
    EXPECT_EQ(std::tuple(back->index(), back->title(), back->subtitle(), back->cookieStorageMethod),
              std::tuple(7, "Title", std::nullopt, -1));
    EXPECT_TRUE(back->fetchFullImage());
}

}  // namespace
}  // namespace dulm
