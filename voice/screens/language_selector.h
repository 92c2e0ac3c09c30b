/*
 * Joins a list of languages to a header that the screen owns. A tap goes from the list through
 * selectedRow_ into the shared preferences, while scrolling, colour and questions about the status
 * bar are handed on to the header. didMake attaches the header and fills the list, so the object
 * is ready for use after that step, not after its constructor.
 */
#pragma once
#include "ui/kit/controls/collection_view_controller.h"
#include "ui/kit/header/header_navigation_view.h"
#include "ui/kit/rows/checkbox_row.h"
#include "voice/speech/language_choice.h"

namespace dulm {

/// In which language the user speaks to the kit's voice search: the phone's, which is the first row, or one of a list. A tap stores the
/// choice. The screen brings its own header. Main thread.
class PNTVoiceSearchLanguageSelectorViewController : public BWLCollectionViewController,
                                                     public FUEHeaderNavigationParentViewController,
                                                     public virtual UIScrollViewDelegate {
public:
    using Languages = std::vector<PNTLanguage::Ref>;
    // The list is taken at the moment of the call, and languages that the manager gains later
    // don't reach this screen.
    static std::shared_ptr<PNTVoiceSearchLanguageSelectorViewController> newLanguageSelectorWithDefaultList();
    // The entries become the rows from 1 on, in the order given. An empty list leaves just the
    // default row.
    explicit PNTVoiceSearchLanguageSelectorViewController(Languages languageList) : languageList_(std::move(languageList)) {}

    std::optional<UIColor> headerColor() const { return headerViewController->headerView()->backgroundColor(); }
    void setHeaderColor(const std::optional<UIColor>& color) { headerViewController->headerView()->setBackgroundColor(color); }

    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) override;
    // The status bar lies over the header, so the header answers for it.
    bool prefersStatusBarHidden() const override { return headerViewController->prefersStatusBarHidden(); }
    UIStatusBarStyle preferredStatusBarStyle() const override { return headerViewController->preferredStatusBarStyle(); }

    // The header moves with the list, but the scroll view reports to its delegate, this screen.
    // Without these four calls the header would miss the scrolling.
    void scrollViewDidScroll(UIScrollView& view) override { headerViewController->scrollViewDidScroll(view); }
    void scrollViewDidEndDecelerating(UIScrollView& view) override { headerViewController->scrollViewDidEndDecelerating(view); }
    void scrollViewDidEndDragging(UIScrollView& view, bool willDecelerate) override {
        headerViewController->scrollViewDidEndDragging(view, willDecelerate);
    }
    void scrollViewWillEndDragging(UIScrollView& view, CGPoint velocity, CGPoint& target) override {
        headerViewController->scrollViewWillEndDragging(view, velocity, target);
    }

protected:
    void didMake() override;

private:
    using Row = std::shared_ptr<FUECheckboxContentViewObject>;
    // A row number, not an index into languageList_: 0 is the automatic choice.
    std::optional<size_t> storedRow() const;
    Row checkboxForLanguageName(const std::string& name, bool checked) const;
    Row rowAt(size_t index) const;
    std::string defaultLanguageTitle(bool withLocaleName) const;
    void setupModel();

    // Constant, so that row n goes on meaning entry n - 1 as long as the screen lives.
    const Languages languageList_;
    PNTVoiceSearchPreferences& voiceSearchPreferences_ = PNTVoiceSearchPreferences::sharedPreferences();
    std::optional<size_t> selectedRow_;  // none: the choice isn't in the list
};

}  // namespace dulm
