#pragma once
#include "platform/ui/view_controller.h"
#include "ui/kit/side_panel/panel_view_controller.h"
#include "ui/kit/side_view/collection_data_source.h"
#include "ui/kit/side_view/content_view.h"

namespace dulm {

enum FUESideViewMode { FUESideViewModeItems, FUESideViewModeProfiles };

/// What the user has chosen, for the host.
class FUESideViewControllerDelegate {
public:
    using Controller = FUESideViewController;
    virtual ~FUESideViewControllerDelegate() = default;
    /// Switches accounts, at once or later, and then says whether it has; the side view takes no touches until then.
    virtual void sideViewControllerRequestedSwitchToProfile(Controller&, const FUESideViewProfileRef&, size_t /*profileIndex*/,
                                                            std::function<void(bool accepted)> completion) {
        completion(true);
    }
    virtual void sideViewControllerDidFinishSwitchingProfile(Controller&) {}
    virtual std::optional<std::string> sideViewControllerSignInButtonTitle(Controller&) { return std::nullopt; }  // none: "Sign in"
    virtual void sideViewControllerShowSignInView(Controller&) {}
    virtual bool managesProfiles() const { return false; }  // whether there is a row for the next one
    virtual void sideViewControllerShowManageProfilesView(Controller&) {}
    virtual void sideViewControllerPerformAction(Controller&, int64_t /*type*/) {}
    virtual void sideViewControllerDidSelectItemAtIndexPath(Controller&, const NSIndexPath&) {}
    virtual void sideViewControllerDidTapItemAtIndexPath(Controller&, const NSIndexPath&) {}  // selected it, or ended that
};

/// A panel for `FUEPanelViewController`: the accounts as a carousel, and below it the host's items or, behind the carousel's arrow, the
/// list of all accounts. It keeps neither accounts nor items, but asks the host for them. Main thread.
class FUESideViewController : public UIViewController,
                              public FUEPanelViewControllerChild,
                              public FUESideViewProfileDataSource,
                              public FUESideViewProfileContainerDelegate,
                              public FUESideViewCarouselViewDelegate,
                              public UICollectionViewDataSource,
                              public UICollectionViewDelegateFlowLayout {
public:
    std::weak_ptr<FUESideViewProfileDataSource> profileDataSource;
    std::shared_ptr<FUESideViewItemDataSource> itemDataSource() const { return itemDataSource_.lock(); }
    void setItemDataSource(const std::weak_ptr<FUESideViewItemDataSource>& source);
    std::weak_ptr<FUESideViewControllerDelegate> delegate;
    std::vector<FUESideViewAction> supportedActions;  // for the list of accounts
    BWLColorGroupRef colorGroup;                      // of the button to sign in, from when the view is loaded

    const FUESideViewProfileRef& selectedProfile() const { return selectedProfile_; }
    void setSelectedProfile(FUESideViewProfileRef profile);  // null: nobody is signed in
    bool disableAccountSwitching() const { return disableAccountSwitching_; }
    void setDisableAccountSwitching(bool disable);

    FUESideViewMode viewMode() const { return viewMode_; }
    void switchToViewMode(FUESideViewMode mode);

    // These concern the items, also while the accounts show.
    void reloadItemData();
    void selectItemAtIndexPath(NSIndexPath path);
    void deselectItemAtIndexPath(const NSIndexPath& path);
    void scrollToItemAtIndexPath(const NSIndexPath& path, bool animated);

    // For the list of accounts
    std::vector<FUESideViewAction> actionsForSection(size_t section) const;
    void beginSwitchToProfileAtIndex(size_t index, bool notifyDelegateFinished);

    void loadView() override;
    void viewDidAppear(bool animated) override;
    void panelViewControllerDidHidePanelViewController(FUEPanelViewController&, const Screen&) override {
        switchToViewMode(FUESideViewModeItems);
    }

    // The host says what has changed
    void numberOfProfilesChangedForProfileDataSource(FUESideViewProfileDataSource&) override;
    void profileDataSourceDidChangeProfile(FUESideViewProfileDataSource&, const FUESideViewProfileRef& profile, size_t index) override;

    // The carousel asks, and tells
    size_t numberOfProfilesInSideViewContainer(NSObject&) override;
    FUESideViewProfileRef sideViewContainerProfileAtIndex(NSObject&, size_t index) override;
    void carouselViewWillChangeViewMode(FUESideViewCarouselView&, FUESideViewCarouselViewMode mode) override;
    void carouselViewDidSelectProfile(FUESideViewCarouselView&, const FUESideViewProfileRef&, size_t index) override {
        beginSwitchToProfileAtIndex(index, false);
    }
    void carouselViewDidFinishSelectingProfile(FUESideViewCarouselView&) override { notifyDelegateSwitchingFinished(); }

    // The list asks, and tells; all of it goes on to the source of what shows now
    size_t numberOfSectionsInCollectionView(UICollectionView& list) override { return source().numberOfSectionsInCollectionView(list); }
    size_t collectionViewNumberOfItemsInSection(UICollectionView& list, size_t section) override {
        return source().collectionViewNumberOfItemsInSection(list, section);
    }
    std::shared_ptr<UICollectionViewCell> collectionViewCellForItem(UICollectionView& list, const NSIndexPath& path) override {
        return source().collectionViewCellForItem(list, path);
    }
    std::shared_ptr<UICollectionReusableView> collectionViewViewForSupplementaryElement(UICollectionView& list, const std::string& kind,
                                                                                        const NSIndexPath& path) override {
        return source().collectionViewViewForSupplementaryElement(list, kind, path);
    }
    void collectionViewDidSelectItem(UICollectionView& list, const NSIndexPath& path) override {
        source().collectionViewDidSelectItem(list, path);
    }
    void collectionViewDidDeselectItem(UICollectionView& list, const NSIndexPath& path) override {
        source().collectionViewDidDeselectItem(list, path);
    }
    std::optional<CGSize> collectionViewSizeForItem(UICollectionView& list, const NSIndexPath& path) override {
        return source().collectionViewSizeForItem(list, path);
    }
    std::optional<CGSize> collectionViewReferenceSizeForHeader(UICollectionView& list, size_t section) override {
        return source().collectionViewReferenceSizeForHeader(list, section);
    }

private:
    FUESideViewCollectionDataSource& source();
    std::shared_ptr<FUESideViewControllerDelegate> told() const {
        return orStandardAnswers<FUESideViewControllerDelegate>(delegate.lock());
    }
    void updateContentViewDisplayOptions();
    void updateMultipleSelectionState();
    void notifyDelegateSwitchingFinished() { told()->sideViewControllerDidFinishSwitchingProfile(*this); }
    void headerButtonTapped() { told()->sideViewControllerShowSignInView(*this); }

    FUESideViewCollectionItemDataSource itemSource_{*this};
    FUESideViewCollectionProfileDataSource profileSource_{*this};
    std::weak_ptr<FUESideViewItemDataSource> itemDataSource_;
    FUESideViewProfileRef selectedProfile_;
    bool disableAccountSwitching_ = false;

    std::shared_ptr<FUESideViewContentView> contentView_;  // null until the view is loaded
    FUESideViewMode viewMode_ = FUESideViewModeItems;
    std::optional<NSIndexPath> pendingSelectedItem_;  // for when the items show
    CGPoint pendingItemsContentOffset_;
};

}  // namespace dulm
