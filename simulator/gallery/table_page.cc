/*
 * Shows a grouped table with three sections: rows with actions, cards to delete and move, and the
 * numbers from 1 to 10,000. viewDidLoad sets up the table and then calls searchBarTextDidChange
 * itself, so the first model is built in the same way as the one after each change in the search
 * bar. The work is split between two delegates: actions_ serves the table, while the page serves
 * the search bar and tells the model which rows may be edited.
 */
#include "platform/ui/table/table_view_controller.h"
#include "platform/ui/text/search_bar.h"
#include "simulator/gallery/pages.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/table_model/cell_objects.h"
#include "ui/kit/table_model/table_view_actions.h"

namespace dulm::gallery {
namespace {

/// A table made from a model: rows with actions, rows to delete and to move, and a long list that the search bar narrows.
class TablePage : public UITableViewController, public TableViewModelDelegate, public UISearchBarDelegate {
public:
    TablePage() : UITableViewController(UITableViewStyleGrouped) {}

private:
    // Counts the titles in the list below: "Actions" is 0, "Cards" 1 and "Numbers" 2. A section
    // put in front of the cards must raise it.
    static constexpr size_t editableSection = 1;

    void viewDidLoad() override {
        const auto bar = make<UISearchBar>(CGRect(0, 0, 0, 44));
        bar->setPlaceholder("Search the numbers");
        bar->delegate = strong(this);
        tableView()->setTableHeaderView(bar);
        tableView()->rowHeight = 52;
        // The table starts out in editing, where a UIKit table ignores taps on rows unless told
        // otherwise. The row that ends editing would not react without this.
        tableView()->allowsSelectionDuringEditing = true;
        tableView()->setDelegate(actions_);
        tableView()->setEditing(true);
        searchBarTextDidChange(*bar, "");
    }

    void searchBarSearchButtonClicked(UISearchBar& bar) override { bar.resignFirstResponder(); }
    // Writes the whole list anew, including the sections that don't depend on the text, and
    // replaces the model with it.
    void searchBarTextDidChange(UISearchBar&, const std::string& text) override {
        const auto icon = [](auto type) { return BWLIcon::imageWithType(type, UIColor::colorWithWhite(0.4)); };
        const auto toggle = [this](auto&, auto&) {
            tableView()->setEditing(!tableView()->isEditing(), true);
            return true;
        };
        const auto nothing = [](auto&, auto&) { return true; };
        TableViewModel::List list{"Actions",
                                  actions_->attachTapAction(make<TitleCellObject>("Edit, or stop editing", icon(BWLIconAdd)), toggle),
                                  actions_->attachNavigationAction(
                                      make<SubtitleCellObject>("Looks as if it led on", "With a subtitle", icon(BWLIconStar)), nothing),
                                  actions_->attachDetailAction(make<TitleCellObject>("Has a detail button", icon(BWLIconSearch)), nothing),
                                  "Cards",
                                  make<TitleCellObject>("Weather"),
                                  make<TitleCellObject>("Traffic"),
                                  make<TitleCellObject>("Flights"),
                                  TableViewModel::Footer{"Outside of editing, a swipe to the left offers to delete a card."},
                                  "Numbers"};
        // The text may stand anywhere in the number: "999" keeps 19 rows, namely 999, the nine
        // from 1999 to 9999 that end in it, and 9990 to 9998. An empty text is found in each
        // number, so clearing the field brings the full list back.
        for (int number = 1; number <= 10'000; ++number)
            if (std::to_string(number).find(text) != std::string::npos) list.push_back(make<TitleCellObject>(std::to_string(number)));
        // Held in a member because a UIKit table doesn't keep its data source alive.
        model_ = make<MutableTableViewModel>(list, strong(this));
        tableView()->setDataSource(model_);
    }

    // Editing is switched on for the whole table; this confines it to the cards, as the next
    // method does for moving.
    bool tableViewModelCanEditObject(UITableView&, const NSIndexPath& path, const Object&) override {
        return path.section() == editableSection;
    }
    bool tableViewModelCanMoveObject(UITableView&, const NSIndexPath& path, const Object&) override {
        return path.section() == editableSection;
    }

    const std::shared_ptr<TableViewActions> actions_ = make<TableViewActions>();
    std::shared_ptr<MutableTableViewModel> model_;
};

}  // namespace

Page tablePage() { return make<TablePage>(); }

}  // namespace dulm::gallery
