/*
 * Drives a table through simulated touches and time, and checks the model, the row actions, the
 * cell backgrounds, the links in labels and the pictures shown during a turn. The fixture puts a
 * table in a window and makes TableViewActions its delegate, which forwards to an Owner that notes
 * what reaches it. A test hands a flat list to show(), acts as the user, and compares the visible
 * titles or the owner's notes. The order of the notes matters, as it shows that a row's action
 * runs before the call goes on.
 */
#include <gtest/gtest.h>

#include "platform/base/result.h"
#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/ui/testing/user.h"
#include "platform/ui/text/pasteboard.h"
#include "ui/kit/table_model/attributed_label.h"
#include "ui/kit/table_model/cell_objects.h"
#include "ui/kit/table_model/grouped_cell_background.h"
#include "ui/kit/table_model/snapshot_rotation.h"
#include "ui/kit/table_model/table_view_actions.h"

namespace dulm {
namespace {

using Texts = std::vector<std::string>;
using Object = TableViewModel::Object;
// Section first, the other way round from NSIndexPath::forRow.
NSIndexPath at(size_t section, size_t row) { return NSIndexPath::forRow(row, section); }
Object row(const std::string& title) { return make<TitleCellObject>(title); }

struct TallCell : TextCell {
    using TextCell::TextCell;
    // Unlike the 44 of a title cell, so a test can tell whose height was used.
    double heightForObject(const NSObject&, const NSIndexPath&, UITableView&) const override { return 70; }
    // Puts the object's class into the reuse identifier, so TallObject and OtherTallObject don't
    // share cells although both name TallCell.
    bool shouldAppendObjectClassToReuseIdentifier() const override { return true; }
};
struct TallObject : TitleCellObject {
    using TitleCellObject::TitleCellObject;
    CellClass cellClass() const override { return CellClass::of<TallCell>(); }
};
// Adds nothing, so whatever it does in a table comes from the lookup through its parent class.
struct OtherTallObject : TallObject {};

// Stands at the end of the delegate chain and plays the model's and the label's delegate as well.
// Selected rows and links go into calls in the order they arrive.
struct Owner : UITableViewDelegate, TableViewModelDelegate, AttributedLabelDelegate {
    std::optional<double> tableViewHeightForRow(UITableView& table, const NSIndexPath& path) override {
        // The cast is to a reference, so a data source that isn't a TableViewModel throws here.
        return CellFactory::heightForRow(table, path, dynamic_cast<TableViewModel&>(*table.dataSource()));
    }
    void tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) override {
        background->tableViewWillDisplayCell(table, cell, path);
    }
    void tableViewDidSelectRow(UITableView&, const NSIndexPath& path) override { calls.push_back("row " + std::to_string(path.row())); }
    bool tableViewModelCanEditObject(UITableView&, const NSIndexPath&, const Object&) override { return true; }
    bool tableViewModelCanMoveObject(UITableView&, const NSIndexPath&, const Object&) override { return true; }
    bool tableViewModelShouldDeleteObject(UITableView&, const NSIndexPath&, const Object&) override { return allows; }
    void attributedLabelDidSelectLink(AttributedLabel&, const std::string& url) override { calls.push_back(url); }
    bool attributedLabelShouldPresentActionSheet(AttributedLabel&, const std::string&) override { return allows; }
    std::shared_ptr<GroupedCellBackground> background = make<GroupedCellBackground>();
    Texts calls;
    // Governs deletions and the label's action sheet only; editing and moving are always allowed.
    bool allows = true;
};

struct TableModel : testing::Test {
    TableModel() {
        // Set before show() brings any text into the table, so that text is measured alike in each
        // test.
        Typesetter::use(make<FixedTypesetter>());
        window->makeKeyAndVisible();
        window->addSubview(table);
        // The actions hold the owner weakly; it is the fixture's own pointer that keeps it alive.
        table->setDelegate(actions->forwardingTo(owner));
    }
    void show(const TableViewModel::List& list) {
        model = make<MutableTableViewModel>(list, owner);
        table->setDataSource(model);
        // Lets the table load its new cells before a test looks at them.
        world.run(1ms);
    }
    // Sees visible cells only: at 44 a row, the table's height of 440 has room for ten.
    Texts shown() {
        Texts texts;
        for (auto& cell : table->visibleCells()) texts.push_back(cell->textLabel()->text());
        return texts;
    }
    // The action notes its name and gives the fixed answer, where true deselects the row. It
    // captures the fixture, so it must not outlive the test.
    TableViewActions::Action note(const std::string& what, bool answer) {
        return [=, this](auto&, auto&) {
            owner->calls.push_back(what);
            return answer;
        };
    }

    // Declared first, so it exists before the window, the table and the model are built and goes
    // after them.
    SimulatedWorld world;
    std::shared_ptr<UIWindow> window = make<UIWindow>();
    std::shared_ptr<UITableView> table = make<UITableView>(CGRect(0, 100, 300, 440));
    std::shared_ptr<Owner> owner = std::make_shared<Owner>();
    std::shared_ptr<TableViewActions> actions = make<TableViewActions>();
    std::shared_ptr<MutableTableViewModel> model;
    User user;
};

TEST_F(TableModel, AFlatListBecomesSections) {
    const Object last = row("d");
    // The object "a" opens an untitled section and "Two" opens the next. The footer closes that
    // one, so "d" gets an untitled section of its own, and the last two titles make sections
    // without rows.
    show({row("a"), "Two", row("b"), row("c"), TableViewModel::Footer{"End"}, last, "", "Empty"});
    Texts sections;
    for (size_t i = 0; i < table->numberOfSections(); ++i)
        sections.push_back(model->tableViewTitleForHeader(*table, i) + std::to_string(table->numberOfRowsInSection(i)) +
                           model->tableViewTitleForFooter(*table, i));
    EXPECT_EQ(sections, (Texts{"1", "Two2End", "1", "0", "Empty0"}));
    EXPECT_EQ(model->indexPathForObject(last), at(2, 0));
    // Reading outside the model gives null, but removing throws: section 0 has one row, so there
    // is no row 1.
    EXPECT_EQ(model->objectAtIndexPath(at(9, 0)), nullptr);
    EXPECT_THROW(model->removeObjectAtIndexPath(at(0, 1)), NSException);
}

TEST_F(TableModel, ObjectsNameTheirCellsAndTheirHeights) {
    show({row("a"), make<TallObject>("b"), make<OtherTallObject>()});
    const auto cells = table->visibleCells();
    EXPECT_EQ(cells[0]->frame().height, 44);
    EXPECT_EQ(cells[1]->frame().height, 70);
    EXPECT_EQ(cells[1]->isa(), Class(typeid(TallCell)));
    EXPECT_NE(cells[1]->reuseIdentifier(), cells[2]->reuseIdentifier());
    // Copied as a number, because the cells are used again below. backgroundTagForFirst gives a
    // middle row 4 and a last row 5, each plus 8 without a divider, so the two differ in any case.
    const int lastTag = int(cells[2]->backgroundView()->tag);
    EXPECT_NE(cells[1]->backgroundView()->tag, lastTag);
    show({row("c"), make<TallObject>("d")});
    // The same two cells come back for the new model. The second was a middle row and is now the
    // last, so its background must have changed too.
    EXPECT_EQ(table->visibleCells(), (std::vector{cells[0], cells[1]}));
    EXPECT_EQ(shown(), (Texts{"c", "d"}));
    EXPECT_EQ(cells[1]->backgroundView()->tag, lastTag);
}

TEST_F(TableModel, ActionsRunAndEverythingGoesOnToTheOwner) {
    // Reaches the OtherTallObject through its parent class, but not "own", which has an action of
    // its own.
    actions->attachToClass(typeid(TallObject), {.tap = note("class", true)});
    show({actions->attachTapAction(make<TallObject>("own"), note("tap", true)),
          actions->attachNavigationAction(row("leads"), note("go", false)), make<OtherTallObject>(),
          actions->attachDetailAction(row("info"), note("detail", false))});
    EXPECT_EQ(table->cellForRowAtIndexPath(at(0, 1))->accessoryType(), UITableViewCellAccessoryDisclosureIndicator);
    // The navigation action answers false, so the row stays selected, whereas the tap on "own"
    // answers true and leaves no selection.
    EXPECT_TRUE(user.tap("leads"));
    EXPECT_EQ(table->indexPathForSelectedRow(), at(0, 1));
    EXPECT_TRUE(user.tap("own"));
    EXPECT_EQ(table->indexPathForSelectedRow(), std::nullopt);
    // Tapped by its cell, since this object was given no title to find it by.
    user.tap(*table->cellForRowAtIndexPath(at(0, 2)));
    EXPECT_TRUE(user.tap("More Info"));
    // Each action comes before its row's note. The detail button adds no "row 3", because tapping
    // it doesn't select the row.
    EXPECT_EQ(owner->calls, (Texts{"go", "row 1", "tap", "row 0", "class", "row 2", "detail"}));
    // Plain rows must not inherit the arrow or the button of the rows shown before.
    show({row("plain"), row("plain")});
    for (auto& cell : table->visibleCells()) EXPECT_EQ(cell->accessoryType(), UITableViewCellAccessoryNone);
}

TEST_F(TableModel, TheUserDeletesAndMovesRowsIfTheDelegateLetsThem) {
    show({row("a"), row("b")});
    // The model grows first, and the paths it returns tell the table what to insert.
    table->insertRowsAtIndexPaths(model->addObjectsFromArray({row("c"), row("d")}), UITableViewRowAnimationNone);
    table->setEditing(true);
    // The refusal comes first, so "b" is still there for the round that deletes it.
    for (bool allows : {false, true}) {
        owner->allows = allows;
        for (const char* name : {"Delete b", "Delete"}) {
            EXPECT_TRUE(user.tap(name));
            world.run(1s);
        }
        EXPECT_EQ(shown().size(), allows ? 3u : 4u);
    }
    // Rows a, c and d begin at 100, 144 and 188, so the drag goes from the middle of "a" into the
    // third row.
    user.drag({280, 122}, {280, 215});
    EXPECT_EQ(shown(), (Texts{"c", "d", "a"}));
}

TEST_F(TableModel, ALabelTakesTheTouchesOnItsLinksOnly) {
    show({row("a"), row("b")});
    const auto label = make<AttributedLabel>(CGRect(0, 100, 60, 80));
    label->setFont(UIFont::systemFontOfSize(10));
    label->setNumberOfLines(0);
    label->setText("aaaaaa bb cccc dddd");
    // Covers characters 7 to 13, "bb cccc". The link after it has an empty range, and no tap
    // reaches it.
    label->addLink("https://link.test", {7, 7});
    label->addLink("https://nowhere.test", {});
    label->delegate = owner;
    window->addSubview(label);
    // The first two taps hit the link. The third is on the leading "a"s, so it passes through the
    // label to row 0, which spans 100 to 144.
    for (CGPoint point : {CGPoint{45, 106}, {10, 118}, {10, 101}}) user.tap(point);
    EXPECT_EQ(owner->calls, (Texts{"https://link.test", "https://link.test", "row 0"}));
    for (bool allows : {false, true}) {
        owner->allows = allows;
        user.press({10, 118}, 1s);
        // The sheet with "Copy" is there to be tapped only if the delegate allowed it.
        EXPECT_EQ(user.tap("Copy"), allows);
    }
    EXPECT_EQ(UIPasteboard::generalPasteboard()->string(), "https://link.test");
}

TEST_F(TableModel, PicturesStandInForAViewWhileItTurns) {
    struct Turning : SnapshotRotationDelegate {
        std::shared_ptr<UIView> containerViewForSnapshotRotation(SnapshotRotation&) override { return view->superview(); }
        std::shared_ptr<UIView> rotatingViewForSnapshotRotation(SnapshotRotation&) override { return view; }
        std::shared_ptr<UIView> view;
    };
    // Kept in a variable because SnapshotRotation holds its delegate weakly.
    const auto turning = std::make_shared<Turning>();
    turning->view = table;
    const auto rotation = make<SnapshotRotation>(turning);
    // Has to come before the frame changes, since it takes the old frame and picture.
    rotation->willRotateToInterfaceOrientation(UIInterfaceOrientationLandscapeLeft, 1);
    UIView::animateWithDuration(1, [&] {
        table->setFrame({0, 0, 500, 200});
        rotation->willAnimateRotationToInterfaceOrientation(UIInterfaceOrientationLandscapeLeft, 1);
    });
    world.run(500ms);
    EXPECT_TRUE(table->isHidden());
    EXPECT_EQ(rotation->frameAfterRotation(), CGRect(0, 0, 500, 200));
    // The last subview is the old picture. Halfway through, its width is midway between 300 and
    // 500, and half of its opacity is gone.
    const auto front = window->subviews().back()->layer()->presentationLayer();
    EXPECT_NEAR(front->frame().width, 400, 2);
    EXPECT_NEAR(front->opacity(), 0.5, 0.02);
    rotation->didRotateFromInterfaceOrientation(UIInterfaceOrientationPortrait);
    EXPECT_FALSE(table->isHidden());
    // Only the table is left; both pictures are gone.
    EXPECT_EQ(window->subviews().size(), 1u);
}

}  // namespace
}  // namespace dulm
