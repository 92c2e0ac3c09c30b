#pragma once
#include "analytics/gateway/network_retry.h"
#include "app/screens/settings/list_source.h"
#include "app/screens/settings/search_bar.h"
#include "ui/kit/dialogs/messages/slow_server_notice.h"
#include "ui/kit/tables/table_view_controller.h"

namespace dulm {

/// A search field above suggestions. What is searched, and what becomes of the one that the user picks, is its delegate's affair. The
/// answer for a shorter text shows until that for the whole one comes. Why there is none shows in its place, until the server can be
/// reached. Main thread.
class JEUGenericSuggestionViewController : public FUETableViewController, public UISearchBarDelegate {
public:
    JEUGenericSuggestionViewController() : FUETableViewController(UITableViewStylePlain) {}
    std::weak_ptr<JEUGenericSuggestionDelegate> suggestionDelegate;

    std::string userInput() const { return searchBar_->text(); }
    void setUserInput(const std::string& text);  // as if the user had typed it

    void viewDidLoad() override;
    void viewDidAppear(bool animated) override;
    void viewWillDisappear(bool animated) override;
    void searchBarTextDidChange(UISearchBar& bar, const std::string& text) override;
    void scrollViewWillBeginDragging(UIScrollView& view) override;

    size_t tableViewNumberOfRowsInSection(UITableView& table, size_t section) override;
    std::shared_ptr<UITableViewCell> tableViewCellForRow(UITableView& table, const NSIndexPath& path) override;
    std::optional<double> tableViewHeightForRow(UITableView& table, const NSIndexPath&) override { return table.rowHeight; }
    void tableViewWillDisplayCell(UITableView&, UITableViewCell&, const NSIndexPath&) override {}
    std::optional<NSIndexPath> tableViewWillSelectRow(UITableView& table, const NSIndexPath& path) override;
    void tableViewDidSelectRow(UITableView& table, const NSIndexPath& path) override;

private:
    using Cell = std::shared_ptr<UITableViewCell>;
    Cell cellForSuggestion(UITableView& table, const Value& suggestion);
    Cell cellForNoResults(UITableView& table);
    void askForSuggestions();
    void takeSuggestions(const std::string& text, const Result<std::vector<Value>>& suggestions);

    const std::shared_ptr<JEUSettingsSearchBar> searchBar_ = make<JEUSettingsSearchBar>();
    std::vector<Value> suggestions_, defaultSuggestions_;
    bool shouldShowNoResultsFound_ = false;
    std::string failure_;      // why there are none
    bool isAnswered_ = false;  // the text as it is now
    FUESlowServerNotice slowServer_;
    JEUNetworkRetry retry_{JEUNetworkRetry::ofNoUseWithout};
};

}  // namespace dulm
