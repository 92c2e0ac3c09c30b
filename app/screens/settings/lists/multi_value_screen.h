#pragma once
#include "app/screens/settings/abstract_settings.h"
#include "app/screens/settings/lists/suggestion_screen.h"
#include "ui/kit/tables/text_cell.h"

namespace dulm {

/// One value of such a list.
class JEUSettingsMultistringObject : public FUETextCellObject {
public:
    using FUETextCellObject::FUETextCellObject;
    CellClass cellClass() const override;
};
class JEUSettingsMultistringCell : public FUETextCell {
public:
    using FUETextCell::FUETextCell;
    UIFont textFont() const override;
};

/// A list that the user keeps: it can always be edited, and its first row leads to a search for more. The entry names the source of its
/// values. Main thread.
class JEUSettingsMultistringViewController : public JEUAbstractSettingsViewController, public JEUGenericSuggestionDelegate {
public:
    explicit JEUSettingsMultistringViewController(Dictionary entry);
    TableViewModel::List list() override;
    void setModel(std::shared_ptr<TableViewModel> model) override;
    void viewDidLoad() override;
    void viewDidAppear(bool animated) override;
    void viewDidDisappear(bool animated) override;

    // While the search screen is open
    std::optional<std::string> textForObject(const Value& suggestion) override { return source_->textForObject(suggestion); }
    std::optional<std::string> subtextForObject(const Value& suggestion) override { return source_->subtextForObject(suggestion); }
    void userDidType(const std::string& text, Suggestions onSuggestionsReady) override;
    void userDidSelectSuggestion(const Value& suggestion) override;
    std::optional<std::vector<Value>> defaultSuggestions() override { return source_->defaultSuggestions(); }
    std::optional<std::string> inputPlaceholderText() override { return textOfEntry("SearchPromptString"); }

    // Deleting
    bool tableViewModelCanEditObject(UITableView&, const NSIndexPath& path, const Object&) override { return path.section() == values; }
    bool tableViewModelShouldDeleteObject(UITableView& table, const NSIndexPath& path, const Object& object) override;
    bool tableViewShouldIndentWhileEditingRow(UITableView&, const NSIndexPath&) override { return false; }
    std::optional<NSIndexPath> tableViewWillSelectRow(UITableView& table, const NSIndexPath& path) override;

protected:
    void didMake() override;
    std::string titleForFooterInSection(size_t section) override;

private:
    static constexpr size_t values = 1;  // the section
    std::string textOfEntry(const char* key) const;
    void openSearch();
    std::optional<size_t> indexOfValueInRow(size_t row) const;

    const Dictionary entry_;
    std::shared_ptr<JEUSettingsMultistringDelegate> source_;  // from the first look on
    std::shared_ptr<JEUGenericSuggestionViewController> search_;
};

}  // namespace dulm
