/*
 * Drives the collection view controller and its rows in a simulated world, with taps, drags and
 * typing, then reads back frames, looks, row state and recorded events. The fixture puts one
 * screen into a window; tests hand it rows through show, which swaps the model and lets simulated
 * time pass. That screen is controller and delegate in one and writes what it is told into events,
 * so that comparing the list checks the order and number of calls as well. The expected sizes rest
 * on the fixed typesetter that the fixture installs.
 */
#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/ui/testing/user.h"
#include "ui/kit/controls/collection_view_controller.h"
#include "ui/kit/controls/multiline_text_field_row.h"
#include "ui/kit/controls/switch_row.h"
#include "ui/kit/controls/text_field_row.h"
#include "ui/kit/core/keyboard_watcher.h"
#include "ui/kit/rows/loading_row.h"
#include "ui/kit/rows/section_header_row.h"

namespace dulm {
namespace {

using Model = BWLCollectionViewModel;
using Texts = std::vector<std::string>;

std::shared_ptr<FUETextContentViewObject> row(const std::string& title) { return make<FUETextContentViewObject>(title); }
// Section first, as the tests read; forRow takes the same two the other way round.
NSIndexPath at(size_t section, size_t item) { return NSIndexPath::forRow(item, section); }

/// "ab|c": the titles, section by section.
std::string titlesOf(const Model& model) {
    std::string titles;
    for (size_t section = 0; section < model.numberOfSections(); ++section) {
        if (section) titles += "|";
        // The first null item ends a section, so an empty section adds nothing but its bar.
        for (size_t item = 0; const auto object = model.itemAtIndexPath(at(section, item)); ++item) titles += titleOfCellObject(*object);
    }
    return titles;
}

// The controller under test, which is also the delegate that rows point to. Rows hold it weakly,
// so the fixture has to keep it alive.
struct Screen : BWLCollectionViewController, FUEMultilineTextFieldDelegate, FUESwitchContentViewDelegate, UITextFieldDelegate {
    void collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) override {
        BWLCollectionViewController::collectionViewDidSelectItem(view, path);
        events.push_back("tapped " + titleOfCellObject(*model()->itemAtIndexPath(path)));
    }
    std::optional<BWLCollectionViewCellDividerStyle> collectionViewCellDividerStyleForSection(UICollectionView&, size_t section) override {
        // Section 1 is refused its dividers; for other sections nullopt leaves the choice to the
        // style controller.
        return section == 1 ? std::optional(BWLCollectionViewCellDividerStyleNone) : std::nullopt;
    }
    BWLCollectionViewCellAccessoryType collectionViewAccessoryType(UICollectionView&, const NSIndexPath& path) override {
        // While leading is unset no path equals it, and no row gets an accessory.
        return path == leading ? BWLCollectionViewCellAccessoryDisclosureIndicator : BWLCollectionViewCellAccessoryNone;
    }
    void switchObjectDidUpdateSwitch(FUESwitchContentViewObject&, bool on) override { events.push_back(on ? "on" : "off"); }
    // The tag is the row's elementID, so the event names the row: "3 Ada" for elementID 3.
    void textFieldDidEndEditing(UITextField& field) override { events.push_back(std::to_string(field.tag) + " " + field.text()); }
    void textFieldContentSizeChanged(UITextView&, CGSize size) override {
        events.push_back("height " + std::to_string(int(size.height)));
        // The row's height has changed with its text; without this the list would keep the old
        // frames.
        collectionViewLayout()->invalidateLayout();
    }
    std::optional<NSIndexPath> leading;
    Texts events;
};

struct Collections : testing::Test {
    Collections() {
        // Comes before the window and any row, so that their text is measured with fixed sizes.
        Typesetter::use(make<FixedTypesetter>());
        window = make<UIWindow>();
        window->setRootViewController(screen);
        window->makeKeyAndVisible();
    }
    void show(const Model::SectionedArray& rows) {
        screen->setModel(make<Model>(rows, screen));
        // Gives animations and work queued on the main queue the time to finish.
        world.run(1s);
    }
    std::shared_ptr<BWLCollectionViewCell> cell(size_t section, size_t item) {
        // Frames are read from the cell, so a layout still pending has to be done first.
        window->layoutIfNeeded();
        return std::static_pointer_cast<BWLCollectionViewCell>(screen->collectionView()->cellForItemAtIndexPath(at(section, item)));
    }
    double width() const { return window->bounds().width; }

    // Members are built in this order and destroyed in reverse: the world is there before the
    // screen is made and outlives it.
    SimulatedWorld world;
    User user;
    std::shared_ptr<Screen> screen = make<Screen>();
    std::shared_ptr<UIWindow> window;
};

TEST_F(Collections, ATextOpensASectionOnlyAfterItems) {
    EXPECT_EQ(Model().numberOfSections(), 0u);
    // The leading "x" opens no second section, as nothing stands before it. The empty text closes
    // "ab", and "y" right after it finds no items yet, so it opens none either.
    EXPECT_EQ(titlesOf(Model({"x", row("a"), row("b"), "", "y", row("c")})), "ab|c");
    // A text at the end does open a section, though no item follows.
    EXPECT_EQ(titlesOf(Model({row("a"), ""})), "a|");
}

TEST_F(Collections, TheModelMakesSectionsAndDropsEmptiedOnes) {
    Model model;
    // Adding to section 1 of an empty model makes section 0 too, still empty: "|ab".
    EXPECT_EQ(model.addItems({row("a"), row("b")}, 1), (NSIndexPaths{at(1, 0), at(1, 1)}));
    model.insertItem(row("c"), at(0, 0));
    // Pushes the later section back: "c|ab" becomes "c|d|ab", and so "a" is at (2, 0) for the next
    // line.
    model.insertSection(1, {row("d")});
    model.replaceItemAtIndexPath(at(2, 0), row("e"));
    EXPECT_EQ(titlesOf(model), "c|d|eb");
    // "d" was alone in its section, which goes with it; "eb" moves from section 2 to 1.
    model.removeItemAtIndexPath(at(1, 0));
    EXPECT_EQ(titlesOf(model), "c|eb");
    EXPECT_EQ(model.itemAtIndexPath(at(2, 0)), nullptr);
    // Item 1 is one past the end of section 0. Reading past the end gives null, but changing there
    // throws and leaves the model as it was.
    EXPECT_THROW(model.removeItemAtIndexPath(at(0, 1)), NSException);
    EXPECT_THROW(model.insertItem(row("f"), at(5, 1)), NSException);
    EXPECT_EQ(titlesOf(model), "c|eb");
}

TEST_F(Collections, RowsAreAsHighAsTheirViewsSayAtTheWidthTheyGet) {
    // As many characters as fit into the width less 30, at 8.4 each, minus the two that " a" adds
    // below. Both rows thus carry a text that just fills one line of a full-width row.
    const std::string justFits(size_t((width() - 30) / 8.4) - 2, 'a');
    // The second row's accessory takes 32 from its width. The same text then needs a second line,
    // and the row is 64 high instead of 47.
    screen->leading = at(0, 1);
    show({make<FUEWrappedTextContentViewObject>(justFits + " a"), make<FUEWrappedTextContentViewObject>(justFits + " a")});
    EXPECT_EQ(cell(0, 0)->frame(), CGRect(0, 0, width(), 47));
    EXPECT_EQ(cell(0, 1)->frame(), CGRect(0, 47, width(), 64));
    EXPECT_EQ(cell(0, 1)->hostedView()->frame(), CGRect(0, 0, width() - 32, 64));
}

TEST_F(Collections, AGridHasItsColumns) {
    screen->styleController().setCellLayoutType(BWLCollectionViewCellLayoutTypeGrid);
    screen->styleController().setGridColumnCount(3);
    screen->styleController().setGridPadding(10);
    show({row("a"), row("b"), row("c"), row("d")});
    EXPECT_NEAR(cell(0, 2)->frame().maxX(), width() - 10, 0.5);
    EXPECT_EQ(cell(0, 2)->frame().y, 10);
    // The fourth item starts the second line of the grid: 10 padding + 47 row + 10 padding = 67.
    EXPECT_EQ(cell(0, 3)->frame().origin(), (CGPoint{10, 67}));
}

TEST_F(Collections, HeadersAndFootersShowAlsoWithoutItems) {
    // Section 0 gets a header and no items, and must still take up its place above section 1.
    screen->model()->setHeader(make<FUELoadingContentViewObject>(), 0);
    screen->model()->insertSection(1, {row("a")}, make<FUESectionHeaderContentViewObject>("Above"), row("Below"));
    // The model was changed directly, not through show, so the view has to be told.
    screen->collectionView()->reloadData();
    world.run(100ms);
    EXPECT_TRUE(user.find(FUELoadingContentView::automationIdentifier));
    EXPECT_EQ(cell(1, 0)->frame().y, 88 + 47);
    EXPECT_GT(User::middleOf(*user.find("Below")).y, cell(1, 0)->frame().maxY());
}

TEST_F(Collections, DividersFollowStyleDelegateAndPlace) {
    auto& style = screen->styleController();
    style.setCellDividerStyleInsets(BWLCollectionViewCellDividerInsetLeading | BWLCollectionViewCellDividerInsetTrailing);
    show({row("a"), row("b"), "", row("c"), row("d")});
    EXPECT_EQ(cell(0, 0)->looks().lineBelow, (UIEdgeInsets{0, 72, 0, 16}));
    // Screen refuses dividers for section 1, whatever the style says.
    EXPECT_EQ(cell(1, 0)->looks().lineBelow, std::nullopt);
    style.setCellDividerInsets({.left = 16});
    style.setCellStyle(BWLCollectionViewCellStyleCard);
    // The left inset is now 16 in place of 72, not added to it; the right one stays.
    EXPECT_EQ(cell(0, 0)->looks().lineBelow, (UIEdgeInsets{0, 16, 0, 16}));
    // On a card the last row of a section has no line below it.
    EXPECT_EQ(cell(0, 1)->looks().lineBelow, std::nullopt);

    const auto lowerEdge = cell(0, 1)->looks().backgroundImage;
    // The model changes first and returns the paths of what it added; the view is then told of
    // just those.
    screen->collectionView()->insertItemsAtIndexPaths(screen->model()->addItem(row("e"), 0));
    EXPECT_TRUE(cell(0, 1)->looks().lineBelow) << "it is no longer the last";
    // The new last row takes over the card's lower edge, which "b" had until now.
    EXPECT_EQ(cell(0, 2)->looks().backgroundImage, lowerEdge);
}

TEST_F(Collections, ATapIsToldUnlessTheRowIsDisabled) {
    const auto disabled = row("b");
    disabled->enabled = false;
    show({row("a"), disabled});
    user.tap(*cell(0, 0));
    user.tap(*cell(0, 1));
    EXPECT_EQ(screen->events, Texts{"tapped a"});
    // No selection stays behind, not even on the row whose tap was told.
    EXPECT_TRUE(screen->collectionView()->indexPathsForSelectedItems().empty());
}

TEST_F(Collections, ASwitchTellsOfEachFlipOnceAndAtOnce) {
    const auto object = make<FUESwitchContentViewObject>("a", "", nullptr, false, 7, screen);
    object->switchBlock = [&](auto& flipped, int64_t id, bool on) {
        // "+" needs the object to be on as well, which shows that its state is set before the
        // block runs.
        screen->events.push_back(std::to_string(id) + (on && flipped.isOn() ? "+" : "-"));
    };
    show({row("above"), object});
    const auto control = object->switchContentView()->switchControl();
    user.tap(*control);
    // Checked before more time is run: the telling doesn't wait for the thumb's way. The block
    // comes before the delegate.
    EXPECT_EQ(screen->events, (Texts{"7+", "on"}));
    world.run(1s);
    const CGPoint middle = User::middleOf(*control);
    user.drag({middle.x + 10, middle.y}, {middle.x - 40, middle.y});
    world.run(1s);
    // Setting the switch from code adds no event; the list below ends with the user's drag.
    object->switchContentView()->setOn(true, true);
    object->switchContentView()->setSwitchEnabled(false);
    world.run(1s);
    EXPECT_EQ(screen->events, (Texts{"7+", "on", "7-", "off"}));
    // The switch is disabled now, so this tap must not turn it off.
    user.tap(*control);
    EXPECT_TRUE(object->isOn());

    show({make<FUESwitchContentViewObject>("b")});
    EXPECT_EQ(object->switchContentView(), nullptr);
    // The control is the one the old row had, left on and disabled; the new row has to reset both.
    EXPECT_TRUE(control->isEnabled() && !control->isOn()) << "used again for the new row";
}

TEST_F(Collections, AFlipCanBeTakenBackWhileItIsTold) {
    const auto object = make<FUESwitchContentViewObject>(
        "a", "", false, 0, [](auto& flipped, int64_t, bool) { flipped.switchContentView()->setOn(false, true); });
    show({row("above"), object});
    user.tap(*object->switchContentView()->switchControl());
    world.run(1s);
    EXPECT_FALSE(object->isOn());
    EXPECT_EQ(object->switchContentView()->switchControl()->thumbTrack()->value(), 0);
}

TEST_F(Collections, AFingerThatGoesUpFromASwitchScrolls) {
    const auto object = make<FUESwitchContentViewObject>("a");
    Model::SectionedArray rows(30, row("other"));
    // Far enough down for the finger to go up by 150, with plenty of rows below to scroll to.
    rows[6] = object;
    show(rows);
    const CGPoint middle = User::middleOf(*object->switchContentView()->switchControl());
    // 20 sideways against 150 up: the track gives up the pan, and the list gets it.
    user.drag(middle, {middle.x + 20, middle.y - 150}, 200ms, 200ms);
    EXPECT_GT(screen->collectionView()->contentOffset().y, 100);
    EXPECT_FALSE(object->isOn());
}

TEST_F(Collections, ASwitchThatIsDisabledUnderTheFingerShowsItsState) {
    const auto object = make<FUESwitchContentViewObject>("a");
    show({row("above"), object});
    const auto control = object->switchContentView()->switchControl();
    const CGPoint middle = User::middleOf(*control);
    // Queued before the drag, so that it strikes while the finger is still down.
    mainQueue()->after(300ms, [&] { control->setEnabled(false); });
    user.drag({middle.x - 15, middle.y}, {middle.x + 25, middle.y}, 200ms, 200ms);
    world.run(1s);
    EXPECT_FALSE(object->isOn());
    // The finger had pulled the thumb towards on; it must go back to the state that holds.
    EXPECT_EQ(control->thumbTrack()->value(), 0);
}

TEST_F(Collections, WhatIsTypedStaysWithItsRow) {
    const auto name = make<FUETextFieldContentViewObject>("Name");
    name->elementID = 3;
    name->textFieldDelegate = screen;
    show({row("above"), name});
    // The placeholder serves to find the field; without focus the typing below would prove
    // nothing.
    ASSERT_TRUE(user.tap("Name"));
    user.type("Ada");
    EXPECT_EQ(name->text, "Ada");
    const auto other = make<FUETextFieldContentViewObject>("Other");
    // Takes the row away in the middle of editing. The editing has to end while the field still
    // belongs to "Name", or the event and the text would be lost or land on "Other".
    show({other});
    EXPECT_EQ(screen->events, Texts{"3 Ada"});
    EXPECT_EQ(other->text, "");
    EXPECT_FALSE(UIKeyboard::current().isVisible());
}

TEST_F(Collections, ARowOfManyLinesGrowsAndKeepsItsCaretAboveTheKeyboard) {
    // Made first, so that it is there when the keyboard comes up.
    FUEKeyboardWatcher::sharedKeyboardWatcher();
    const auto note = make<FUEMultilineTextFieldContentViewObject>();
    note->placeholder = "Note";
    note->textFieldDelegate = screen;
    screen->setRespondsToKeyboardEvents(true);
    show({row("above"), note, row("below")});
    const double oneLine = cell(0, 1)->frame().height;
    ASSERT_TRUE(user.tap("Note"));
    user.type("ab\nc");
    // Only the line break changes the height, so there is one event for four characters. The size
    // leaves out the room for the underline.
    EXPECT_EQ(screen->events, Texts{"height 39"});
    // Heights are rounded up after adding the lines: one line takes 20, two take 39, so the row
    // grows by 19.
    EXPECT_EQ(cell(0, 1)->frame().height, oneLine + 19);

    for (int line = 0; line < 30; ++line) {
        ASSERT_TRUE(user.type("\nd"));
        // Lets the row grow and the list scroll before the next line is typed.
        world.run(500ms);
    }
    const auto view = std::static_pointer_cast<FUEMultilineTextFieldContentView>(cell(0, 1)->hostedView());
    EXPECT_TRUE(view->placeholderLabel()->isHidden());
    EXPECT_EQ(note->text, view->textView()->text());
    // In the window's coordinates, to be compared with the keyboard's frame.
    const auto caret = [&] { return view->textView()->convertRectToView(view->textView()->caretRect(), nullptr); };
    EXPECT_LE(caret().maxY(), UIKeyboard::current().frame().y);
    // The text has 2 + 30 = 32 lines, so 30 steps up take the caret from the last to the second,
    // which had been scrolled away.
    for (int line = 0; line < 30; ++line) UIKeyboard::current().press(UIEditKey::Up);
    EXPECT_GE(caret().y, 0);
}

}  // namespace
}  // namespace dulm
