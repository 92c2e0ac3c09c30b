#pragma once
#include "ui/framework/text/search_field.h"
#include "ui/framework/web/find_in_page_injector.h"

namespace dulm {

/// The field of the bar below. Its text begins at its left edge.
class JEUFindInPageSearchField : public JEUSearchField {
public:
    JEUFindInPageSearchField(const CGRect& frame, Images images);
    CGRect editingRectForBounds(const CGRect& bounds) const override;
    CGRect rightViewRectForBounds(const CGRect& bounds) const override;
};

/// The bar that finds a text in the page of a web view. Its screen lays the scrim over the page, the message view where "No results found"
/// shall show, and the bar on top of both; it resets the bar when a new page comes. Hidden at first. Main thread.
class JEUFindInPageView : public UIView, public JEUSearchFieldDelegate {
public:
    using Finished = Job;
    static constexpr double height = 48;

    JEUFindInPageView(const std::shared_ptr<JEUWebViewProtocol>& webView, std::shared_ptr<UIView> scrim,
                      std::shared_ptr<UIView> messageView);

    void show(bool show, bool animated, Finished completion = {});
    void showAnimated(bool animated, Finished completion = {});
    void closeAnimated(bool animated, bool resetQuery, Finished completion = {});
    void resetAnimated(bool animated);  // forgets the query, and takes the script out of the page
    void updateZoom() { injector->updateZoom(); }
    bool isSearching = false;  // what the last search found is marked in the page

    const std::shared_ptr<JEUWebViewFindInPageInjector> injector;
    const std::shared_ptr<UIView> scrim, messageView;
    const std::shared_ptr<UIView> contentView = make<UIView>();
    const std::shared_ptr<JEUFindInPageSearchField> searchBar;
    const std::shared_ptr<BWLButton> prevButton, nextButton, doneButton;
    const std::shared_ptr<UIImageView> shadow;

    void setHidden(bool hidden) override;
    void layoutSubviews() override;
    bool textFieldShouldReturn(UITextField&) override;
    void textFieldDidBeginEditing(UITextField&) override;
    void textFieldDidEndEditing(UITextField&) override;
    void corpusIconTapped() override {}
    bool searchFieldShouldBecomeFirstResponder(JEUSearchField&) override { return true; }
    std::optional<bool> searchFieldShouldShowClearButton(JEUSearchField& field) override { return field.isEditing() && field.hasText(); }
    void searchFieldDidClear(JEUSearchField&) override;
    void searchFieldTextDidChange(JEUSearchField&) override { searchBar->updateClearButton(); }

protected:
    void didMake() override;

private:
    void setUpScrim();
    void setUpMessageView();
    void setUpDoneButton();
    void setUpSearchBar();
    void layoutDoneButton(double barWidth);
    void layoutShadow();
    void actionSearch();
    void actionDone();
    void showButtons();
    void showNoResultsUI();
    void fadeScrim(double alpha, UIView::Completion completion = {});
    double topOutOfSight() const;

    const std::shared_ptr<UILabel> noResults_ = make<UILabel>();
};

}  // namespace dulm
