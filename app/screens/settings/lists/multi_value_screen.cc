#include "app/screens/settings/lists/multi_value_screen.h"

#include "accounts/current_account_manager.h"
#include "app/screens/settings/entry.h"
#include "app/screens/settings/rows.h"
#include "app/screens/settings/vocabulary.h"
#include "assistant/client/account_preferences.h"
#include "foundation/categories/collections.h"
#include "platform/system/notification_center.h"
#include "platform/system/phone_user.h"
#include "ui/framework/additions/controllers.h"

namespace dulm {

CellClass JEUSettingsMultistringObject::cellClass() const { return CellClass::of<JEUSettingsMultistringCell>(); }

UIFont JEUSettingsMultistringCell::textFont() const { return JEUFontProvider::searchFontOfSize(16); }

JEUSettingsMultistringViewController::JEUSettingsMultistringViewController(Dictionary entry) : entry_(std::move(entry)) {
    setTitle(localizedInfoString(entry_).value_or(""));
}

void JEUSettingsMultistringViewController::didMake() {
    JEUAbstractSettingsViewController::didMake();
    for (const char* change : {JEUVeyAccountPreferencesDidChangeNotification, kJEUCurrentAccountDidChange})
        NSNotificationCenter::defaultCenter().addObserver(this, change, nullptr, [this](auto&) { reloadList(); });
    PhoneUser::current().former.watch(this, [this](auto&, auto&) {
        if (search_) leaveScreen(*search_, false);
    });
}

std::string JEUSettingsMultistringViewController::textOfEntry(const char* key) const {
    const auto text = entry_.find(key);
    return text == entry_.end() ? "" : localizedInfoString(text->second).value_or("");
}

void JEUSettingsMultistringViewController::viewDidLoad() {
    source_ = makeListSource(stringForKey(entry_, "DelegateClass").value_or(""));
    JEUAbstractSettingsViewController::viewDidLoad();
    tableView()->allowsSelectionDuringEditing = true;
    tableView()->setEditing(true);
    setEditing(true);
}

void JEUSettingsMultistringViewController::viewDidAppear(bool animated) {
    JEUAbstractSettingsViewController::viewDidAppear(animated);
    if (const auto search = std::exchange(search_, nullptr)) search->suggestionDelegate.reset();
}

void JEUSettingsMultistringViewController::viewDidDisappear(bool animated) {
    JEUAbstractSettingsViewController::viewDidDisappear(animated);
    reloadList();  // an offer to delete goes with the page
}

// The list

void JEUSettingsMultistringViewController::setModel(std::shared_ptr<TableViewModel> model) {
    if (model) model->delegate = weak(this);
    JEUAbstractSettingsViewController::setModel(std::move(model));
}

TableViewModel::List JEUSettingsMultistringViewController::list() {
    const auto open = weaklyOr(this, false, [this](auto&, auto&) {
        openSearch();
        return false;
    });
    TableViewModel::List list{actions()->attachNavigationAction(make<JEUTextContentViewObject>(textOfEntry("AddString")), open), ""};
    for (size_t index = 0; index < source_->userSubscriptionCount(); ++index)
        if (const auto text = source_->textForObject(source_->userSubscriptionAtIndex(index)))
            list.emplace_back(make<JEUSettingsMultistringObject>(*text));
    return list;
}

std::string JEUSettingsMultistringViewController::titleForFooterInSection(size_t section) {
    return section == values && source_->userSubscriptionCount() == 0 ? textOfEntry("EmptyString") : "";
}

// Deleting

/// A value without a text has no row.
std::optional<size_t> JEUSettingsMultistringViewController::indexOfValueInRow(size_t row) const {
    for (size_t index = 0; index < source_->userSubscriptionCount(); ++index)
        if (source_->textForObject(source_->userSubscriptionAtIndex(index)) && row-- == 0) return index;
    return std::nullopt;
}

bool JEUSettingsMultistringViewController::tableViewModelShouldDeleteObject(UITableView&, const NSIndexPath& path, const Object&) {
    if (const auto index = indexOfValueInRow(path.row())) source_->userDidRemoveSubscriptionAtIndex(*index);
    if (source_->userSubscriptionCount() > 0) return true;
    setModel(make<FUETableViewModel>(list()));
    tableView()->reloadSections({values}, UITableViewRowAnimationFade);  // says that it is empty
    return false;
}

std::optional<NSIndexPath> JEUSettingsMultistringViewController::tableViewWillSelectRow(UITableView&, const NSIndexPath& path) {
    return path.section() == values ? std::nullopt : std::optional(path);
}

// Adding

void JEUSettingsMultistringViewController::openSearch() {
    search_ = make<JEUGenericSuggestionViewController>();
    search_->setTitle(textOfEntry("AddString"));
    search_->suggestionDelegate = weak(this);
    pushViewController(search_);
}

void JEUSettingsMultistringViewController::userDidType(const std::string& text, Suggestions onSuggestionsReady) {
    source_->userDidType(text, weakly(this, [this, onSuggestionsReady](const Result<std::vector<Value>>& suggestions) {
                             if (!suggestions) return onSuggestionsReady(suggestions);
                             std::vector<Value> found = *suggestions;
                             const auto followed = source_->userSubscriptions();
                             std::erase_if(found, [&](const Value& one) {
                                 return std::ranges::any_of(followed, [&](auto& other) { return source_->isSameValue(one, other); });
                             });
                             onSuggestionsReady(found);
                         }));
}

void JEUSettingsMultistringViewController::userDidSelectSuggestion(const Value& suggestion) {
    source_->userDidSelectSuggestion(suggestion);
    reloadList();
    if (tableView()->numberOfRowsInSection(values) > 0) tableView()->selectRowAtIndexPath(NSIndexPath::forRow(0, values), true);
    popViewController();
}

}  // namespace dulm
