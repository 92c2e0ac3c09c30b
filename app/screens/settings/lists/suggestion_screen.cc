#include "app/screens/settings/lists/suggestion_screen.h"

#include "assistant/client/vey_error.h"
#include "platform/text/strings_table.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/cards/vey_theme.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/table_model/spoken_row.h"

namespace dulm {

constexpr double searchBarHeight = 60, suggestionHeight = 62;

void JEUGenericSuggestionViewController::viewDidLoad() {
    FUETableViewController::viewDidLoad();
    const CGRect bounds = view()->bounds();
    searchBar_->setFrame({0, FUEDefaultHeaderHeight(), bounds.width, searchBarHeight});  // the table's own inset is for the header alone
    searchBar_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleBottomMargin;
    searchBar_->delegate = weak(this);
    headerShadowOffset = searchBarHeight;

    UITableView& table = *tableView();
    table.setFrame({0, searchBarHeight, bounds.width, bounds.height - searchBarHeight});
    table.setBackgroundColor(UIColor::colorWithWhite(243 / 255.0));
    table.separatorStyle = UITableViewCellSeparatorStyleSingleLine;
    table.separatorColor = UIColor::colorWithWhite(214 / 255.0);
    table.rowHeight = suggestionHeight;
    view()->addSubview(searchBar_);

    const auto source = suggestionDelegate.lock();
    const auto placeholder = source ? source->inputPlaceholderText() : std::nullopt;
    searchBar_->setPlaceholder(placeholder ? *placeholder : localizedStringForKey("SEARCH_PLACEHOLDER", "Search"));
    if (source) defaultSuggestions_ = source->defaultSuggestions().value_or(std::vector<Value>());
    suggestions_ = defaultSuggestions_;
    table.reloadData();
}

void JEUGenericSuggestionViewController::viewDidAppear(bool animated) {
    FUETableViewController::viewDidAppear(animated);
    mainQueue()->async(weakly(this, [this] { searchBar_->becomeFirstResponder(); }));
}

void JEUGenericSuggestionViewController::viewWillDisappear(bool animated) {
    FUETableViewController::viewWillDisappear(animated);
    searchBar_->resignFirstResponder();  // so that the keyboard goes with the screen, and not after it
    slowServer_.end();
}

void JEUGenericSuggestionViewController::scrollViewWillBeginDragging(UIScrollView& view) {
    FUETableViewController::scrollViewWillBeginDragging(view);
    searchBar_->resignFirstResponder();
}

// Searching

void JEUGenericSuggestionViewController::setUserInput(const std::string& text) {
    searchBar_->becomeFirstResponder();
    searchBar_->setText(text);
    searchBarTextDidChange(*searchBar_, text);
}

void JEUGenericSuggestionViewController::searchBarTextDidChange(UISearchBar&, const std::string&) {
    retry_.stop();
    isAnswered_ = false;
    slowServer_.begin();  // not for what the screen asks by itself
    askForSuggestions();
}

void JEUGenericSuggestionViewController::askForSuggestions() {
    const auto source = suggestionDelegate.lock();
    if (!source) return;
    const std::string text = userInput();
    const auto take = [this, text](const Result<std::vector<Value>>& suggestions) { takeSuggestions(text, suggestions); };
    source->userDidType(text, weakly(this, take));
}

void JEUGenericSuggestionViewController::takeSuggestions(const std::string& text, const Result<std::vector<Value>>& suggestions) {
    const bool isLate = text != userInput();
    if (isLate && (!suggestions || isAnswered_)) return;
    if (!isLate) slowServer_.end();
    isAnswered_ |= !isLate;
    failure_ = suggestions ? "" : suggestions.error().localizedDescription();
    suggestions_ = suggestions.valueOr({});
    shouldShowNoResultsFound_ = suggestions_.empty() && !text.empty();
    if (suggestions_.empty() && text.empty()) suggestions_ = defaultSuggestions_;
    if (tableView()) tableView()->reloadData();
    const bool mayWorkLater = !suggestions && suggestions.error().code() != JEUVeyError::NotSignedIn;
    mayWorkLater ? retry_.later(weakly(this, [this] { askForSuggestions(); })) : retry_.stop();
}

// The rows

size_t JEUGenericSuggestionViewController::tableViewNumberOfRowsInSection(UITableView&, size_t) {
    return suggestions_.empty() ? shouldShowNoResultsFound_ : suggestions_.size();
}

std::shared_ptr<UITableViewCell> JEUGenericSuggestionViewController::tableViewCellForRow(UITableView& table, const NSIndexPath& path) {
    return path.row() < suggestions_.size() ? cellForSuggestion(table, suggestions_[path.row()]) : cellForNoResults(table);
}

static std::shared_ptr<UITableViewCell> reusedOrNewCell(UITableView& table, const char* identifier, UITableViewCellStyle style) {
    const auto reused = table.dequeueReusableCellWithIdentifier(identifier);
    return reused ? reused : make<UITableViewCell>(style, identifier);
}

static void setLook(UILabel& label, JEUVeyTheme::FontVariant variant, double size, const char* color) {
    label.setFont(JEUVeyTheme::fontWithFontVariant(variant, size));
    label.setTextColor(jeu_hexColor(color));
}

std::shared_ptr<UITableViewCell> JEUGenericSuggestionViewController::cellForSuggestion(UITableView& table, const Value& suggestion) {
    const Cell cell = reusedOrNewCell(table, "JEUSettingsSuggestionViewController_Suggestion", UITableViewCellStyleSubtitle);
    const auto source = suggestionDelegate.lock();
    cell->indentationLevel = 1;
    cell->indentationWidth = 5;
    setLook(*cell->textLabel(), JEUVeyTheme::Light, 16, "212121");
    setLook(*cell->detailTextLabel(), JEUVeyTheme::Regular, 13, "878787");
    cell->textLabel()->setText(source ? source->textForObject(suggestion).value_or("") : "");
    cell->detailTextLabel()->setText(source ? source->subtextForObject(suggestion).value_or("") : "");
    speakAsOneRow(*cell);
    return cell;
}

std::shared_ptr<UITableViewCell> JEUGenericSuggestionViewController::cellForNoResults(UITableView& table) {
    const Cell cell = reusedOrNewCell(table, "JEUSettingsSuggestionViewController_NoResults", UITableViewCellStyleDefault);
    const auto source = suggestionDelegate.lock();
    const auto text = source ? source->noResultsText() : std::nullopt;
    setLook(*cell->textLabel(), JEUVeyTheme::Bold, 20, "CCCCCC");
    cell->textLabel()->setTextAlignment(NSTextAlignmentCenter);
    const std::string nothingFound = text ? *text : localizedStringForKey("SEARCH_NO_RESULTS_FOUND", "No results found");
    cell->textLabel()->setText(failure_.empty() ? nothingFound : failure_);
    return cell;
}

std::optional<NSIndexPath> JEUGenericSuggestionViewController::tableViewWillSelectRow(UITableView&, const NSIndexPath& path) {
    return suggestions_.empty() ? std::nullopt : std::optional(path);
}

void JEUGenericSuggestionViewController::tableViewDidSelectRow(UITableView& table, const NSIndexPath& path) {
    table.deselectRowAtIndexPath(path, true);
    const auto source = suggestionDelegate.lock();
    if (!source || path.row() >= suggestions_.size()) return;
    const Value picked = suggestions_[path.row()];
    source->userDidSelectSuggestion(picked);
}

}  // namespace dulm
