/*
 * Runs the side view on a phone-sized screen, with taps and drags for input, and looks at what
 * shows and what the host hears. Host is data source, item source and delegate in one, and appends
 * what it is told as delegate to heard, so that a string comparison covers the order and number of
 * those calls. A test prepares its Host, calls show, acts, lets world run until the animations
 * have ended and then reads avatars(), selected() or the list. What the view asks for while
 * loading, such as selectedRows, has to be set before show.
 */
#include <gtest/gtest.h>

#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/ui/touch_screen.h"
#include "ui/kit/core/testing/screen_world.h"
#include "ui/kit/side_view/side_view_controller.h"

namespace dulm {
namespace {

constexpr const char* arrow = "FUEChevronButtonAccessiblityIdentifier";

/// Has as many accounts and items as it is told, and writes down what it hears.
struct Host : NSObject, FUESideViewProfileDataSource, FUESideViewItemDataSource, FUESideViewControllerDelegate {
    // Goes on in the alphabet where profiles ends: with A and B there, a count of 1 takes
    // substr(2, 1) and adds C. Six letters are all there are, so a sixth profile is the last.
    void addProfiles(size_t count) {
        for (const char name : std::string("ABCDEF").substr(profiles.size(), count))
            profiles.push_back(make<FUESideViewProfile>(std::string(1, name), std::string(1, name), std::string(1, name) + "@x"));
    }
    size_t numberOfProfilesInSideViewContainer(NSObject&) override { return profiles.size(); }
    FUESideViewProfileRef sideViewContainerProfileAtIndex(NSObject&, size_t index) override {
        const auto& profile = profiles.at(index);
        // Equal accounts then come as different objects on each call, and comparing pointers would
        // no longer find them.
        if (!makesNewObjects) return profile;
        return make<FUESideViewProfile>(profile->sideViewProfileID, profile->sideViewProfileDisplayName, profile->sideViewProfileEmail);
    }
    size_t sideViewContainerNumberOfItemsInSection(NSObject&, size_t) override { return 30; }
    std::shared_ptr<FUESideViewItem> sideViewContainerItemAtIndexPath(NSObject&, const NSIndexPath& path) override {
        return make<FUESideViewItem>("Item " + std::to_string(path.row()));
    }
    bool selectsItems() const override { return !selectedRows.empty(); }
    bool sideViewContainerIsItemSelectedAtIndexPath(NSObject&, const NSIndexPath& path) override {
        return selectedRows.contains(path.row());
    }

    void sideViewControllerRequestedSwitchToProfile(Controller&, const FUESideViewProfileRef& profile, size_t index,
                                                    std::function<void(bool)> completion) override {
        heard += "switch to " + profile->sideViewProfileID + std::to_string(index) + ";";
        // Kept before anything else runs, so that onRequest, or a test that sets accepts to false,
        // can give the answer itself.
        answer = std::move(completion);
        if (onRequest) onRequest();
        if (accepts) answer(true);
    }
    void sideViewControllerDidFinishSwitchingProfile(Controller&) override { heard += "finished;"; }
    std::optional<std::string> sideViewControllerSignInButtonTitle(Controller&) override { return "Join"; }
    void sideViewControllerShowSignInView(Controller&) override { heard += "sign in;"; }
    bool managesProfiles() const override { return true; }
    void sideViewControllerShowManageProfilesView(Controller&) override { heard += "manage;"; }
    void sideViewControllerPerformAction(Controller&, int64_t type) override { heard += "action " + std::to_string(type) + ";"; }
    void sideViewControllerDidSelectItemAtIndexPath(Controller&, const NSIndexPath& path) override {
        heard += "select " + std::to_string(path.row()) + ";";
    }
    void sideViewControllerDidTapItemAtIndexPath(Controller&, const NSIndexPath& path) override {
        heard += "tap " + std::to_string(path.row()) + ";";
    }

    std::vector<FUESideViewProfileRef> profiles;
    std::set<size_t> selectedRows;
    bool accepts = true, makesNewObjects = false;
    std::function<void(bool)> answer;
    Job onRequest;
    std::string heard;
};

/// The side view fills a phone of 320 by 568 points.
struct SideView : testing::Test, ScreenWorld {
    void show(size_t profiles) {
        host->addProfiles(profiles);
        side->profileDataSource = host;
        side->setItemDataSource(host);
        side->delegate = host;
        // The selection is made before the controller gets into the window, so that loadView has
        // to pick it up. Without profiles it stays null and the header to sign in shows.
        if (profiles) side->setSelectedProfile(host->profiles.front());
        window->setRootViewController(side);
        world.run(1s);
    }
    FUESideViewContentView& content() { return static_cast<FUESideViewContentView&>(*side->view()); }
    std::string selected() { return side->selectedProfile()->sideViewProfileID; }
    /// Names and places of all round pictures that show in the carousel, from the left.
    std::string avatars() {
        // Keyed by the left edge, which puts the pictures in order from the left. An entry such as
        // "A 16 64;" gives the identifier, the left edge and the width.
        std::map<double, std::string> found;
        // Pictures that are hidden or still fading are passed over, so the result is only firm
        // once the animations have ended.
        for (const auto& view : content().carouselView->subviews())
            if (const auto* avatar = dynamic_cast<FUESideViewAvatarView*>(view.get());
                avatar && !avatar->isHidden() && avatar->alpha() == 1)
                found[avatar->frame().x] =
                    format("%@ %g %g;", avatar->profile->sideViewProfileID, avatar->frame().x, avatar->frame().width);
        std::string all;
        for (const auto& [x, text] : found) all += text;
        return all;
    }
    void tap(const char* name) {
        EXPECT_TRUE(user.tap(name)) << name;
        world.run(1s);
    }

    const std::shared_ptr<Host> host = make<Host>();
    const std::shared_ptr<FUESideViewController> side = make<FUESideViewController>();
};

TEST_F(SideView, ShowsNobodyTwice) {
    // The small pictures fill up from the right: one other account stands at 264, two at 208 and
    // 264. A fourth account finds no place, so the last two looks are equal.
    const char* const looks[] = {"A 16 64;", "A 16 64;B 264 40;", "A 16 64;B 208 40;C 264 40;", "A 16 64;B 208 40;C 264 40;"};
    show(1);
    for (const char* look : looks) {
        EXPECT_EQ(avatars(), look);
        host->addProfiles(1);
        side->numberOfProfilesChangedForProfileDataSource(*host);
        world.run(1s);
    }
}

TEST_F(SideView, ShowsANewAccountThatIsSelectedBeforeItIsAnnounced) {
    show(2);
    host->addProfiles(1);
    // The carousel has not loaded C yet and can't turn to it. Only the announcement below makes it
    // load the accounts, and the controller then selects C again.
    side->setSelectedProfile(host->profiles.back());
    side->numberOfProfilesChangedForProfileDataSource(*host);
    world.run(1s);
    EXPECT_EQ(avatars(), "C 16 64;A 208 40;B 264 40;");
}

TEST_F(SideView, ForgetsTheOldPicturesWhenAccountsAreAnnouncedWhileItAsksToSwitch) {
    show(3);
    host->accepts = false;
    // Announces the accounts from within the request, so the carousel reloads while its own tap is
    // still being handled.
    host->onRequest = [&] { side->numberOfProfilesChangedForProfileDataSource(*host); };
    // Labels end with the notifications, which are empty here, hence the trailing comma and space.
    tap("B, B@x, ");
    const auto& views = content().carouselView->subviews();
    // Counts hidden and fading pictures too, unlike avatars(), so one left over from before the
    // reload would make it four or more.
    EXPECT_EQ(std::count_if(views.begin(), views.end(), [](auto& view) { return dynamic_cast<FUESideViewAvatarView*>(view.get()); }), 3);
    host->answer(true);
    world.run(1s);
    EXPECT_EQ(avatars(), "B 16 64;C 208 40;A 264 40;");
    EXPECT_EQ(host->heard, "switch to B1;finished;");
}

TEST_F(SideView, TurnsToTheAccountThatIsTapped) {
    show(4);
    tap("C, C@x, ");
    // The small pictures follow the selected account in the host's order and begin again at A
    // after the last one.
    EXPECT_EQ(avatars(), "C 16 64;D 208 40;A 264 40;");
    EXPECT_EQ(selected(), "C");
    EXPECT_EQ(host->heard, "switch to C2;finished;");

    side->setSelectedProfile(host->profiles[1]);  // past D and A
    world.run(1s);
    EXPECT_EQ(avatars(), "B 16 64;C 208 40;D 264 40;");
    side->setSelectedProfile(make<FUESideViewProfile>("unknown"));
    world.run(1s);
    EXPECT_EQ(avatars(), "B 16 64;C 208 40;D 264 40;");
    // Only a switch the user asks for reaches the delegate, not one made through
    // setSelectedProfile.
    EXPECT_EQ(host->heard, "switch to C2;finished;");
}

TEST_F(SideView, KnowsAnAccountByItsIdentifier) {
    host->makesNewObjects = true;
    show(3);
    tap("B, B@x, ");
    EXPECT_EQ(avatars(), "B 16 64;C 208 40;A 264 40;");
    tap("C, C@x, ");
    EXPECT_EQ(avatars(), "C 16 64;A 208 40;B 264 40;");
    EXPECT_EQ(host->heard, "switch to B1;finished;switch to C2;finished;");
}

/// A whole step is 180 points long.
TEST_F(SideView, FollowsTheFingerByOneAccount) {
    show(4);
    // The drags run in this order, each starting from the account the one before it left. When the
    // finger rests before it lifts, the distance decides: 112 of 180 points is 0.62 and falls back
    // to A, 126 is 0.7 and goes on to B. A quick drag of 60 points is only 0.33, but its speed
    // carries it to C.
    const struct {
        double from, way;
        Duration takes, rests;
        const char* selected;
    } drags[] = {
        {228, -112, 1s, 200ms, "A"}, {228, -126, 1s, 200ms, "B"},  // 0.66 lies between
        {228, -60, 50ms, 0ms, "C"},                                // a fling
        {228, 60, 50ms, 0ms, "C"},                                 // the small ones go to the left only
        {40, -30, 50ms, 0ms, "C"},   {40, 170, 1s, 200ms, "B"},    // and the large one to the right
        {150, 140, 1s, 200ms, "A"},  {150, -140, 1s, 200ms, "B"},
    };
    for (const auto& drag : drags) {
        user.drag({drag.from, 36}, {drag.from + drag.way, 36}, drag.takes, drag.rests);
        world.run(1s);
        EXPECT_EQ(selected(), drag.selected) << drag.from << " by " << drag.way;
        EXPECT_EQ(avatars().substr(0, 8), std::string(drag.selected) + " 16 64;");
    }

    auto& fingers = UITouchScreen::current();
    const auto finger = fingers.down({150, 36});
    // The finger goes down with B selected and ends 150 points to the right, 0.83 of a step. That
    // it was far to the left in between must not count, so A is selected.
    for (const double x : {130.0, 40.0, 60.0, 300.0}) {  // to the left, and then far to the right
        world.run(20ms);
        fingers.move(finger, {x, 36});
    }
    world.run(200ms);
    fingers.up(finger);
    world.run(1s);
    EXPECT_EQ(selected(), "A");
    EXPECT_EQ(avatars(), "A 16 64;B 208 40;C 264 40;");
}

TEST_F(SideView, LeavesTheSidePanelAloneWhileAccountsMove) {
    const auto both = make<FUEPanelViewController>();
    both->setMainViewController(make<UIViewController>());
    both->setPanelViewController(side);
    show(1);
    window->setRootViewController(both);
    for (const bool hasOthers : {false, true}) {
        if (hasOthers) host->addProfiles(2);
        side->numberOfProfilesChangedForProfileDataSource(*host);
        both->setPanelHidden(false, false);
        // The same drag closes the panel while there is one account, as the carousel has nowhere
        // to turn. With three it covers 160 of 180 points, turns to B and leaves the panel open.
        user.drag({200, 100}, {40, 100}, 400ms, 200ms);
        world.run(1s);
        EXPECT_EQ(both->isPanelHidden(), !hasOthers);
    }
    EXPECT_EQ(selected(), "B");
}

TEST_F(SideView, ListsTheOtherAccountsBehindTheArrow) {
    show(3);
    const auto& list = content().collectionView;
    // This selection and the offset below are set while the items show, and must be back after the
    // accounts have been listed.
    side->selectItemAtIndexPath(NSIndexPath::forRow(20, 0));
    list->setContentOffset({0, 500});
    tap(arrow);
    EXPECT_EQ(avatars(), "A 16 64;");
    EXPECT_FALSE(user.find("A@x")->superview()->superview() == list);  // but for the selected one
    tap("Manage accounts");
    tap("C@x");
    EXPECT_EQ(host->heard, "manage;switch to C2;finished;");
    EXPECT_EQ(avatars(), "C 16 64;A 208 40;B 264 40;");
    EXPECT_EQ(list->contentOffset().y, 500);
    EXPECT_EQ(list->indexPathsForSelectedItems(), NSIndexPaths{NSIndexPath::forRow(20, 0)});

    // Add is grouped with the accounts in section 0, which leaves Help for a section of its own.
    side->supportedActions = {{"Add", nullptr, 5, true}, {"Help", nullptr, 6}};
    tap(arrow);
    EXPECT_EQ(list->numberOfSections(), 2u);
    tap("Help");
    EXPECT_EQ(host->heard, "manage;switch to C2;finished;action 6;");
    const auto panel = make<FUEPanelViewController>();
    side->panelViewControllerDidHidePanelViewController(*panel, side);
    EXPECT_EQ(side->viewMode(), FUESideViewModeItems);
    EXPECT_EQ(list->numberOfItemsInSection(0), 30u);
}

TEST_F(SideView, WaitsForItsHostToSwitch) {
    show(3);
    host->accepts = false;
    tap("B, B@x, ");
    EXPECT_FALSE(user.tap("Item 1"));
    // A refusal ends the wait as well: touches work again and the host hears finished, but A stays
    // selected.
    host->answer(false);
    EXPECT_TRUE(user.tap("Item 1"));
    EXPECT_EQ(selected(), "A");
    EXPECT_EQ(host->heard, "switch to B1;finished;select 1;tap 1;");
}

TEST_F(SideView, OffersNoOtherAccountWhileSwitchingIsDisabled) {
    show(3);
    tap(arrow);
    // Called while the accounts show, so it also has to close their list.
    side->setDisableAccountSwitching(true);
    world.run(1s);
    EXPECT_EQ(side->viewMode(), FUESideViewModeItems);
    EXPECT_EQ(avatars(), "A 16 64;");
    EXPECT_FALSE(user.find(arrow));
    side->setSelectedProfile(host->profiles[1]);
    world.run(1s);
    EXPECT_EQ(avatars(), "B 16 64;");
    side->setDisableAccountSwitching(false);
    world.run(1s);
    EXPECT_EQ(avatars(), "B 16 64;C 208 40;A 264 40;");
}

/// Whatever a user and a host do at once: when all is quiet, the panel is either open or gone, and the carousel shows who is selected.
TEST_F(SideView, StandsARestlessUser) {
    const auto both = make<FUEPanelViewController>();
    const auto main = make<UIViewController>();
    both->setMainViewController(main);
    both->setPanelViewController(side);
    both->attachPanelSlideGestureRecognizerToView(*main->view());
    show(2);
    window->setRootViewController(both);
    const auto anywhere = [] { return CGPoint{double(randomBelow(320)), double(randomBelow(320))}; };
    for (int round = 0; round < seeds(300); ++round) {
        const std::function<void()> deeds[] = {
            [&] { user.tap(anywhere()); },
            [&] { user.drag(anywhere(), anywhere(), 20ms * int(randomBelow(20) + 1)); },
            [&] {
                user.drag({double(randomBelow(260)), 40}, {double(randomBelow(260)), 40}, 20ms * int(randomBelow(20) + 1));
            },
            [&] { user.tap(arrow); },
            [&] { both->setPanelHidden(randomBelow(2), randomBelow(2)); },
            [&] { side->setSelectedProfile(host->profiles[randomBelow(host->profiles.size())]); },
            [&] {
                // A is always kept, so there are one to five accounts and neither front() nor
                // randomBelow meets an empty vector.
                host->profiles.resize(1);
                host->addProfiles(randomBelow(5));
                side->setSelectedProfile(host->profiles.front());
                side->numberOfProfilesChangedForProfileDataSource(*host);
            },
            [&] { side->setDisableAccountSwitching(randomBelow(4) == 0); },
            [&] { side->reloadItemData(); },
        };
        deeds[randomBelow(std::size(deeds))]();
        // Two rounds in three go on at once, so that the next deed meets animations and requests
        // under way.
        if (randomBelow(3)) continue;
        world.run(1s);
        const bool isOpen = !both->isPanelHidden();
        ASSERT_EQ(side->parentViewController() != nullptr, isOpen) << round;
        ASSERT_EQ(UIScreen::mainScreen().isStatusBarHidden(), isOpen) << round;
        if (isOpen) { ASSERT_EQ(avatars().substr(0, 8), selected() + " 16 64;") << round; }
    }
}

TEST_F(SideView, InvitesToSignIn) {
    show(0);
    EXPECT_EQ(placeOf("Join"), CGRect(0, 0, 320, 76));
    EXPECT_EQ(content().collectionView->frame(), CGRect(0, 76, 320, 568 - 76));
    tap("Join");
    EXPECT_EQ(host->heard, "sign in;");
}

TEST_F(SideView, LetsItsHostSelectItems) {
    host->selectedRows = {1, 3};
    show(1);
    const auto& list = content().collectionView;
    EXPECT_EQ(list->indexPathsForSelectedItems().size(), 2u);
    // Row 3 is selected already, so the tap ends that and no select is heard; row 4 gets both
    // calls.
    tap("Item 3");
    tap("Item 4");
    EXPECT_EQ(host->heard, "tap 3;select 4;tap 4;");
    side->reloadItemData();
    EXPECT_EQ(list->indexPathsForSelectedItems().size(), 2u);
    side->selectItemAtIndexPath(NSIndexPath::forRow(30, 0));  // there is none
    side->scrollToItemAtIndexPath(NSIndexPath::forRow(0, 1), false);
}

TEST_F(SideView, TellsScreenReadersOfTheAccounts) {
    show(1);
    host->addProfiles(2);
    host->profiles[0]->sideViewProfileNotificationAccessibilityLabel = "two new";
    // Shown shortened to 99+, but read out in full.
    host->profiles[1]->sideViewProfileNotificationCount = 1000;
    side->numberOfProfilesChangedForProfileDataSource(*host);
    std::vector<std::string> read;
    const auto elements = content().carouselView->accessibilityElements().value();
    for (const auto& element : elements) read.push_back(element->accessibilityLabel().value_or(""));
    EXPECT_EQ(read, (std::vector<std::string>{"Signed in as A, A@x, two new", "B, B@x, 1000", "C, C@x, ", "Accounts"}));
    ASSERT_TRUE(user.find("99+"));
    EXPECT_EQ(user.find("99+")->bounds().width, 50);
}

TEST_F(SideView, PlacesThePartsOfAnItem) {
    Typesetter::use(make<FixedTypesetter>());  // a line is 17 points high, a small one 14.4
    const auto accessory = make<UIView>(CGRect(0, 0, 20, 100));
    const auto icon = UIImage::imageNamed("fue_ic_star");
    FUESideViewItem item("Title");
    const auto spec = [&] { return item.layoutSource->layoutSpecForItem(item, {0, 0, 320, 48}); };
    // The title has margins of 16 on both sides, 320 - 32 = 288, and stands in the middle: (48 -
    // 17) / 2 is 15.5, rounded down to 15.
    EXPECT_EQ(spec().titleFrame, CGRect(16, 15, 288, 17));
    item.icon = icon;
    item.accessoryView = accessory;
    // The accessory begins at 320 - 16 - 20 = 284 and the title ends 16 before it, at 72 + 196 =
    // 268. The accessory's 100 points of height are cut to the row's 48.
    EXPECT_EQ(spec().titleFrame, CGRect(72, 15, 196, 17));
    EXPECT_EQ(spec().accessoryFrame, CGRect(284, 0, 20, 48));
    item.subtitle = "";
    // The subtitle begins a line of 17 and a gap of 4 below the title's top, and the title moves
    // up to make room.
    EXPECT_EQ(spec().titleFrame.y + 21, spec().subtitleFrame.y);
    EXPECT_LT(spec().titleFrame.y, 15);
}

}  // namespace
}  // namespace dulm
