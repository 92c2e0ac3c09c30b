/*
 * Builds a settings-like table of value, switch, text and checkbox rows, and ties taps, swipes and
 * edits to them. Taps go through actions_, which stands before the page as the table's delegate,
 * while the page itself answers which section can be swiped away and which rows can be edited.
 * Both answers rest on the text of one heading. The scenes find the same rows and heading by their
 * words.
 */
#include "platform/ui/testing/user.h"
#include "simulator/gallery/pages.h"
#include "ui/kit/controls/switch_row.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/rows/weighted_value_row.h"
#include "ui/kit/table_model/table_view_actions.h"
#include "ui/kit/tables/checkbox_cell.h"
#include "ui/kit/tables/table_view_controller.h"

namespace dulm::gallery {
namespace {

/// A card table, as settings have it. The second card can be thrown away, and its rows deleted.
class CardsPage : public FUETableViewController {
    void viewDidLoad() override {
        FUETableViewController::viewDidLoad();
        const auto check = [](const Object& object, const NSIndexPath&) {
            auto& choice = static_cast<FUECheckboxCellObject&>(*object);
            choice.setChecked(!choice.checked());
            return true;
        };
        const auto edit = [this](const Object&, const NSIndexPath&) {
            tableView()->setEditing(!tableView()->isEditing(), true);
            return true;
        };
        const auto stay = [](const Object&, const NSIndexPath&) { return false; };
        actions_->attachToClass(typeid(FUECheckboxCellObject), {.tap = check});
        // The page owns actions_, so the way back to the page is a weak one; two strong ones would
        // keep each other alive.
        tableView()->setDelegate(actions_->forwardingTo(weak(this)));
        // A table that is being edited takes no taps on its rows by default. Without this, the
        // Edit row could start editing but not end it.
        tableView()->allowsSelectionDuringEditing = true;
        tableViewAnimations()->setEnableSwipeToDismissSection(true);

        const TableViewModel::List list{
            "Watch",
            actions_->attachNavigationAction(make<FUEWeightedValueContentViewObject>("Language", "English"), stay),
            make<FUESwitchContentViewObject>("Tilt to wake", "Uses more of the battery", true),
            actions_->attachTapAction(make<FUETextContentViewObject>("Edit"), edit),
            "To throw away",
            make<FUETextContentViewObject>("Weather"),
            make<FUETextContentViewObject>("Traffic"),
            "",
            actions_->attachNavigationAction(make<FUETextCellObject>("Text cell", BWLIcon::imageWithType(BWLIconSettings)), stay),
            make<FUECheckboxCellObject>("Checkbox cell", "Its texts take as many lines as they need, with the mark and without.", true)};
        setModel(make<FUETableViewModel>(list, weak(this)));
    }

    // Goes by the heading and not by an index, so it doesn't matter where the section stands. The
    // heading's words are also in the list above and in the swipe scene, and have to change
    // together.
    bool tableViewCanSwipeToDismissAtSection(UITableView& table, size_t section) override {
        return model()->tableViewTitleForHeader(table, section) == "To throw away";
    }
    bool tableViewModelCanEditObject(UITableView& table, const NSIndexPath& path, const Object&) override {
        return tableViewCanSwipeToDismissAtSection(table, path.section());
    }
    bool tableViewShouldIndentWhileEditingRow(UITableView&, const NSIndexPath&) override { return false; }

    const std::shared_ptr<TableViewActions> actions_ = make<TableViewActions>();
};

}  // namespace

Page cardsPage() { return make<CardsPage>(); }

Scenes cardsScenes() {
    const auto swipe = [](UIViewController&) {
        User user;
        // The drag runs level through the middle of the heading, from x 60 to x 190. The heading
        // has to be on the screen, as the result of the search is used unchecked.
        const CGPoint from{60, User::middleOf(*user.find("To throw away")).y};
        user.drag(from, {from.x + 130, from.y}, 200ms, 200ms);
    };
    return {tapping({"Text cell"}), tapping({"Edit"}), {"swinging back", swipe, 30ms}};
}

}  // namespace dulm::gallery
