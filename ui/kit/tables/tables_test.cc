/*
 * Drives a card table in a simulated window, with simulated time and touches, and checks where
 * cards lie, how their edges are painted and what swipes do to them. A test gives `show` a list of
 * titles and rows, changes the model and the table together, lets the simulated clock run, and
 * then reads cells and header cards back from the table. `show` has to come first, since the
 * screen, table and model are null until then, and a later call keeps the same screen and table
 * and changes only the model. Expected sizes are worked out for a screen 320 points wide unless a
 * test turns the phone or makes its own table. Several tests apply random changes or gestures and
 * then compare what is on screen with the model.
 */
#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/context.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/system/device.h"
#include "platform/ui/testing/user.h"
#include "ui/kit/core/testing/right_to_left.h"
#include "ui/kit/rows/cards/card_cell.h"
#include "ui/kit/rows/text_row.h"
#include "ui/kit/state_navigation/navigation_controller.h"
#include "ui/kit/table_model/table_view_actions.h"
#include "ui/kit/tables/checkbox_cell.h"
#include "ui/kit/tables/table_view_controller.h"

namespace dulm {
namespace {

using Texts = std::vector<std::string>;
constexpr auto fade = UITableViewRowAnimationFade;

std::shared_ptr<FUETextContentViewObject> row(const std::string& title) { return make<FUETextContentViewObject>(title); }
// Takes the section first, the reverse of `forRow`, so that calls read from the outside in.
NSIndexPath at(size_t section, size_t row) { return NSIndexPath::forRow(row, section); }
// An action that returns false leaves the tapped row selected, which
// `OnlyARowWithAnActionLooksSelected` relies on.
bool stay(const std::shared_ptr<NSObject>&, const NSIndexPath&) { return false; }

// Answers the table's questions from fields that a test can set, and writes down how swipes begin
// and are cancelled. The end of a dismissal is not written down, so a card that goes leaves only
// its "begin" in `events`.
struct Screen : FUETableViewController {
    bool tableViewCanSwipeToDismissAtSection(UITableView&, size_t section) override { return section != fixedSection; }
    void tableViewWillBeginSwipeToDismissAtSection(UITableView&, size_t section) override {
        events.push_back("begin " + std::to_string(section));
    }
    void tableViewDidCancelSwipeToDismissAtSection(UITableView&, size_t section) override {
        events.push_back("cancel " + std::to_string(section));
    }
    bool tableViewModelShouldMoveObject(UITableView&, const NSIndexPath&, const NSIndexPath&, const Object&) override {
        return allowsMoves;
    }
    bool tableViewModelCanEditObject(UITableView&, const NSIndexPath&, const Object&) override { return allowsDeleting; }
    // The base class still gets the call, so counting changes nothing about how the cell is shown.
    void tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) override {
        FUETableViewController::tableViewWillDisplayCell(table, cell, path);
        ++paintings;
    }

    // No section has this index, so every card may be thrown away until a test names one that may
    // not.
    size_t fixedSection = SIZE_MAX;
    bool allowsMoves = true, allowsDeleting = false;
    Texts events;
    int paintings = 0;
};

// The screen is 320 points wide, with two pixels to the point.
struct CardTables : testing::Test {
    // The fixed typesetter makes text measure the same on every machine; the exact heights and
    // line breaks expected below depend on it. All of this is set before `show` makes the first
    // view.
    CardTables() {
        Typesetter::use(make<FixedTypesetter>());
        UIDevice::current().screenWidth = 320;
        UIDevice::current().screenHeight = 568;
        UIDevice::current().screenScale = 2;
    }
    // Makes the screen on the first call only. Later calls put a new model into the same table, so
    // cells and headers left from the previous list would show up as failures.
    void show(const TableViewModel::List& list) {
        if (!screen) {
            screen = make<Screen>();
            window = make<UIWindow>();
            window->setRootViewController(screen);
            window->makeKeyAndVisible();
            // The table is null until the view is loaded, so it is read only after the window has
            // been made visible.
            table = screen->tableView();
            // The actions stand before the screen as the delegate: they see taps first, and the
            // screen still gets the calls it overrides.
            table->setDelegate(actions->forwardingTo(screen));
        }
        model = make<FUETableViewModel>(list, screen);
        screen->setModel(model);
        // Long enough for animations and for the delayed reload after a move to finish before a
        // test looks.
        world.run(1s);
    }
    // Lays out first, because a table hands out cells only for rows that are on screen and
    // inserted or resized rows get their cells during layout.
    std::shared_ptr<UITableViewCell> cell(size_t section, size_t row) {
        window->layoutIfNeeded();
        return table->cellForRowAtIndexPath(at(section, row));
    }
    // Compares image pointers and not pixels, so it depends on the style handing out the same
    // image whenever it is asked for the same shape.
    bool hasShape(UITableViewCell& cell, bool first, bool last) {
        return std::static_pointer_cast<UIImageView>(cell.backgroundView())->image() ==
               screen->cellStyle->backgroundImage(first, last, false, true);
    }
    // The header's first subview is itself a cell painted as a card. The section needs a title:
    // without one there is no header view to look into.
    UITableViewCell& headerCard(size_t section) {
        return static_cast<UITableViewCell&>(*table->fue_headerViewForSection(section)->subviews().front());
    }
    // Searches depth first and passes over empty labels, so a cell's unused label is not taken for
    // its text. Returns null if no label has a text.
    static std::shared_ptr<UILabel> labelIn(const UIView& view) {  // the first with a text
        for (const auto& inner : view.subviews()) {
            const auto label = std::dynamic_pointer_cast<UILabel>(inner);
            if (label && !label->text().empty()) return label;
            if (const auto found = labelIn(*inner)) return found;
        }
        return nullptr;
    }
    // Reads the title that the header card really carries, not the model's, so that a header left
    // at the wrong section is noticed.
    std::string keptTitle(size_t section) {
        return static_cast<FUECardTableViewCell&>(headerCard(section)).cardContentView()->accessibilityLabel().value_or("");
    }
    // Drags along the middle of the section's first row, which must be on screen. Starting at 40
    // for a swipe to the right and at 280 for one to the left leaves room for 200 points: the
    // finger ends at 240 or 80. `rest` is how long it then stays down.
    void swipe(size_t section, double way, Duration duration, Duration rest) {
        const double y = User::middleOf(*cell(section, 0)).y, x = way > 0 ? 40 : 280;
        user.drag({x, y}, {x + way, y}, duration, rest);
    }

    // Members are made in this order and destroyed in reverse, so the simulated world exists
    // before the user, the window and the table and outlives them.
    SimulatedWorld world;
    User user;
    const std::shared_ptr<TableViewActions> actions = make<TableViewActions>();
    std::shared_ptr<Screen> screen;
    std::shared_ptr<UIWindow> window;
    std::shared_ptr<FUETableView> table;
    std::shared_ptr<FUETableViewModel> model;
};

TEST_F(CardTables, RowsHeadersAndFootersHaveRoomForTheCardsEdges) {
    show({"A", row("a"), row("b"), row("c"), "B", row("d"), "", row("e")});
    // A height is the content plus its edges: 1.5 at the top and bottom of a card, and 1 below a
    // row that has another under it. So a middle row is 50 + 1 = 51 and a lone one is 1.5 + 50 +
    // 1.5 = 53. Across, the card is 320 - 2 * 9 = 302 wide and its content 302 - 2 * 1.5 = 299.
    const struct {
        size_t section, row;
        double height, contentTop, contentHeight;
    } cases[] = {{0, 0, 51.5, 1.5, 49}, {0, 1, 51, 0, 50}, {0, 2, 51.5, 0, 50}, {1, 0, 53, 1.5, 50}};
    for (const auto& c : cases) {
        EXPECT_EQ(cell(c.section, c.row)->backgroundView()->frame(), CGRect(9, 0, 302, c.height)) << c.row;
        EXPECT_EQ(cell(c.section, c.row)->contentView()->frame(), CGRect(10.5, c.contentTop, 299, c.contentHeight)) << c.row;
    }
    std::vector<double> bands;
    for (size_t section = 0; section < 3; ++section)
        bands.insert(bands.end(), {table->rectForHeaderInSection(section).height, table->rectForFooterInSection(section).height});
    // Header and footer heights by turns. The first header is a point higher than the second, the
    // last footer ten points higher than the others, and the section without a title keeps 10
    // points of space but gets no header view.
    EXPECT_EQ(bands, (std::vector<double>{62, 1, 61, 1, 10, 11}));
    // The card starts 10 points down and ends at 63, two points past its own band of 61, so it
    // reaches over the top of the first row.
    EXPECT_EQ(headerCard(1).frame(), CGRect(9, 10, 302, 53));
    EXPECT_EQ(table->fue_headerViewForSection(2), nullptr);

    table->setTableHeaderView(FUETableCellStyle::nilHeaderViewForTableView(*table));
    // The first row still starts right under the 62 points of the first section header, so this
    // table header adds no height.
    EXPECT_EQ(table->rectForRowAtIndexPath(at(0, 0)).y, 62);
}

TEST_F(CardTables, ADisabledRowDoesNothing) {
    Texts done;
    const auto acting = [&](const std::string& title) {
        const auto made = row(title);
        // `title` is copied because the action runs after `acting` has returned; `done` may be
        // captured by reference since it outlives the taps.
        actions->attachTapAction(made, [&done, title](auto&, auto&) {
            done.push_back(title);
            return true;
        });
        return made;
    };
    const auto disabled = acting("b");
    disabled->enabled = false;
    show({acting("a"), disabled});
    for (const size_t row : {0, 1}) user.tap(*cell(0, row));
    EXPECT_EQ(done, Texts{"a"});
}

TEST_F(CardTables, ControlsToDeleteARowLieOnItsCardAndBesideItsText) {
    for (const auto idiom : {UIDevice::Phone, UIDevice::Pad}) {
        UIDevice::current().idiom = idiom;
        const std::string words = "words that need more than one line where buttons stand beside them";
        const auto lines = row(words);
        // Zero means as many lines as the text needs, so this row has to grow when the controls
        // narrow its text.
        lines->numberOfTextLines = 0;
        show({row("a"), make<FUETextCellObject>(words), row(words), lines, make<FUECheckboxCellObject>(words)});
        // Must be set before editing starts, since the model asks the screen whether a row can be
        // edited.
        screen->allowsDeleting = true;
        table->setEditing(true);
        for (const size_t place : {0, 1, 2, 3, 4}) {
            const auto edited = cell(0, place);
            // Taps the control at the left edge of the row, which brings out the second one; the
            // count below expects both.
            user.tap(CGPoint{30, User::middleOf(*edited).y});
            world.run(1s);
            const CGRect card = edited->backgroundView()->frame().insetBy({0, 1, 0, 1});
            const auto label = labelIn(*edited->contentView());
            const CGRect text = edited->convertRectFromView(label->bounds(), label.get());
            // The label must be as high as its text needs at the width it was left with, give or
            // take a point, or lines would be cut off.
            EXPECT_GE(text.height + 1, label->sizeThatFits({text.width, 0}).height) << place;
            EXPECT_TRUE(text.y >= 0 && text.maxY() <= card.maxY()) << place;
            int controls = 0;
            for (const auto& control : edited->subviews()) {
                if (!dynamic_cast<UIButton*>(control.get())) continue;
                ++controls;
                const CGRect frame = control->frame();
                EXPECT_TRUE(frame.x >= card.x && frame.maxX() <= card.maxX()) << place;
                // Each control lies wholly to the right or wholly to the left of the text.
                EXPECT_TRUE(frame.x >= text.maxX() || frame.maxX() <= text.x) << place;
            }
            EXPECT_EQ(controls, 2) << place;
        }
        table->setEditing(false);
    }
}

TEST_F(CardTables, CardsKeepFurtherFromTheSidesOfAWideTablet) {
    UIDevice::current().idiom = UIDevice::Pad;
    const auto inset = [](double width, UITableViewStyle style) {
        return FUETableCellStyle::standard().backgroundViewHorizontalInsetForTableView(*make<UITableView>(CGRect(0, 0, width, 100), style));
    };
    // 320 is the last width that keeps the narrow inset. One point more gives 30 in a grouped
    // table and 17 in a plain one.
    EXPECT_EQ(inset(320, UITableViewStyleGrouped), 9);
    EXPECT_EQ(inset(321, UITableViewStyleGrouped), 30);
    EXPECT_EQ(inset(321, UITableViewStylePlain), 17);
}

TEST_F(CardTables, AnAccessoryTakesRoomFromHeightAndLayout) {
    const std::string justFits = std::string(15, 'a') + " " + std::string(15, 'a');  // in 269 points, but not in 251
    // Two objects with the same text, because an action is attached to an object and only one of
    // them is to get the arrow.
    const std::shared_ptr<NSObject> plain = make<FUEWrappedTextContentViewObject>(justFits),
                                    leading = make<FUEWrappedTextContentViewObject>(justFits);
    show({plain, actions->attachNavigationAction(leading, stay), actions->attachDetailAction(row("c"), stay)});
    EXPECT_EQ(cell(0, 0)->frame().height, 51.5);
    // The arrow narrows the text until its second word wraps, so the height has to be worked out
    // for the same width that layout uses.
    EXPECT_EQ(cell(0, 1)->frame().height, 65);
    const CGRect arrow = cell(0, 1)->accessoryView()->frame();
    // 311 is the right edge of the card, 320 - 9.
    EXPECT_EQ(arrow.maxX(), 311 - 16);
    EXPECT_EQ(cell(0, 1)->contentView()->frame().width, 299 - arrow.width - 6);
    EXPECT_EQ(cell(0, 2)->contentView()->frame().width, 299 - 50);

    // The same table now shows rows without actions, so cells that are used again must have
    // dropped their accessories.
    show({plain, plain});
    EXPECT_EQ(cell(0, 0)->accessoryView(), nullptr);
    EXPECT_EQ(cell(0, 1)->accessoryView(), nullptr);
}

TEST_F(CardTables, OnlyARowWithAnActionLooksSelected) {
    show({"A", row("a"), actions->attachTapAction(row("b"), stay)});
    ASSERT_TRUE(user.tap("a"));
    EXPECT_FALSE(cell(0, 0)->isSelected());
    ASSERT_TRUE(user.tap("b"));
    EXPECT_TRUE(cell(0, 1)->isSelected());
    // Called directly, as when the user comes back to the screen;
    // `clearsSelectionOnViewWillAppear` is on by default.
    screen->viewWillAppear(false);
    EXPECT_FALSE(cell(0, 1)->isSelected());
}

TEST_F(CardTables, NeighboursAreRepaintedWhenRowsComeAndGo) {
    show({"A", row("a")});
    table->insertRowsAtIndexPaths(model->addObject(row("b")), fade);
    // Row "a" was not inserted itself, but it is no longer the last one and has to lose its closed
    // bottom edge.
    EXPECT_TRUE(hasShape(*cell(0, 0), true, false));
    table->deleteRowsAtIndexPaths(model->removeObjectAtIndexPath(at(0, 0)), fade);
    EXPECT_TRUE(hasShape(*cell(0, 0), true, true));
    // A header card is closed at the bottom only when its section has no rows.
    EXPECT_TRUE(hasShape(headerCard(0), true, false));

    table->beginUpdates();
    table->beginUpdates();
    // The model is already empty here, yet the header keeps its old shape until the outer block
    // ends, because the table applies the changes only then.
    table->deleteRowsAtIndexPaths(model->removeObjectAtIndexPath(at(0, 0)), fade);
    table->endUpdates();
    EXPECT_TRUE(hasShape(headerCard(0), true, false)) << "not before the outermost block ends";
    table->endUpdates();
    EXPECT_TRUE(hasShape(headerCard(0), true, true));
}

TEST_F(CardTables, HeadersStayWithTheirSections) {
    show({"A", row("a"), "B", row("b"), "C", row("c")});
    const auto b = table->fue_headerViewForSection(1);
    table->deleteSections(model->removeSectionAtIndex(0), fade);
    // Compares the views themselves: a header moves along with its section and is not made anew.
    EXPECT_EQ(table->fue_headerViewForSection(0), b);
    table->insertSections(model->insertSectionWithTitle("D", 0), fade);
    EXPECT_EQ(table->fue_headerViewForSection(1), b);

    table->beginUpdates();  // deletions count as things were, whichever is told first
    // The sections are D, B, C. The model drops B and puts E in front, which leaves E, D, C. The
    // table hears of the insertion first, but its deletion of 1 still means B, the second section
    // before the block began.
    model->removeSectionAtIndex(1);
    table->insertSections(model->insertSectionWithTitle("E", 0), fade);
    table->deleteSections({1}, fade);
    table->endUpdates();
    world.run(1s);
    EXPECT_EQ((Texts{keptTitle(0), keptTitle(1), keptTitle(2)}), (Texts{"E", "D", "C"}));

    show({"F", row("f")});
    EXPECT_EQ(keptTitle(0), "F");
}

TEST_F(CardTables, AfterAnyChangesEveryCardLooksAsItsModelSays) {
    // Each added section gets a title of its own, so a header that stayed behind cannot pass for
    // the right one.
    int titles = 0;
    const auto anySection = [&] { return size_t(randomBelow(model->numberOfSectionsInTableView(*table))); };
    const auto rowsIn = [&](size_t section) { return model->tableViewNumberOfRowsInSection(*table, section); };
    const auto addSection = [&](size_t section) { return model->insertSectionWithTitle(std::to_string(++titles), section); };
    // Every removal here is paired with an insertion, so `anySection` has a section to choose
    // from. The last change sets the same model again, which must leave the headers right as well.
    const std::function<void(size_t)> changes[] = {
        [&](size_t section) { table->insertRowsAtIndexPaths(model->addObject(row("a"), section), fade); },
        [&](size_t section) { table->insertSections(addSection(section), fade); },
        [&](size_t section) {  // under another title
            model->removeSectionAtIndex(section);
            table->reloadSections(addSection(section), fade);
        },
        [&](size_t section) {
            table->beginUpdates();
            // The index is taken before the new section goes in at 0, as the table counts
            // deletions by the old order.
            const NSIndexSet gone = model->removeSectionAtIndex(section);
            table->insertSections(addSection(0), fade);
            table->deleteSections(gone, fade);
            table->endUpdates();
        },
        [&](size_t section) {
            // An empty section has no row to move. Row 0 is a valid target even in an empty
            // section.
            if (rowsIn(section)) model->tableViewMoveRow(*table, at(section, 0), at(anySection(), 0));
        },
        [&](size_t) { screen->setModel(model); },
    };
    for (int round = 0; round < seeds(30); ++round) {
        show({"A", row("a"), "B", row("b"), row("c")});
        for (int step = 0; step < 6; ++step) {
            changes[randomBelow(std::size(changes))](anySection());
            // Waits 0 to 300 ms, so the next change can come while an animation runs or before the
            // delayed reload after a move.
            world.run(100ms * randomBelow(4));
        }
        world.run(1s);
        for (size_t section = 0; section < table->numberOfSections(); ++section) {
            // A header that is off screen has no view to compare.
            if (!table->headerViewForSection(section)) continue;
            ASSERT_EQ(table->headerViewForSection(section), table->fue_headerViewForSection(section)) << round;
            ASSERT_EQ(keptTitle(section), model->tableViewTitleForHeader(*table, section)) << round;
            ASSERT_TRUE(hasShape(headerCard(section), true, rowsIn(section) == 0)) << round;
        }
        for (const NSIndexPath& path : table->indexPathsForVisibleRows())
            ASSERT_TRUE(hasShape(*cell(path.section(), path.row()), path.row() == 0, path.row() + 1 == rowsIn(path.section()))) << round;
    }
}

TEST_F(CardTables, MovesReloadTheRowsOnceAndAMomentLater) {
    show({row("a"), row("b"), row("c"), "", row("d")});
    screen->paintings = 0;
    model->tableViewMoveRow(*table, at(0, 0), at(0, 2));
    world.run(240ms);
    // Nothing is repainted within 240 ms of the move; after that the three rows and the one in the
    // other section are painted once each, which makes 4.
    EXPECT_EQ(screen->paintings, 0);
    world.run(1s);
    EXPECT_EQ(screen->paintings, 4);
    EXPECT_TRUE(hasShape(*cell(0, 2), false, true));

    screen->allowsMoves = false;
    EXPECT_NO_THROW(model->tableViewMoveRow(*table, at(0, 0), at(1, 0)));
}

TEST_F(CardTables, ACardThatIsThrownFarOrFastEnoughGoes) {
    // A finger that rests for 300 ms has lost its speed, so distance alone decides: 100 points are
    // too few and 200 are enough, either way. The last case covers only 140 points but is let go
    // in full motion.
    const struct {
        double way;
        Duration duration, rest;
        bool goes;
    } cases[] = {{100, 300ms, 300ms, false}, {200, 300ms, 300ms, true}, {-200, 300ms, 300ms, true}, {140, 80ms, 0ms, true}};
    for (const auto& c : cases) {
        show({"A", row("a"), "B", row("b"), row("c"), "C", row("d")});
        screen->tableViewAnimations()->setEnableSwipeToDismissSection(true);
        screen->events.clear();
        swipe(1, c.way, c.duration, c.rest);
        world.run(1s);
        EXPECT_EQ(screen->events, c.goes ? Texts{"begin 1"} : (Texts{"begin 1", "cancel 1"})) << c.way;
        // When B has gone, C has moved up to index 1.
        EXPECT_EQ(keptTitle(1), c.goes ? "C" : "B") << c.way;
        // Either way the picture of the card is taken off the screen, and the cells it stood in
        // for can be seen again.
        EXPECT_EQ(screen->tableViewAnimations()->dismissSnapshotView()->superview(), nullptr);
        for (const auto& shown : table->visibleCells()) EXPECT_EQ(shown->alpha(), 1) << c.way;
    }
}

TEST_F(CardTables, ACardSlidesAndThenSwingsUnderTheFinger) {
    show({"A", row("a")});
    screen->tableViewAnimations()->setEnableSwipeToDismissSection(true);
    const auto during = [&](double way) {
        std::pair<CGAffineTransform, double> seen;
        // The drag takes 200 ms and the finger then rests for 400, so at 400 ms the card is held
        // at its full distance. The real cell is hidden while the picture stands in for it.
        mainQueue()->after(400ms, [&] {
            const auto card = screen->tableViewAnimations()->dismissSnapshotView();
            seen = {card->transform(), card->alpha()};
            EXPECT_EQ(cell(0, 0)->alpha(), 0);
        });
        swipe(0, way, 200ms, 400ms);
        world.run(1s);
        return seen;
    };
    EXPECT_EQ(during(40), std::pair(CGAffineTransform::translation(40, 0), 1.0));
    const auto swung = during(-105);
    // Only the part of the way beyond 50 points turns the card: 105 - 50 = 55, over the screen's
    // width of 320, times 30 degrees in radians. That is about 0.09 radians; at 40 points the card
    // only slides.
    EXPECT_NEAR(std::asin(swung.first.b), -55.0 / 320 * 0.5235987755982988, 1e-9);
    // This point, 400 lower, has moved only about 59.5 points while the finger moved 105.
    EXPECT_NEAR(swung.first.apply({0, 400}).x, -105 * 0.5669872981077806, 1e-9) << "it turns about a point far below";
    EXPECT_DOUBLE_EQ(swung.second, 0.75);
}

TEST_F(CardTables, APanThatTakesNoCardTellsNothing) {
    show({"A", row("a"), "B", row("b")});
    swipe(1, 200, 200ms, 0ms);  // switched off
    screen->tableViewAnimations()->setEnableSwipeToDismissSection(true);
    // Section 0 now refuses, which must stop the swipe before any "begin" is told.
    screen->fixedSection = 0;
    swipe(0, 200, 200ms, 0ms);
    // Two cards of one row end about 241 points down, so this drag touches no card.
    user.drag({40, 500}, {280, 500});
    world.run(1s);
    EXPECT_EQ(screen->events, Texts{});
    EXPECT_EQ(table->numberOfSections(), 2u);
}

TEST_F(CardTables, ASwipeEndsWhenTheTableChangesUnderIt) {
    // The jobs read `model` and `table` when they run, so each works on the list that was shown
    // last.
    const Job changes[] = {[&] { table->insertSections(model->insertSectionWithTitle("New", 0), fade); },
                           [&] { table->deleteSections(model->removeSectionAtIndex(1), fade); },
                           [&] {
                               model->removeSectionAtIndex(0);
                               table->reloadData();
                           }};
    for (const Job& change : changes) {
        show({"A", row("a"), "B", row("b"), "C", row("c")});
        screen->tableViewAnimations()->setEnableSwipeToDismissSection(true);
        size_t sections = 0;
        // At 300 ms the finger has gone its 200 points and is still down, so without the change
        // this swipe would throw the card away on release.
        mainQueue()->after(300ms, [&] {
            change();
            sections = table->numberOfSections();
        });
        swipe(1, 200, 200ms, 200ms);
        world.run(1s);
        // The count taken right after the change must still hold at the end: letting go may not
        // remove whichever section now has the swiped index.
        EXPECT_EQ(table->numberOfSections(), sections) << "another card has gone in its place";
        for (const auto& view : table->subviews()) EXPECT_EQ(view->alpha(), 1);
    }
}

TEST_F(CardTables, AVeryLongCardScrollsAndCanBeThrown) {
    show(TableViewModel::List(1000, row("a")));
    screen->tableViewAnimations()->setEnableSwipeToDismissSection(true);
    // A vertical drag has to stay a scroll and start no swipe.
    user.drag({100, 400}, {100, 200}, 200ms, 200ms);
    EXPECT_GT(table->contentOffset().y, 150);
    EXPECT_EQ(screen->events, Texts{});
    user.drag({40, 300}, {240, 300});
    // The card is some 51,000 points high, 1000 rows of about 51, so the picture that moves must
    // cover only a part of it.
    EXPECT_LT(screen->tableViewAnimations()->dismissSnapshotView()->bounds().height, 2000);
    EXPECT_EQ(table->numberOfSections(), 0u);
}

TEST_F(CardTables, AHastyUserLeavesNoCardHidden) {
    TableViewModel::List list;
    for (const char* title : {"A", "B", "C", "D", "E", "F", "G", "H"}) list.insert(list.end(), {title, row("a"), row("b")});
    for (int round = 0; round < seeds(30); ++round) {
        show(list);
        screen->tableViewAnimations()->setEnableSwipeToDismissSection(true);
        for (int step = 0; step < 12; ++step) {
            const CGPoint from{double(20 + randomBelow(280)), double(30 + randomBelow(500))};
            const double way = double(randomBelow(400)) - 200;
            // Three drags in four go sideways and the rest up or down, for 40 to 160 ms. The
            // pauses of at most 200 ms let a new touch land while the last card is still moving.
            user.drag(from, randomBelow(4) ? CGPoint{from.x + way, from.y} : CGPoint{from.x, from.y + way}, 40ms * (1 + randomBelow(4)));
            world.run(50ms * randomBelow(5));
        }
        world.run(3s);
        for (const auto& view : table->subviews()) {
            ASSERT_EQ(view->alpha(), 1) << round;
            // The picture of a swiped card is an image view, so one left among the table's
            // subviews means a swipe was not cleaned up.
            ASSERT_FALSE(dynamic_cast<UIImageView*>(view.get())) << round;
        }
    }
}

TEST_F(CardTables, TheHeaderCastsAShadowWhileRowsLieUnderIt) {
    show(TableViewModel::List(30, row("a")));
    // The screen leaves the window before the navigation controller takes it in, as a controller
    // cannot be the window's root and another's child at once.
    window->setRootViewController(nullptr);
    const auto navigation = make<FUEUINavigationController>(screen);
    window->setRootViewController(navigation);
    screen->headerShadowOffset = 44;
    world.run(1s);
    const auto shadow = dynamic_cast<FUEUINavigationHeaderView&>(*navigation->headerView()).bottomShadowView();

    table->setContentOffset({0, 10});
    EXPECT_TRUE(shadow->isHidden()) << "only for what the user does";
    user.drag({100, 400}, {100, 300}, 200ms, 200ms);
    EXPECT_FALSE(shadow->isHidden());
    // `headerShadowOffset` moves the shadow 44 points further down than it would lie by itself.
    EXPECT_EQ(shadow->frame().y, 80 + 44);
    // Pulls the rows down by more than they were scrolled; once the table has settled at its top,
    // nothing lies under the header.
    user.drag({100, 150}, {100, 450});
    world.run(1s);
    EXPECT_TRUE(shadow->isHidden());
}

TEST_F(CardTables, ATransparentCellLiesWhereACardWould) {
    struct Object : FUETextContentViewObject {
        CellClass cellClass() const override { return CellClass::of<FUETransparentTableViewCell>(); }
    };
    show({make<Object>()});
    // The same frame as a lone card row, so transparent rows line up with cards; only the
    // background differs.
    EXPECT_EQ(cell(0, 0)->backgroundView()->frame(), CGRect(9, 0, 302, 53));
    EXPECT_EQ(cell(0, 0)->backgroundView()->backgroundColor(), table->backgroundColor());
}

TEST_F(CardTables, CardsFitAfterThePhoneHasTurned) {
    show({"A", actions->attachNavigationAction(row("a"), stay)});
    ASSERT_TRUE(user.rotate(UIInterfaceOrientationLandscapeLeft));
    // The table is visible again and is the view's only child, so nothing of the picture used for
    // turning is left.
    EXPECT_FALSE(table->isHidden());
    EXPECT_EQ(screen->view()->subviews().size(), 1u);
    // The screen is now 568 points wide, and 568 - 2 * 9 = 550.
    EXPECT_EQ(cell(0, 0)->backgroundView()->frame().width, 550);
    EXPECT_EQ(headerCard(0).frame().width, 550);
}

TEST_F(CardTables, ATextCellIsAsHighAsItsTextOrItsPicture) {
    show({make<FUETextCellObject>(), make<FUETextCellObject>("a", CGContext({29, 60}, 1).image()), make<FUETextCellObject>()});
    // Without text or picture a row keeps a least height of 44, plus the 1.5 edge of the first
    // row. The picture makes the next one 10 + 60 + 10 = 80, plus the 1 of a middle row.
    EXPECT_EQ(cell(0, 0)->frame().height, 44 + 1.5);
    EXPECT_EQ(cell(0, 1)->frame().height, 80 + 1);
    EXPECT_EQ(cell(0, 1)->imageView()->frame(), CGRect(15, 10, 29, 60));
    // The text starts 10 points after the picture: 15 + 29 + 10 = 54.
    EXPECT_EQ(cell(0, 1)->textLabel()->frame().origin(), (CGPoint{54, 30}));
}

TEST_F(CardTables, AScreenReaderReadsEachRowAsOneAndNoEmptyLabel) {
    show({make<FUETextCellObject>("a"), make<SubtitleCellObject>("b", "c")});
    Texts read;
    for (const auto& element : UIScreenReader::current().elements()) read.push_back(element->accessibilityLabel().value_or("nothing"));
    EXPECT_EQ(read, (Texts{"a", "b, c"}));
}

// Overriding these hooks must change the height worked out beforehand and the layout alike; if
// only one followed them, the text would not fit its row.
TEST_F(CardTables, ATextCellsHooksHoldForHeightAndLayout) {
    struct Cell : FUETextCell {
        using FUETextCell::FUETextCell;
        double minimumTextFontSize() const override { return 10; }
        bool detailTextLabelIsAttributed() const override { return true; }
        int64_t numberOfDetailTextLines() const override { return 0; }
        LabelText detailTextFromObject(const NSObject&) const override {
            return NSAttributedString("a\nb", {.font = UIFont::systemFontOfSize(20)});
        }
    };
    struct Object : TitleCellObject {
        using TitleCellObject::TitleCellObject;
        CellClass cellClass() const override { return CellClass::of<Cell>(); }
    };
    show({make<Object>(std::string(100, 'a'))});
    // Room above and below takes 20, the title one line of 12 in its smallest font, the detail two
    // lines of 24, and the edges of a lone row 1.5 each.
    EXPECT_EQ(cell(0, 0)->frame().height, 20 + 12 + 48 + 3);
    EXPECT_EQ(cell(0, 0)->textLabel()->font().pointSize(), 10);
    EXPECT_TRUE(std::dynamic_pointer_cast<AttributedLabel>(cell(0, 0)->detailTextLabel()));
    EXPECT_EQ(cell(0, 0)->detailTextLabel()->frame().height, 48);
}

TEST_F(CardTables, ACheckMarkFollowsItsObjectAndLeavesTheTextWhereItIs) {
    const auto choice = make<FUECheckboxCellObject>("aaaaaaaaaaaaaaaaaaaa bbbbbbbbbbbbbbbbbbbb");
    show({choice});
    const CGRect text = cell(0, 0)->textLabel()->frame();
    // The text wraps into two lines beside the mark, so a change of its width when the mark
    // changes would show in the frame compared below.
    EXPECT_NEAR(text.height, 2 * 19.2, 1e-9);
    choice->setChecked(true);
    EXPECT_EQ(UIScreenReader::current().elements(), UIAccessibility::Elements{cell(0, 0)});
    EXPECT_EQ(cell(0, 0)->accessibilityLabel(), choice->title);
    EXPECT_EQ(cell(0, 0)->accessibilityTraits(), UIAccessibilityTraitSelected);
    EXPECT_EQ(cell(0, 0)->textLabel()->frame(), text);

    const auto other = make<FUECheckboxCell>();
    other->shouldUpdateCellWithObject(choice);
    // The first cell lets go of the object after the second has taken it. That must not cut off
    // the second one, which still has to follow the change below.
    cell(0, 0)->prepareForReuse();
    choice->setChecked(false);
    EXPECT_EQ(std::static_pointer_cast<UIImageView>(other->accessoryView())->image(), FUECheckboxCell::emptyCheckImage());
}

TEST_F(CardTables, ACheckMarkRowIsAsHighAsItsTextNeedsBesideTheMark) {
    // The letters are added one at a time to hit the length where the text fits the full width but
    // not the width beside the mark. A height worked out without the mark would then be too small
    // and push the text above 10.
    for (size_t length = 40; length < 100; ++length) {  // somewhere there, the last word goes to a second line
        show({make<FUECheckboxCellObject>(std::string(length, 'i') + " i")});
        EXPECT_GE(cell(0, 0)->textLabel()->frame().y, 10) << length;
    }
}

TEST_F(CardTables, WherePeopleReadFromTheRightACheckMarkIsOnTheLeft) {
    // Has to come before `show`, so that the cells are made and laid out for this direction.
    readFromRightToLeft();
    show({make<FUECheckboxCellObject>("a", "b", true)});
    for (const bool isChecked : {true, false}) {
        const auto choice = cell(0, 0);
        // The mirror image of the arrow's place, 16 points inside the card's edge.
        EXPECT_EQ(choice->accessoryView()->frame().x, 9 + 16);
        const CGRect text = choice->convertRectFromView(choice->textLabel()->bounds(), choice->textLabel().get());
        EXPECT_GT(text.x, choice->accessoryView()->frame().maxX());
        EXPECT_EQ(text.maxX(), 320 - 9 - 1.5 - 15);
        EXPECT_EQ(choice->textLabel()->textAlignment(), NSTextAlignmentRight);
        // Turns the mark over for the next round, so both states are checked in the same place.
        std::static_pointer_cast<FUECheckboxCellObject>(model->objectAtIndexPath(at(0, 0)))->setChecked(!isChecked);
    }
}

}  // namespace
}  // namespace dulm
