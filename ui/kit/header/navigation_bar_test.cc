/*
 * Tests a navigation bar as its user sees it: a navigation item or the bar itself is changed,
 * simulated time runs, and views are looked up by name and checked for place, text and taps. The
 * fixture puts the bar into a view that hears the buttons' actions, and has it observe an item
 * titled "Title". So most tests change only the item and expect the bar to follow. A lookup
 * through `find` runs the world first; a test that reads the bar directly sees it as it stands
 * before that.
 */
#include "ui/kit/header/navigation_bar.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/text/region.h"
#include "platform/ui/testing/user.h"
#include "ui/kit/core/icon.h"

namespace dulm {
namespace {

struct Receiver : UIView {
    using UIView::UIView;
    // Notes the item's title and the title that the button shows, as in "Two/TWO ", so that a tap
    // that reaches the wrong item can be told from a right one.
    void take(UIBarButtonItem& item, const UIEvent&, UIButton& button) { heard += item.title.get() + "/" + *button.currentTitle() + " "; }
    // The handler gets a plain object, so only its dynamic type tells whether the item or its
    // button was sent.
    void noteSender(NSObject& sender) { heard += dynamic_cast<UIButton*>(&sender) ? "button " : "item "; }
    std::string heard;
};

struct KitNavigationBar : testing::Test {
    KitNavigationBar() {
        Typesetter::use(make<FixedTypesetter>());
        window->addSubview(around);
        around->addSubview(bar);
        window->makeKeyAndVisible();
        bar->observeNavigationItem(item);
    }
    std::shared_ptr<UIBarButtonItem> textItem(const std::string& title) const {
        return make<UIBarButtonItem>(title, UIBarButtonItemStylePlain, UIAction(&Receiver::take));
    }
    template <class T = UIView>
    std::shared_ptr<T> find(const std::string& name) {
        // Changes may wait on the main queue or for a layout, so both get a chance to run before
        // the view is looked up.
        world.run(10ms);
        return std::dynamic_pointer_cast<T>(User().find(name));
    }
    // Declared first, hence made before the views below and destroyed after them.
    SimulatedWorld world;
    const std::shared_ptr<UIWindow> window = make<UIWindow>();
    const std::shared_ptr<Receiver> around = make<Receiver>(window->bounds());
    const std::shared_ptr<FUENavigationBar> bar = make<FUENavigationBar>(CGRect(0, 0, 320, 56));
    const std::shared_ptr<UINavigationItem> item = make<UINavigationItem>("Title");
};

TEST_F(KitNavigationBar, TheTitleGrowsWithTheBarAndThenStandsAtTheBottom) {
    struct Case {
        double height, factor, size;
    };
    // The size of 20 grows with the height over 56, up to the factor. At 112 the height allows 2,
    // so a factor of 3 still gives 40, while 1.5 stops at 30. A factor of 0.5 counts as 1.
    for (const Case& one : {Case{56, 0.5, 20}, Case{112, 1, 20}, Case{112, 3, 40}, Case{112, 1.5, 30}}) {
        bar->setFrame({0, 0, 320, one.height});
        fue_setMaximumTitleScaleFactor(*item, one.factor);
        const auto label = find<UILabel>("Title");
        EXPECT_EQ(label->font().pointSize(), one.size);
        // With a factor above 1 the margin of 16 is below the title, otherwise above it.
        EXPECT_EQ(one.factor > 1 ? one.height - label->frame().maxY() : label->frame().y, 16);
    }
}

TEST_F(KitNavigationBar, ButtonsHaveTheirWidthsAndTheTitlesBaselineAfterOnePass) {
    const auto fixed = textItem("Fixed"), text = textItem("Go");
    fixed->width = 50;
    item->setLeftBarButtonItem(BWLIcon::templateBarButtonItemWithType(BWLIconMenu, {}));
    item->rightBarButtonItems = {text, fixed};
    EXPECT_EQ(find("ic_menu")->accessibilityFrame(), CGRect(0, 0, 56, 56));
    const auto button = find<BWLButton>("Go");
    EXPECT_EQ(button->contentEdgeInsets(), (UIEdgeInsets{0, 24, 0, 24}));
    // Right items run inwards from the edge: "Go", the first, touches 320, and "Fixed" ends where
    // "Go" begins.
    EXPECT_EQ(find("Fixed")->accessibilityFrame(), CGRect(320 - button->frame().width - 50, 0, 50, 56));
    // The menu button takes 56 points and the title starts 16 after it.
    EXPECT_EQ(find("Title")->frame().x, 72);
    // The second round comes after an extra layout of the button bar alone, which must not move
    // the baseline again.
    for (int pass = 0; pass < 2; ++pass) {
        EXPECT_NEAR(button->textBaselineForBounds(button->bounds()), fue_textBaseline(*find<UILabel>("Title")), 1e-9);
        bar->rightButtonBar().layoutSubviews();
    }
    const double baseline = button->textBaselineForBounds(button->bounds());
    // At this height and factor the title moves to the bottom, but the buttons must keep the
    // baseline they had in the low bar.
    bar->setFrame({0, 0, 320, 160});
    fue_setMaximumTitleScaleFactor(*item, 2);
    EXPECT_NEAR(find<BWLButton>("Go")->textBaselineForBounds(button->bounds()), baseline, 1e-9) << "it stays beside the icons";
    const double before = button->frame().width;
    // A new title on an item that already shows must widen its button to the left, with the right
    // edge still at 320.
    text->title = "Go on";
    EXPECT_GT(find("Go on")->frame().width, before);
    EXPECT_EQ(button->accessibilityFrame().maxX(), 320);
}

TEST_F(KitNavigationBar, IsMirroredForThoseWhoReadFromTheRight) {
    NSBundle::mainBundle().localizations = {"en", "ar"};
    currentRegion() = Region{.languages = {"ar"}};
    item->leftBarButtonItems = {BWLIcon::templateBarButtonItemWithType(BWLIconMenu, {}), textItem("Next")};
    item->rightBarButtonItems = {textItem("Outer"), textItem("Inner")};
    std::map<std::string, CGRect> frames;
    // Measured before the system version and the switch are set, so these are the frames for
    // reading from the left, although the language is Arabic already.
    for (const char* name : {"ic_menu", "Next", "Title", "Inner", "Outer"}) frames[name] = find(name)->accessibilityFrame();
    UIDevice::current().systemVersion = "9.0";
    KitSwitches::shared().supportsRightToLeft = true;
    // A second layout would put the views back if it mirrored frames that were mirrored before.
    for (int pass = 0; pass < 2; ++pass) {
        bar->setNeedsLayout();
        for (const auto& [name, frame] : frames)
            EXPECT_EQ(find(name)->accessibilityFrame(), FUERectFlippedForRTL(bar->bounds(), frame)) << name;
    }
}

TEST_F(KitNavigationBar, LeftItemsReplaceOrSupplementTheBackItem) {
    const auto back = textItem("Back"), own = textItem("Own");
    using Items = UINavigationItem::Items;
    bar->setBackBarButtonItem(back);
    EXPECT_EQ(bar->leftButtonBar().buttonItems(), Items{back});
    item->setLeftBarButtonItem(own);
    EXPECT_EQ(bar->leftButtonBar().buttonItems(), Items{own});
    item->leftItemsSupplementBackButton = true;
    // When both show, the back item comes first, at the outer edge.
    EXPECT_EQ(bar->leftButtonBar().buttonItems(), (Items{back, own}));
    item->hidesBackButton = true;
    EXPECT_EQ(bar->leftButtonBar().buttonItems(), Items{own});
}

TEST_F(KitNavigationBar, AnItemWithoutAViewDoesNotShiftTheOthers) {
    // Refuses a view to the first item of a bar. Were views matched to items by their position, a
    // tap on "Two" would then run the wrong item.
    struct Choosy : FUEBarButtonItemBuilder {
        std::shared_ptr<UIView> buttonBarViewForItem(FUEButtonBar& bar, UIBarButtonItem& item, unsigned hints) override {
            return hints & FUEButtonBarLayoutHintFirst ? nullptr : FUEBarButtonItemBuilder::buttonBarViewForItem(bar, item, hints);
        }
    };
    // The bar holds its delegate weakly, so this variable has to keep it alive for the whole test.
    const auto choosy = make<Choosy>();
    bar->setRightButtonBarDelegate(choosy);
    const auto second = textItem("Two"), third = textItem("Three");
    item->rightBarButtonItems = {textItem("One"), second, third};
    // Disabled after the views may have been made, so the change has to find its way to the button
    // of "Three" and not to that of "Two".
    third->enabled = false;
    EXPECT_TRUE(User().tap("Two"));
    EXPECT_FALSE(User().tap("Three"));
    EXPECT_EQ(around->heard, "Two/TWO ");
}

TEST_F(KitNavigationBar, TheButtonIsTheSenderOnlyWhereThatIsSwitchedOn) {
    item->setRightBarButtonItem(make<UIBarButtonItem>("Go", UIBarButtonItemStylePlain, UIAction(&Receiver::noteSender)));
    User().tap("Go");
    FUEButtonBarPassesButtonAsSender() = true;
    User().tap("Go");
    bar->setHotfix_enableUIKitTargetActionBehavior(true);
    User().tap("Go");
    // The global switch alone makes the button the sender; the bar's own setting then brings the
    // item back.
    EXPECT_EQ(around->heard, "item button item ");
}

TEST_F(KitNavigationBar, ShowsAnItemsViewsAgainWhenItComesBackToThatItem) {
    const auto titleView = make<UIView>(), own = make<UIView>(CGRect(0, 0, 30, 30));
    item->titleView = titleView;
    item->setRightBarButtonItem(make<UIBarButtonItem>(own));
    EXPECT_FALSE(find("Title"));
    bar->observeNavigationItem(make<UINavigationItem>("Other"));
    // Nobody observes this item now, so the bar must keep showing "Other". The new title counts
    // only once the bar takes all values again.
    item->title = "Unheard";
    EXPECT_TRUE(find("Other"));
    EXPECT_FALSE(titleView->superview() || own->superview());
    bar->observeNavigationItem(item);
    EXPECT_EQ(titleView->superview(), bar);
    EXPECT_TRUE(own->isDescendantOfView(bar.get()));
    item->titleView = nullptr;
    EXPECT_TRUE(find("Unheard"));
}

TEST_F(KitNavigationBar, TakesChangesFromOtherThreadsOnTheMainOneUnlessItHasLetGo) {
    const auto queue = Queue::serial("elsewhere");
    Semaphore changed(0);
    // Returns when the other thread has made its change, but without running the main queue, so
    // the bar's share of the work is still waiting.
    const auto changeElsewhere = [&](const std::string& title) {
        queue->async([&, title] {
            item->title = title;
            changed.signal();
        });
        changed.wait();
    };
    changeElsewhere("Later");
    EXPECT_EQ(bar->title(), "Title");
    EXPECT_TRUE(find("Later"));
    // The change is already on its way to the main thread when the bar lets go, and must be
    // dropped on arrival.
    changeElsewhere("Too late");
    bar->unobserveNavigationItem();
    EXPECT_FALSE(find("Too late"));
}

TEST_F(KitNavigationBar, AStackGivesSpareRoomToTheTopBarAndKeepsTheBottomOneWhole) {
    const auto stack = make<NRVHeaderStackView>();
    stack->setTopBar(bar);
    stack->setBottomBar(make<UIView>(CGRect(0, 0, 320, 48)));
    // The bottom bar keeps its 48. Of 124 that leaves 76, all for the top bar. Of 84 it leaves 36,
    // less than the 56 it needs, so it keeps 56 and starts at 36 - 56 = -20.
    for (const auto& [height, top] : {std::pair(124.0, CGRect(0, 0, 320, 76)), {84, CGRect(0, -20, 320, 56)}}) {
        stack->setFrame({0, 0, 320, height});
        stack->layoutIfNeeded();
        EXPECT_EQ(bar->frame(), top);
        EXPECT_EQ(stack->bottomBar()->frame(), CGRect(0, height - 48, 320, 48));
    }
}

}  // namespace
}  // namespace dulm
