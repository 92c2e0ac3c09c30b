/*
 * Shows the languages as checkbox rows and writes a tapped choice straight to the shared
 * preferences. didMake reads the stored choice into selectedRow_, setupModel builds the rows from
 * it, and each later tap is compared with it. Row numbers run one ahead of languageList_, because
 * row 0 stands for the automatic choice.
 */
#include "voice/screens/language_selector.h"

#include "platform/ui/navigation/navigation_controller.h"
#include "voice/screens/resources.h"

namespace dulm {

constexpr double languageRowPadding = 16;

std::shared_ptr<PNTVoiceSearchLanguageSelectorViewController>
PNTVoiceSearchLanguageSelectorViewController::newLanguageSelectorWithDefaultList() {
    return make<PNTVoiceSearchLanguageSelectorViewController>(PNTLanguageManager::defaultManager().availableLanguages());
}

void PNTVoiceSearchLanguageSelectorViewController::didMake() {
    BWLCollectionViewController::didMake();
    FUEHeaderNavigationView::addToParent(*this);
    setTitle(voiceSearchText("PIRNADE_LANGUAGE_TITLE", "Language"));
    // Has to come before setupModel, which takes the check marks and the title of row 0 from it.
    selectedRow_ = storedRow();
    setupModel();
}

// The second language of the list is row 2. A stored identifier that the list lacks gives no row,
// and of two equal entries the first counts.
std::optional<size_t> PNTVoiceSearchLanguageSelectorViewController::storedRow() const {
    if (voiceSearchPreferences_.isVoiceSearchLocaleSelectionAutomatic()) return 0;
    const auto locale = voiceSearchPreferences_.voiceSearchLocale();
    for (size_t i = 0; i < languageList_.size(); ++i)
        if (languageList_[i]->identifier == locale) return i + 1;
    return std::nullopt;
}

PNTVoiceSearchLanguageSelectorViewController::Row PNTVoiceSearchLanguageSelectorViewController::checkboxForLanguageName(
    const std::string& name, bool checked) const {
    const auto position = PNTIsRightToLeftLayout() ? FUECheckboxPositionLeading : FUECheckboxPositionTrailing;
    auto row = make<FUECheckboxContentViewObject>(name, "", checked, 0, position);
    row->setPadding({languageRowPadding, languageRowPadding, languageRowPadding, languageRowPadding});
    return row;
}

// The name is read from the preferences at the time of the call, so a new choice must be stored
// before the title is made.
std::string PNTVoiceSearchLanguageSelectorViewController::defaultLanguageTitle(bool withLocaleName) const {
    const std::string title = voiceSearchText("PIRNADE_LANGUAGE_DEFAULT_TITLE", "Default");
    return withLocaleName ? format("%@ — %@", title, voiceSearchPreferences_.voiceSearchLocaleName()) : title;
}

// An empty selectedRow_ equals no number: a stored choice outside the list leaves the rows
// unchecked, the first included.
void PNTVoiceSearchLanguageSelectorViewController::setupModel() {
    BWLCollectionViewModel::SectionedArray rows{checkboxForLanguageName(defaultLanguageTitle(selectedRow_ == 0), selectedRow_ == 0)};
    for (size_t i = 0; i < languageList_.size(); ++i)
        rows.emplace_back(checkboxForLanguageName(languageList_[i]->displayName, selectedRow_ == i + 1));
    // The model gets a weak reference, so that the screen and its own model don't keep each other
    // alive.
    setModel(make<BWLCollectionViewModel>(rows, weak(this)));
}

void PNTVoiceSearchLanguageSelectorViewController::viewDidLoad() {
    BWLCollectionViewController::viewDidLoad();
    styleController().setCellStyle(BWLCollectionViewCellStyleCard);
    const auto& header = headerViewController->headerView();
    header->setTrackingScrollView(collectionView());
    header->setCanOverExtend(false);
    header->setShiftBehavior(NRVFlexibleHeaderShiftNone);
    headerViewController->addFlexibleHeaderViewToParentViewControllerView();
    header->stopForwardingTouchEventsForView(headerNavigationView->navigationBar());
}

void PNTVoiceSearchLanguageSelectorViewController::viewWillAppear(bool animated) {
    BWLCollectionViewController::viewWillAppear(animated);
    // Done at each appearance, since another screen of the same navigation controller may have
    // shown the bar in between.
    if (const auto navigation = navigationController()) navigation->setNavigationBarHidden(true);
}

// Null if the item is no checkbox row. The callers pass numbers of rows that setupModel has made.
PNTVoiceSearchLanguageSelectorViewController::Row PNTVoiceSearchLanguageSelectorViewController::rowAt(size_t index) const {
    return std::dynamic_pointer_cast<FUECheckboxContentViewObject>(model()->itemAtIndexPath(NSIndexPath::forRow(index, 0)));
}

void PNTVoiceSearchLanguageSelectorViewController::collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) {
    BWLCollectionViewController::collectionViewDidSelectItem(view, path);
    const size_t tapped = path.row();
    // A tap on the chosen row changes nothing. Rows go up to the size of the list, not one less:
    // with two languages, row 2 is the last.
    if (tapped == selectedRow_ || tapped > languageList_.size()) return;
    rowAt(tapped)->setChecked(true);
    // If the stored choice wasn't in the list, there is no old mark to clear.
    if (selectedRow_) rowAt(*selectedRow_)->setChecked(false);
    selectedRow_ = tapped;
    if (tapped == 0)
        voiceSearchPreferences_.setAutomaticVoiceSearchLocaleSelection();
    else
        voiceSearchPreferences_.setVoiceSearchLocale(languageList_[tapped - 1]->identifier);
    // Row 0 is the one row whose title depends on the choice: it carries the locale's name just
    // while it is selected.
    rowAt(0)->title = defaultLanguageTitle(tapped == 0);
    view.reloadItemsAtIndexPaths({NSIndexPath::forRow(0, 0)});
}

}  // namespace dulm
