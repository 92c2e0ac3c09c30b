/*
 * Tests the collection view, its controller and the flow layout together, in a window of a
 * simulated world. `Grid` answers as data source and delegate from plain vectors, which a test
 * sets before `show` reloads the view and lets the world run. The tests then compare frames,
 * offsets and selections with numbers that follow from a view 200 wide and 300 high.
 */
#include <gtest/gtest.h>

#include "platform/base/result.h"
#include "platform/dispatch/testing/world.h"
#include "platform/ui/collection/collection_view_controller.h"
#include "platform/ui/testing/user.h"

namespace dulm {
namespace {

NSIndexPath at(size_t section, size_t item) { return NSIndexPath::forRow(item, section); }

// New items start 100 points below their final place. There is no answer for those that disappear,
// so they fade where they are.
struct RisingLayout : UICollectionViewFlowLayout {
    std::optional<Attributes> initialLayoutAttributesForAppearingElement(const Attributes& final) override {
        Attributes start = final;
        start.frame.y += 100;
        return start;
    }
    void prepareForCollectionViewUpdates(const std::vector<UICollectionViewUpdateItem>& items) override { changes = items.size(); }
    size_t changes = 0;
};

// Each entry of `counts` is a section with that many items. While `sizes` is empty the layout's
// own `itemSize` holds; otherwise it needs an entry for each row asked about.
struct Grid : UICollectionViewController {
    using UICollectionViewController::UICollectionViewController;
    size_t numberOfSectionsInCollectionView(UICollectionView&) override { return counts.size(); }
    size_t collectionViewNumberOfItemsInSection(UICollectionView&, size_t section) override { return counts.at(section); }
    std::shared_ptr<UICollectionViewCell> collectionViewCellForItem(UICollectionView& view, const NSIndexPath& path) override {
        const auto cell = view.dequeueReusableCellWithReuseIdentifier("cell", path);
        cell->setAccessibilityIdentifier("item " + std::to_string(path.row()));
        return cell;
    }
    std::shared_ptr<UICollectionReusableView> collectionViewViewForSupplementaryElement(UICollectionView& view, const std::string& kind,
                                                                                        const NSIndexPath& path) override {
        return view.dequeueReusableSupplementaryViewOfKind(kind, "header", path);
    }
    std::optional<CGSize> collectionViewSizeForItem(UICollectionView&, const NSIndexPath& path) override {
        const auto size = sizes.empty() ? std::nullopt : std::optional(sizes.at(path.row()));
        // The hook is taken out before it runs, so it runs once: a reload from within it asks for
        // sizes again and would otherwise call it without end.
        if (whenAskedForSize) std::exchange(whenAskedForSize, nullptr)();
        return size;
    }
    void collectionViewDidSelectItem(UICollectionView&, const NSIndexPath& path) override { told += "+" + std::to_string(path.row()); }
    void collectionViewDidDeselectItem(UICollectionView&, const NSIndexPath& path) override { told += "-" + std::to_string(path.row()); }
    std::vector<size_t> counts;
    std::vector<CGSize> sizes;
    // Selections as the delegate hears of them, in order: "+1-1" is item 1 selected and then
    // deselected.
    std::string told;
    std::function<void()> whenAskedForSize;
};

struct Collection : testing::Test {
    Collection() {
        window->setRootViewController(grid);
        window->makeKeyAndVisible();
        view->setFrame({0, 100, 200, 300});
        view->registerClass<UICollectionViewCell>("cell");
        view->registerClass<UICollectionReusableView>("header", UICollectionElementKindSectionHeader);
    }
    void show(std::vector<size_t> counts) {
        grid->counts = std::move(counts);
        view->reloadData();
        // Gives the layout that the reload asked for a chance to happen before the test looks.
        world.run(1ms);
    }
    CGRect frameAt(size_t section, size_t item) { return view->layoutAttributesForItemAtIndexPath(at(section, item)).value().frame; }

    // The order of the members matters: the world comes before the views that live in it, and
    // `view` comes last of the views because asking `grid` for it loads the controller's view.
    SimulatedWorld world;
    std::shared_ptr<UIWindow> window = make<UIWindow>();
    std::shared_ptr<RisingLayout> layout = make<RisingLayout>();
    std::shared_ptr<Grid> grid = make<Grid>(layout);
    std::shared_ptr<UICollectionView> view = grid->collectionView();
    User user;
};

TEST_F(Collection, AGridSpreadsItsColumnsAndFollowsTheWidth) {
    layout->sectionInset = {5, 10, 15, 10};
    layout->headerReferenceSize = {0, 20};
    show({5, 1});
    // The insets leave 180 of 200, where three items of 50 fit with gaps of at least 10. The 30
    // left over make two gaps of 15, so the columns start at 10, 75 and 140. The top is header 20
    // plus inset 5.
    EXPECT_EQ(frameAt(0, 2), CGRect(140, 25, 50, 50));
    EXPECT_EQ(frameAt(0, 4), CGRect(75, 85, 50, 50));
    // The first section ends at 135 + 15 = 150, then come a header of 20 and an inset of 5. A
    // single item still stands in the first column, since equal sizes make a grid.
    EXPECT_EQ(frameAt(1, 0), CGRect(10, 175, 50, 50));
    EXPECT_EQ(view->supplementaryViewForElementKind(UICollectionElementKindSectionHeader, at(1, 0))->frame(), CGRect(0, 150, 200, 20));
    EXPECT_EQ(view->contentSize(), (CGSize{200, 240}));
    view->setFrame({0, 100, 100, 300});
    // Of 100 the insets leave 80, room for one column: x is 10 + (80 - 50) / 2 = 25, and the
    // second item is a line further down.
    EXPECT_EQ(view->cellForItemAtIndexPath(at(0, 1))->frame(), CGRect(25, 85, 50, 50));
}

TEST_F(Collection, FlowsSidewaysWithItemsOfTheirOwnSizes) {
    layout->scrollDirection = UICollectionViewScrollDirectionHorizontal;
    grid->sizes = {{100, 200}, {60, 80}, {150, 400}, {150, 20}};
    show({4});
    EXPECT_EQ(frameAt(0, 1), CGRect(20, 220, 60, 80));
    // An item of 400 in a line of 300 has a line to itself and sticks out by 50 at both ends.
    EXPECT_EQ(frameAt(0, 2), CGRect(110, -50, 150, 400));
    // The last line could take another item like this one, so it starts at the edge instead of
    // being centred.
    EXPECT_EQ(frameAt(0, 3), CGRect(270, 0, 150, 20));
    view->scrollToItemAtIndexPath(at(0, 2), UICollectionViewScrollPositionCenteredHorizontally, false);
    // The item's middle is at 110 + 75 = 185, less half the view's width of 200.
    EXPECT_EQ(view->contentOffset(), (CGPoint{85, 0}));
}

TEST_F(Collection, SelectsSeveral) {
    show({90});
    view->allowsMultipleSelection = true;
    view->selectItemAtIndexPath(at(0, 0), false);
    // With three columns, item 80 lies at 26 * 60 = 1560, far below the 300 points first shown, so
    // the tap has to reach it by scrolling.
    for (const char* name : {"item 1", "item 80", "item 1"}) EXPECT_TRUE(user.tap(name));
    // Item 0 is missing because a selection made by code isn't reported to the delegate.
    EXPECT_EQ(grid->told, "+1+80-1");
    EXPECT_EQ(view->indexPathsForSelectedItems(), (NSIndexPaths{at(0, 0), at(0, 80)}));
}

TEST_F(Collection, ABatchAnimatesAsTheLayoutSaysAndThenCompletes) {
    show({2});
    const auto going = view->cellForItemAtIndexPath(at(0, 0)), staying = view->cellForItemAtIndexPath(at(0, 1));
    bool completed = false;
    view->performBatchUpdates(
        [&] {
            // Deletions count in the old order and insertions in the new one: old item 1 becomes
            // item 0, and the new item follows it. The count stays at 2.
            view->insertItemsAtIndexPaths({at(0, 1)});
            view->deleteItemsAtIndexPaths({at(0, 0)});
        },
        [&](bool) { completed = true; });
    EXPECT_EQ(layout->changes, 2u);
    EXPECT_EQ(view->cellForItemAtIndexPath(at(0, 0)), staying);
    world.run(150ms);
    // Halfway through the animation: the new cell has 50 of its 100 points still to rise, and the
    // old one is half faded.
    EXPECT_NEAR(view->cellForItemAtIndexPath(at(0, 1))->layer()->presentationLayer()->frame().y, 50, 2);
    EXPECT_NEAR(going->layer()->presentationLayer()->opacity(), 0.5, 0.05);
    EXPECT_FALSE(completed);
    world.run(1s);
    EXPECT_TRUE(completed);
    EXPECT_FALSE(going->superview());
}

TEST_F(Collection, RefusesBatchesThatDoNotAddUp) {
    // Each case starts from sections of 2 and 1 items and pairs the counts claimed afterwards with
    // the changes reported. Either the sums disagree or a path or section doesn't exist.
    const std::pair<std::vector<size_t>, std::function<void()>> cases[] = {
        {{3, 1}, [] {}},
        {{2}, [] {}},
        {{1, 1}, [&] { view->deleteItemsAtIndexPaths({at(0, 2)}); }},
        {{3, 1}, [&] { view->insertItemsAtIndexPaths({at(0, 3)}); }},
        {{3, 1},
         [&] {
             // Counted as one insertion, the pair would add up to 3, so the duplicate itself has
             // to be noticed.
             view->insertItemsAtIndexPaths({at(0, 0), at(0, 0)});
         }},
        {{2, 1}, [&] { view->moveItemAtIndexPath(at(0, 0), at(1, 0)); }},
        {{2, 1}, [&] { view->reloadSections({2}); }},
    };
    for (auto& one : cases) {
        // Every case needs the old counts back, as the one before has changed them and thrown.
        show({2, 1});
        const auto change = [&] {
            grid->counts = one.first;
            one.second();
        };
        EXPECT_THROW(view->performBatchUpdates(change), NSException) << &one - cases;
    }
    EXPECT_THROW(view->dequeueReusableCellWithReuseIdentifier("unknown", at(0, 0)), NSException);
}

TEST_F(Collection, MayBeReloadedAndScrolledWhileItAsksForSizes) {
    grid->sizes.assign(9, {200, 10});
    grid->whenAskedForSize = [&] {
        grid->sizes.assign(5, {200, 100});
        grid->counts = {5};
        view->reloadData();
        view->scrollToItemAtIndexPath(at(0, 2), UICollectionViewScrollPositionTop, false);
    };
    show({9});
    // The sizes set during the question win: five items of 100 and four gaps of 10. Item 2 starts
    // at 2 * 110 = 220, within the furthest offset of 540 - 300 = 240.
    EXPECT_EQ(view->contentSize().height, 540);
    EXPECT_EQ(view->contentOffset().y, 220);
    EXPECT_EQ(view->indexPathsForVisibleItems(), (NSIndexPaths{at(0, 2), at(0, 3), at(0, 4)}));
    EXPECT_EQ(frameAt(0, 0).height, 100);
}

}  // namespace
}  // namespace dulm
