// The screens of watch faces as their user meets them, with the simulated watch and store.

#include <gmock/gmock.h>

#include "analytics/gateway/network_monitor.h"
#include "foundation/config/hosts.h"
#include "foundation/config/watch_locale.h"
#include "foundation/drawing/web_colors.h"
#include "platform/base/encoding.h"
#include "platform/system/application.h"
#include "platform/ui/testing/user.h"
#include "simulator/services/face_pictures.h"
#include "ui/framework/base/pictures.h"
#include "ui/framework/base/window.h"
#include "ui/kit/core/registration.h"
#include "ui/kit/navigation/navigation_controller.h"
#include "watch_faces/screens/installation_bar.h"
#include "watch_faces/screens/installed_faces_screen.h"
#include "watch_faces/screens/item_gallery.h"
#include "watch_faces/screens/item_screen.h"
#include "watch_faces/screens/looks.h"
#include "watch_faces/testing/faces_world.h"

namespace dulm {
namespace {

using testing::ElementsAre;

constexpr const char* storeButton = "Get more watch faces";

// Builds an address at the store's host, for the rules of the network. The simulated store takes
// paths instead, and delay() adds the folder to them itself.
std::string inStore(const std::string& path) { return hosts::https(hosts::staticFiles, "/dulm_ios/watchfaces/" + path); }
NSUserDefaults& defaults() { return NSUserDefaults::standardUserDefaults(); }

// Puts a window and a user on top of the simulated watch and store of FacesWorld. Simulated time
// passes when a test runs it, so a test that wants the state right after a tap calls user.tap(),
// and one that wants the outcome calls tap(), which runs another second.
struct ScreensWorld : FacesWorld {
    ScreensWorld() {
        registerKitClasses();
        setupTessalineBundleLoader();
        // The installed faces show the way to the store only with this setting on;
        // FollowsTheMakersWishes turns it off and the button goes.
        setBxr_watchFaceStoreEnabled(defaults(), true);
    }
    template <class Screen, class... Arguments>
    std::shared_ptr<Screen> show(Arguments... arguments) {
        const auto screen = make<Screen>(arguments...);
        // The new navigation takes the place of the former, which lets go of the earlier screen
        // unless the test itself holds it. WaitsForASlowStoreAndSurvivesOneThatFails counts on
        // that.
        navigation = make<FUENavigationController>(screen, makersNavigationStyle());
        window->setRootViewController(navigation);
        window->makeKeyAndVisible();
        run(1s);
        return screen;
    }
    auto showInstalled() { return show<BXEInstalledWatchFacesMenuViewController>(); }
    void showPage(Dictionary manifest) {
        // One fixed name, by which transferOfPackage("test.face") finds the transfer behind the
        // page.
        manifest["package"] = "test.face";
        show<BXEWatchFaceStoreItemViewController>(make<BXRWatchFacePackage>(manifest));
    }
    void offer(const std::string& index) {
        host("/dulm_ios/watchfaces/packages/index." + BXRLocale::tessalineLocalizationID() + ".json", index);
        // After 21 minutes an index fetched earlier no longer counts as fresh, so the next
        // question to the store brings this one.
        run(21min);
    }
    void delay(const std::string& path, Duration delay) {
        // The path is the beginning of what is held up: "previews/Dusk-" delays Dusk-banner.png
        // but not Dusk.png.
        hosts.get<services::WatchPackages>()->misbehave(
            {.kind = services::Fault::Delay, .times = 100, .delay = delay, .path = "/dulm_ios/watchfaces/" + path});
    }
    void importCustomizations() {
        NSNotificationCenter::defaultCenter().post(kTessalineWearableSetupCompleteNotification);
        run(1s);
    }

    bool tap(const std::string& name) {
        const bool tapped = user.tap(name);
        run(1s);
        return tapped;
    }
    bool sees(const std::string& name) {
        // Looks 300 times, 100 ms apart, and once more at the end, so it waits for at most 30
        // simulated seconds. The clock has moved on by that much for whatever the test does next.
        for (int look = 0; look < 300 && !user.find(name); ++look) run(100ms);
        return user.find(name) != nullptr;
    }
    // A name that isn't found gives an empty rectangle, so a comparison with 0 would hold for an
    // absent view too.
    CGRect placeOf(const std::string& name) const { return user.find(name) ? user.find(name)->accessibilityFrame() : CGRect(); }
    template <class View>
    std::shared_ptr<View> around(const std::string& name) const {
        // Climbs from the named element, itself included, to the nearest view of the wanted type.
        // It ends with null if the name isn't on the screen or has no such ancestor. Callers
        // follow the pointer unchecked, so the name has to be there.
        auto view = user.find(name);
        while (view && !std::dynamic_pointer_cast<View>(view)) view = view->superview();
        return std::static_pointer_cast<View>(view);
    }
    auto item(const std::string& title) const { return around<BXEWatchFaceItemButtonView>(title); }
    // The shadow marks the face that the watch shows now.
    bool isLifted(const std::string& title) const { return item(title)->layer()->shadowOpacity() > 0; }

    const std::shared_ptr<UIWindow> window = make<JEUWindow>();
    std::shared_ptr<FUENavigationController> navigation;
    User user;
};

TEST(InstalledFacesScreen, ATapSpinsUntilTheWatchShowsTheFaceAndNotWithoutAWatch) {
    ScreensWorld world;
    world.showInstalled();
    ASSERT_TRUE(world.isLifted("Classic"));
    // Unlike tap(), this doesn't run the extra second, in which the watch could already answer and
    // stop the spinner.
    ASSERT_TRUE(world.user.tap("Digits"));
    EXPECT_TRUE(world.item("Digits")->spinner()->isAnimating());
    world.run(3s);
    EXPECT_EQ(world.watchsFaces->report()["active"], "Digits");
    EXPECT_TRUE(world.isLifted("Digits"));
    EXPECT_FALSE(world.isLifted("Classic"));
    EXPECT_EQ(world.item("Digits")->accessibilityTraits(), UIAccessibilityTraitButton | UIAccessibilityTraitSelected);
    EXPECT_EQ(world.item("Classic")->accessibilityTraits(), UIAccessibilityTraitButton);
    EXPECT_FALSE(world.item("Digits")->spinner()->isAnimating());

    world.setWatchInReach(false);
    // The lost watch needs time to be noticed. A tap then has to bring the message and no spinner,
    // since no answer would come to end it.
    world.run(30s);
    ASSERT_TRUE(world.tap("Plain"));
    EXPECT_FALSE(world.item("Plain")->spinner()->isAnimating());
    EXPECT_TRUE(world.sees("The watch isn't connected."));
    EXPECT_TRUE(world.user.canReach(storeButton));
}

TEST(InstalledFacesScreen, HasThePicturesThatCouldNotBeFetchedWhenTheWatchNamedItsFaces) {
    ScreensWorld world;
    const std::string picture = UIImage(std::make_shared<Bitmap>(10, 10)).pngRepresentation()->string();
    world.host("/dulm_ios/watchfaces/previews/round/p/a.png", picture);
    // The watch names its face while nothing can be fetched, so the face starts with the
    // placeholder. Its picture then has to come within the second that showInstalled() runs.
    world.network->failOn("https://", NSURLErrorNotConnectedToInternet);
    world.atWatch([](auto& store) { store.write("watch_face/p/a", watch::Bundle().payload()); });
    const auto face = BXRInstalledWatchFaces::sharedInstance().installedWatchFace("p/a");
    ASSERT_TRUE(face->previewImage()->placeholder());
    world.network->on("https://", [&](const ServerRequest& request) { return world.hosts.answer(request); });
    world.showInstalled();
    EXPECT_FALSE(face->previewImage()->placeholder());
}

TEST(InstalledFacesScreen, HasThePicturesForTheWatchsShapeThoughTheWatchToldThatLast) {
    ScreensWorld world;
    const auto picture = [](int side) { return UIImage(std::make_shared<Bitmap>(side, side)).pngRepresentation()->string(); };
    world.host("/dulm_ios/watchfaces/previews/square/p/a.png", picture(10));
    world.host("/dulm_ios/watchfaces/previews/round/p/a.png", picture(20));
    const auto tellShape = [&](bool isRound) {
        world.atWatch(
            [=](auto& store) { store.write("settings/home_info", watch::Bundle().addBoolean("IS_CIRCULAR", isRound).payload()); });
    };
    // The face is named while the watch counts as square, and only afterwards does the watch say
    // that it is round. The hosted pictures are 10 and 20 pixels wide, so the size at the end
    // tells which of the two folders the picture came from.
    tellShape(false);
    world.atWatch([](auto& store) { store.write("watch_face/p/a", watch::Bundle().payload()); });
    tellShape(true);
    world.showInstalled();
    EXPECT_EQ(BXRInstalledWatchFaces::sharedInstance().installedWatchFace("p/a")->previewImage()->image()->size(), (CGSize{20, 20}));
}

TEST(InstalledFacesScreen, FollowsTheMakersWishes) {
    ScreensWorld world;
    const auto screen = world.showInstalled();
    EXPECT_EQ(world.item("Digits")->backgroundColor(), bxr_colorFromRGB(0xDDDDDC, 1));
    // The list leaves the lowest 60 of the 667 points to the store button; once the button is
    // gone, further down, it has all 667.
    EXPECT_EQ(screen->collectionView()->frame().height, 667 - 60);
    EXPECT_EQ(world.around<BWLButton>(storeButton)->titleLabel()->frame().x, 16);

    setBxr_watchFaceStoreEnabled(defaults(), false);
    // A header as dark as this asks for a light status bar, which the navigation has to report
    // without being made anew.
    setColorForOEMColorName(defaults(), bxr_colorFromRGB(0x000033, 1), "header_background_color");
    setColorForOEMColorName(defaults(), bxr_colorFromRGB(0xFF0000, 1), "watchface_tile_background_color");
    world.importCustomizations();
    EXPECT_FALSE(world.user.find(storeButton));
    EXPECT_EQ(screen->collectionView()->frame().height, 667);
    EXPECT_EQ(world.item("Digits")->backgroundColor(), bxr_colorFromRGB(0xFF0000, 1));
    EXPECT_EQ(world.navigation->preferredStatusBarStyle(), UIStatusBarStyleLightContent);
}

TEST(InstalledFacesScreen, ItsItemsGrowWhenTheWatchsFrameArrives) {
    for (const bool isCutOff : {false, true}) {
        ScreensWorld world;
        world.delay("frames/", 10s);
        if (isCutOff) {
            world.network->failOn(inStore("frames/"), NSURLErrorNotConnectedToInternet);
            // With no frame kept from before, the screen has to fetch one, and that fails until
            // the rule below lets it through.
            BXRWatchFaceFrameImageFetcher::sharedInstance().clearCachedFrameImage();
        }
        world.showInstalled();
        // Until the frame is there an item is 132 points high with a picture 72 wide. With the
        // frame it grows to 144, and the picture shrinks to about 64 to fit inside.
        EXPECT_EQ(world.item("Digits")->bounds().height, 132);
        EXPECT_EQ(world.item("Digits")->imageView()->bounds().width, 72);
        world.run(15s);
        if (isCutOff) {
            world.network->on(inStore("frames/"), [&](const ServerRequest& request) { return world.hosts.answer(request); });
            // Nothing announces that the network is back, so a retry has to come by itself within
            // these 40 s.
            world.run(40s);
        }
        EXPECT_EQ(world.item("Digits")->bounds().height, 144) << isCutOff;
        EXPECT_NEAR(world.item("Digits")->imageView()->bounds().width, 64, 1);  // its glass
    }
}

TEST(InstalledFacesScreen, LeadsToWhatTheStoreHas) {
    // An empty store has no button leading to it, a single package opens its own page at once, and
    // two packages open the grid.
    const std::pair<const char*, const char*> cases[] = {
        {"[]", nullptr},
        {R"([{"package": "a", "label": "Only"}])", "Only"},
        {R"([{"package": "a"}, {"package": "b"}])", "Get watch faces"},
    };
    for (const auto& [index, title] : cases) {
        ScreensWorld world;
        world.offer(index);
        ASSERT_TRUE(world.askStore());
        const auto screen = world.showInstalled();
        ASSERT_EQ(world.tap(storeButton), title != nullptr) << index;
        if (!title) continue;
        // Called directly, as the button is covered by now. The count of two controllers below
        // shows that it pushed nothing more.
        screen->userDidSelectStore();  // a second tap
        world.run(1s);
        ASSERT_EQ(world.navigation->viewControllers().size(), 2u);
        EXPECT_EQ(world.navigation->topViewController()->title(), title);
    }
}

TEST(InstalledFacesScreen, ShowsTheWayToAStoreThatHadNothingTheLastTime) {
    ScreensWorld world;
    world.offer("[]");
    ASSERT_TRUE(world.askStore());
    // The empty answer taken above mustn't be the last word: once the store has a package, the
    // shown screen has to bring the button within the 30 s of sees().
    world.offer(R"([{"package": "a"}])");
    world.showInstalled();
    EXPECT_TRUE(world.sees(storeButton));
}

TEST(StoreScreen, InstallsAFaceAndRemovesItOnlyWhenTheUserAgrees) {
    ScreensWorld world;
    const auto installed = world.showInstalled();
    for (const char* name : {storeButton, "Rings", "INSTALL"}) ASSERT_TRUE(world.tap(name)) << name;
    ASSERT_TRUE(world.sees("UNINSTALL"));
    // The simulated watch starts with three faces; Rings makes a fourth and goes again below. The
    // list lies covered by the store meanwhile and has to follow both changes.
    EXPECT_EQ(installed->model()->numberOfItemsInSection(0), 4u);

    // The second UNINSTALL can be tapped only if Cancel has left the face installed.
    for (const char* name : {"UNINSTALL", "Cancel", "UNINSTALL", "OK"}) ASSERT_TRUE(world.tap(name)) << name;
    ASSERT_TRUE(world.sees("INSTALL"));
    EXPECT_EQ(installed->model()->numberOfItemsInSection(0), 3u);
}

TEST(StoreScreen, WaitsForASlowStoreAndSurvivesOneThatFails) {
    for (const bool fails : {false, true}) {
        ScreensWorld world;
        // Lets the index grow old, since with a fresh one the screen wouldn't show its bar or the
        // title "Loading…".
        world.run(21min);
        world.delay("packages/index", 10s);
        if (fails) world.network->failOn(inStore("packages/index"), NSURLErrorNotConnectedToInternet);
        // Held weakly, so that only the navigation keeps this screen. With the slow store its
        // request is still unanswered when the next screen replaces it, and that request mustn't
        // keep it alive.
        const std::weak_ptr left = world.show<BXEWatchFaceStoreViewController>(std::weak_ptr<BXEWatchFaceStoreViewDelegate>());
        const auto screen = world.show<BXEWatchFaceStoreViewController>(std::weak_ptr<BXEWatchFaceStoreViewDelegate>());
        EXPECT_TRUE(left.expired());  // before its answer
        EXPECT_TRUE(world.user.find(fails ? "Try again" : "Loading…"));
        EXPECT_TRUE(world.sees(fails ? "Try again" : "Dusk"));
        // Both ways end with this title, as showLostConnection() sets it just as a good answer
        // does.
        EXPECT_EQ(screen->title(), "Get watch faces");

        // This is the store screen's own fallback, set in viewDidLoad(). After the import the grid
        // has the fallback of watchFaceScreenBackground() instead.
        EXPECT_EQ(screen->collectionView()->backgroundColor(), bxr_colorFromRGB(0xEFF0F1, 1));
        world.importCustomizations();
        EXPECT_EQ(screen->collectionView()->backgroundColor(), bxr_colorFromRGB(0xF8F8F8, 1));
    }
}

TEST(StoreScreen, SaysThatItCantReachTheStoreAndRecoversByItself) {
    for (const bool isSilent : {false, true}) {
        ScreensWorld world;
        world.run(21min);
        // The silent store holds its answer for 10 minutes, so "Try again" has to come from the
        // screen's own patience of 20 s. The other one brings it through the failed request.
        if (isSilent)
            world.delay("packages/index", 10min);
        else
            world.network->failOn(inStore("packages/index"), NSURLErrorCannotConnectToHost);
        world.showInstalled();
        ASSERT_TRUE(world.tap(storeButton));
        ASSERT_TRUE(world.sees("Try again"));
        world.run(3min);
        world.network->on(inStore("packages/index"),
                          always({.body = R"([{"package": "a", "label": "A"}, {"package": "b", "label": "B"}])"}));
        // Nobody taps "Try again" here. In the silent case the first request is held for 10
        // minutes, of which about three and a half have gone, so it is still pending when these 5
        // end, and only a new request can bring the faces.
        EXPECT_TRUE(world.runUntil([&] { return world.user.find("A") && !world.user.find("Try again"); }, 5min)) << isSilent;
    }
}

TEST(StoreScreen, ASecondTapOnAFaceInstallsNothing) {
    ScreensWorld world;
    world.showInstalled();
    ASSERT_TRUE(world.tap(storeButton) && world.sees("Harbour"));
    const CGPoint place = User::middleOf(*world.user.find("Harbour"));
    world.user.tap(place);
    world.run(500ms);
    // Half a second after the first tap the page is taking the grid's place, and this one lands on
    // whatever lies at that point. INSTALL still standing 5 s later shows that no installation
    // began.
    world.user.tap(place);
    world.run(5s);
    EXPECT_TRUE(world.user.find("INSTALL"));
}

TEST(StoreScreen, AnInstallationThatWaitsForTheWatchSaysSoAndCanBeCalledOff) {
    ScreensWorld world;
    world.showInstalled();
    for (const char* name : {storeButton, "Rings"}) ASSERT_TRUE(world.tap(name)) << name;
    world.setWatchInReach(false);
    world.run(30s);
    ASSERT_TRUE(world.tap("INSTALL"));
    ASSERT_TRUE(world.sees("Waiting for the watch"));
    // Taken before the taps, because the first one turns CANCEL back into INSTALL, and a search by
    // name would find nothing for the second.
    const CGPoint cancel = User::middleOf(*world.user.find("CANCEL"));
    for (int tap = 0; tap < 2; ++tap) world.user.tap(cancel);  // a double tap doesn't begin anew
    world.run(1s);
    ASSERT_TRUE(world.tap("INSTALL"));
    ASSERT_TRUE(world.sees("Waiting for the watch"));
    // The second attempt is still waiting and has to go on by itself once the watch is back.
    world.setWatchInReach(true);
    EXPECT_TRUE(world.sees("UNINSTALL"));
}

TEST(StoreScreen, AsksAgainWhenItIsOpenedAgain) {
    ScreensWorld world;
    world.run(21min);
    world.delay("packages/index", 10s);
    world.network->failOn(inStore("packages/index"), NSURLErrorNotConnectedToInternet);
    world.showInstalled();
    ASSERT_TRUE(world.tap(storeButton));
    EXPECT_TRUE(world.sees("Try again"));
    // Leaving ends the waiting through viewWillDisappear(). As nothing was loaded, the next
    // viewWillAppear() asks the store anew.
    ASSERT_TRUE(world.tap("Back"));
    world.network->on(inStore("packages/index"), always({.body = "[]"}));
    ASSERT_TRUE(world.tap(storeButton));
    EXPECT_TRUE(world.sees("Get watch faces"));
}

TEST(StoreScreen, GetsThePicturesThatTheNetworkHasKeptAwayWhileItShows) {
    ScreensWorld world;
    for (const char* name : {"late.png", "cafe.png"})
        world.host(std::string("/dulm_ios/watchfaces/previews/") + name, services::facePreview({}, true));
    world.offer(R"([{"package": "a", "label": "A", "icon": "late.png"}, {"package": "b", "label": "B", "icon": "missing.png"},
                    {"package": "c", "label": "C", "icon": "cafe.png"}])");
    // Pictures stay away here in three ways: the host can't be reached for late.png, a foreign
    // certificate stands before cafe.png, and the store itself has no missing.png. The first two
    // are worth another try, the last isn't.
    world.network->failOn(inStore("previews/late"), NSURLErrorCannotConnectToHost);
    world.network->showCertificate(inStore("previews/cafe"), kSecTrustResultRecoverableTrustFailure);  // a café's own
    world.show<BXEWatchFaceStoreViewController>(std::weak_ptr<BXEWatchFaceStoreViewDelegate>());
    ASSERT_TRUE(world.sees("A"));
    const auto isGrey = [&](const char* name) {
        return world.item(name)->imageView()->image() == BXRWatchFacePreviewImage::placeholderImage()->image();
    };
    // Fewer than 15 requests in this hour mean that the attempts for late.png lie more than four
    // minutes apart on average.
    world.run(1h);
    EXPECT_TRUE(isGrey("A"));
    EXPECT_LT(world.fetched("late.png").size(), 15u) << "a store that is down is left in peace";
    world.network->on(inStore("previews/late"), [&](const ServerRequest& request) { return world.hosts.answer(request); });
    world.network->showCertificate(inStore("previews/cafe"), kSecTrustResultProceed);
    // Announces the connection, since the pause before the next attempt could by now be far longer
    // than the second that follows.
    NSNotificationCenter::defaultCenter().post(kJEUNotificationNetworkConnected);
    world.run(1s);
    EXPECT_FALSE(isGrey("A"));
    EXPECT_FALSE(isGrey("C"));
    EXPECT_TRUE(isGrey("B"));
    EXPECT_EQ(world.fetched("missing.png").size(), 1u) << "the store hasn't got it";
}

TEST(FaceGridItem, ALatePreviewDoesNotLandInACellThatShowsAnotherFace) {
    ScreensWorld world;
    const auto view = make<BXEWatchFaceItemButtonView>();
    std::vector<std::shared_ptr<BXEWatchFaceItemButtonViewObject>> items;
    // One cell takes two faces in a row with no time run in between, as in a list that is scrolled
    // fast. Dusk.png arrives after the cell has moved on to missing.png, which doesn't exist, so
    // the cell has to stay grey.
    for (const char* icon : {"Dusk.png", "missing.png"}) {
        const auto package = make<BXRWatchFacePackage>(Dictionary{{"package", icon}, {"icon", icon}});
        items.push_back(make<BXEWatchFaceItemButtonViewObject>(package, BXEWatchFaceItemButtonViewObject::Delegate(), std::nullopt));
        view->prepareForReuse();
        view->updateViewWithObject(items.back());
    }
    world.run(5s);
    // Makes sure that the late picture did reach its own item; otherwise the next check would
    // prove nothing.
    ASSERT_FALSE(items[0]->previewImage()->placeholder());
    EXPECT_EQ(view->imageView()->image(), BXRWatchFacePreviewImage::placeholderImage()->image());
}

TEST(InstallationBar, SweepsWhileItDownloadsAndNoLonger) {
    ScreensWorld world;
    // The package's file can't be had, but the store says so only after 10 s, which leaves time to
    // watch the sweep.
    world.delay("packages/missing", 10s);
    world.showPage({{"bin", "missing.pkg"}, {"size", 2'000'000}});
    const auto bar = world.around<BXEWatchFaceInstallationBarView>("INSTALL");
    // Compares two positions of the presentation layer, 300 ms apart, because that layer carries
    // the animated values while the model layer keeps its own. The first 100 ms let a change just
    // made take hold.
    const auto isSweeping = [&, &layer = *bar->progressBarFilledView()->layer()] {
        world.run(100ms);
        const double before = layer.presentationLayer()->position().x;
        world.run(300ms);
        return layer.presentationLayer()->position().x != before;
    };
    // The second round shows that a failure leaves the bar fit for another download.
    for (int attempt = 0; attempt < 2; ++attempt) {
        ASSERT_TRUE(world.tap("INSTALL"));
        world.run(4s);
        EXPECT_TRUE(world.user.find("Downloading"));
        EXPECT_TRUE(isSweeping());
        // Covers the page and uncovers it again, since an animation can be dropped when its layer
        // leaves the screen.
        for (const char* name : {"READ MORE", "Close"}) ASSERT_TRUE(world.tap(name)) << name;
        EXPECT_TRUE(isSweeping());
        ASSERT_TRUE(world.sees("INSTALL"));
        EXPECT_TRUE(world.sees("The watch face can't be downloaded now."));
        EXPECT_FALSE(isSweeping());
    }

    bar->updateTransferProgress(0, BXRWatchFaceInstallationStatusPreparing);
    EXPECT_TRUE(isSweeping());
    // 37.5 percent of 2,000,000 bytes are 750,000, shown as 750 KB, and the percentage itself is
    // rounded to 38.
    bar->updateTransferProgress(37.5, BXRWatchFaceInstallationStatusTransferring);
    EXPECT_FALSE(isSweeping());
    EXPECT_TRUE(world.user.find("750 KB / 2 MB"));
    EXPECT_TRUE(world.user.find("38%"));
}

TEST(InstallationBar, TellsOfWhatHasFailedAndNotOfWhatWasCalledOff) {
    for (const bool isCalledOff : {false, true}) {
        ScreensWorld world;
        // The download succeeds, but what it brings is no package, so the bar gets as far as
        // "Installing" and the watch doesn't install it.
        world.host("/dulm_ios/watchfaces/packages/odd.pkg", "which the watch can't install");
        world.showPage({{"bin", "odd.pkg"}});
        ASSERT_TRUE(world.tap("INSTALL"));
        ASSERT_TRUE(world.sees("Installing"));
        // Calls it off at the transfer itself, found by the name that showPage() gives. The same 3
        // minutes then have to pass without the message.
        if (isCalledOff) BXRPkgInstallationTransfer::transferOfPackage("test.face")->uninstall();
        world.run(3min);
        EXPECT_TRUE(world.user.find("INSTALL"));
        EXPECT_EQ(world.user.find("The watch hasn't installed the watch face.") != nullptr, !isCalledOff);
    }
}

TEST(StoreItemScreen, TheBannerKeepsItsShapeOrTakesNoRoom) {
    // The height is the width times the picture's proportion: 375 times 352 / 720 is 183.33, which
    // becomes 183.5 in steps of half a point. The square picture at plain.test gets 375. An
    // address that leads to no picture ends at 0, and so does a data address, though it holds one.
    const std::pair<std::string, double> cases[] = {
        {inStore("previews/Dusk-banner.png"), 183.5},  // 720 by 352 pixels, 375 points wide
        {"http://plain.test/banner", 375},
        {inStore("previews/missing.png"), 0},
        {inStore("packages/index.en.json"), 0},
        {"data:image/png;base64," + base64FromBytes(services::facePreview({}, true)), 0},
        {"", 0},
    };
    for (const auto& [address, height] : cases) {
        ScreensWorld world;
        world.network->on("http://plain.test/", always({.body = services::facePreview({}, true)}));
        world.showPage({{"banner", address}, {"developer", "Studio"}});
        // The title bar stands 24 points under the banner, so its place tells the banner's height:
        // 283.5 in the first case, and 100 without a banner.
        EXPECT_EQ(world.around<BXEWatchFaceTitleBarView>("Studio")->accessibilityFrame().y, 76 + height + 24) << address.substr(0, 80);
        // Held sideways the page is 667 points wide, and a square banner of that width would be
        // higher than the screen's 375 points. So the banner's height has to be limited there.
        world.user.rotate(UIInterfaceOrientationLandscapeLeft);
        EXPECT_LE(world.around<BXEWatchFaceTitleBarView>("Studio")->accessibilityFrame().y, 250) << "the button lies below";
    }
}

TEST(StoreItemScreen, LeavesTheButtonUnderTheFingerWhenTheBannerComes) {
    ScreensWorld world;
    world.delay("previews/Dusk-", 20s);
    world.showPage({{"banner", inStore("previews/Dusk-banner.png")}});
    const CGRect button = world.placeOf("INSTALL");
    // The room is kept before the picture has arrived, and already at its final height: 76 + 183.5
    // + 24 + 52 + 24 = 359.5, where 52 is the title bar.
    EXPECT_EQ(button.y, 76 + 183.5 + 24 + 52 + 24);
    world.run(30s);
    EXPECT_EQ(world.placeOf("INSTALL"), button);
}

TEST(StoreItemScreen, GetsAllItsPicturesOnceTheConnectionIsBack) {
    ScreensWorld world;
    for (const char* name : {"icon", "one", "two"})
        world.host(format("/dulm_ios/watchfaces/new/%@.png", name), services::facePreview({}, true));
    world.network->failOn("https://", NSURLErrorNotConnectedToInternet);
    // The icon's path starts from the previews folder, so "../new/icon.png" leads to the new
    // folder, where the three pictures are hosted.
    world.showPage({{"icon", "../new/icon.png"},
                    {"banner", inStore("previews/Dusk-banner.png")},
                    {"gallery", Array{inStore("new/one.png"), inStore("new/two.png")}},
                    {"developer", "Studio"}});
    const auto page = world.around<BXEWatchFaceTitleBarView>("Studio");
    world.run(1min);
    // Once its fetch has failed, the banner gives up the room it kept, and the title bar moves up
    // to 100. The gallery's pictures are almost without width until they arrive.
    EXPECT_EQ(page->accessibilityFrame().y, 100);
    EXPECT_LT(world.placeOf("Picture 1").width, 2);
    world.network->on("https://", [&](const ServerRequest& request) { return world.hosts.answer(request); });
    // No notification is posted here, so the retries alone have to bring the icon, the banner and
    // the gallery within 25 s, after a whole minute of failures.
    world.run(25s);
    EXPECT_EQ(page->accessibilityFrame().y, 283.5);
    EXPECT_EQ(world.placeOf("Picture 1").width, 180);
    EXPECT_EQ(world.placeOf("Picture 2").width, 180);
    // Relies on the icon being the title bar's first subview; with another kind of view in front
    // the cast would give null.
    const auto& icon = std::dynamic_pointer_cast<UIImageView>(page->subviews().front())->image();
    EXPECT_NE(icon, BXRWatchFacePreviewImage::placeholderImage()->image());
}

TEST(StoreItemScreen, GivesUpOnABannerOfTooManyBytes) {
    // Spaces after the picture's data leave it readable, so only the number of bytes differs. With
    // 1 MB more the banner is shown, and the title bar stands at 76 + 375 + 24 = 475. With 34 MB
    // more it is given up, which leaves 100.
    for (const size_t padding : {1'000'000, 34'000'000}) {
        ScreensWorld world;
        world.host("/dulm_ios/watchfaces/padded.png", services::facePreview({}, true) + std::string(padding, ' '));
        world.showPage({{"banner", inStore("padded.png")}, {"developer", "Studio"}});
        EXPECT_EQ(world.around<BXEWatchFaceTitleBarView>("Studio")->accessibilityFrame().y, padding < 2'000'000 ? 475 : 100);
    }
}

TEST(StoreItemScreen, EndsWhenItIsLeftInTheMiddleOfEverything) {
    ScreensWorld world;
    world.showInstalled();
    ASSERT_TRUE(world.tap(storeButton));
    world.delay("previews/Dusk-", 20s);
    world.delay("packages/test", 20s);
    for (const char* name : {"Dusk", "INSTALL"}) ASSERT_TRUE(world.tap(name)) << name;
    // Weak, because the test mustn't keep alive what has to be gone after Back: the page with its
    // unanswered banner request, and the layer that was sweeping.
    const std::weak_ptr page = world.navigation->topViewController();
    const std::weak_ptr sweep = world.around<BXEWatchFaceInstallationBarView>("Downloading")->progressBarFilledView()->layer();
    ASSERT_TRUE(world.tap("Back"));
    EXPECT_TRUE(page.expired());
    EXPECT_TRUE(sweep.expired());

    // The download outlives the page: a new page for the same package finds it still running and
    // sees it through to "UNINSTALL".
    ASSERT_TRUE(world.tap("Dusk"));
    EXPECT_TRUE(world.user.find("Downloading"));
    world.run(20s);
    EXPECT_TRUE(world.sees("UNINSTALL"));
}

TEST(StoreItemScreen, ShowsOnlyWhatThePackageHas) {
    ScreensWorld world;
    world.showPage({{"shortdesc", "Short"}, {"desc", "Long"}});
    // The button follows the short text directly, 20 points below it; the long text waits for
    // "READ MORE".
    EXPECT_EQ(world.around<BWLButton>("READ MORE")->accessibilityFrame().y, world.placeOf("Short").maxY() + 20);
    for (const char* absent : {"Long", "DEVELOPER", "Picture 1"}) EXPECT_FALSE(world.user.find(absent)) << absent;
    ASSERT_TRUE(world.tap("READ MORE"));
    for (const char* present : {"Short", "Long", "Size"}) EXPECT_TRUE(world.user.find(present)) << present;
    for (const char* absent : {"Version", "Updated on", "Offered by"}) EXPECT_FALSE(world.user.find(absent)) << absent;
    ASSERT_TRUE(world.tap("Close"));
    EXPECT_EQ(world.navigation->viewControllers().size(), 1u);

    world.showPage({{"developer_url", "https://a.test/"},
                    {"developer_email", "me@a.test"},
                    {"developer_privacy_policy", "https://a.test/privacy"},
                    {"permissions", Array{"brisken.permission.CAMERA"}}});
    // The first three leave the app, with "mailto:" put before the bare address of the second. The
    // fourth adds nothing to openedURLs, and the permission's name is then found on the screen.
    for (const char* link : {"Visit webpage", "Send email", "Privacy policy", "Permission details"}) ASSERT_TRUE(world.tap(link)) << link;
    EXPECT_THAT(UIApplication::sharedApplication().openedURLs,
                ElementsAre("https://a.test/", "mailto:me@a.test", "https://a.test/privacy"));
    EXPECT_TRUE(world.user.find("brisken.permission.CAMERA"));
}

TEST(PreviewGallery, OpensAtTheTappedPictureAndLeavesAMissingOneEmpty) {
    using Cell = BXEWatchFaceStoreItemGalleryViewPhotoCell;
    ScreensWorld world;
    Array pictures;
    for (const char* name : {"Dusk", "Rings", "Orbit", "Ember", "missing"}) pictures.push_back(inStore(format("previews/%@.png", name)));
    world.showPage({{"gallery", pictures}});
    EXPECT_EQ(world.placeOf("Picture 1").width, 180);
    ASSERT_TRUE(world.tap("Picture 3"));
    // An opened picture leaves 5 points free on both sides, so it is 375 - 2 * 5 = 365 wide,
    // against 180 in the page.
    EXPECT_EQ(world.placeOf("Picture 3").x, 5);
    EXPECT_EQ(world.placeOf("Picture 3").width, 365);
    for (const char* next : {"Picture 4", "Picture 5"}) {
        // A drag of 300 points to the left turns one page, and the 4 s let the gallery come to
        // rest.
        world.user.drag({340, 400}, {40, 400});
        world.run(4s);
        EXPECT_NEAR(world.placeOf(next).x, 5, 5) << next;
    }
    // The cell for the absent picture has to stay empty and not show one of its neighbours'
    // pictures.
    EXPECT_FALSE(world.around<Cell>("Picture 5")->imageView->image());
    EXPECT_EQ(world.fetched("missing.png").size(), 2u);  // once for each gallery
    ASSERT_TRUE(world.tap("Close"));
    EXPECT_FALSE(world.navigation->presentedViewController());
}

}  // namespace
}  // namespace dulm
