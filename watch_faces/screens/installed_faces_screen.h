#pragma once
#include "ui/kit/core/button.h"
#include "watch_faces/screens/store_screen.h"

namespace dulm {

class BXEInstalledWatchFacesMenuViewController;

class BXEInstalledWatchFacesMenuViewControllerDelegate {
public:
    virtual ~BXEInstalledWatchFacesMenuViewControllerDelegate() = default;
    /// Its navigation controller has left its parent and slid out of sight.
    virtual void installedWatchFacesMenuViewControllerWillDismiss(BXEInstalledWatchFacesMenuViewController& screen) = 0;
};

/// The faces on the watch: a tap makes one active, and a button leads to the store where the maker has one. It is the root of a
/// `FUENavigationController` that is a child of another screen, and takes that controller away when the user goes back. Main thread.
class BXEInstalledWatchFacesMenuViewController : public WatchFaceGridScreen,
                                                 public BXEInstalledWatchFacesListener,
                                                 public BXEWatchFaceStoreViewDelegate {
public:
    static constexpr double slideSeconds = 0.3;
    std::weak_ptr<BXEInstalledWatchFacesMenuViewControllerDelegate> delegate;

    void userDidSelectStore();
    void doneButtonPressed();

    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewWillDisappear(bool animated) override;
    bool accessibilityPerformEscape() override;
    void watchFaceIsInstalled(const BXRInstalledWatchFace::Ref& face) override { processUpdatedWatchFace(face); }
    void watchFaceDidUninstall(const std::string& activity, const std::string& package) override;
    void watchFaceDidActivate(const BXRInstalledWatchFace::Ref&) override { populateCollectionView(); }
    void watchFaceActivationDidFail() override;
    void watchFaceWasSelected(const BXRInstalledWatchFace::Ref& face) override { face->activate(); }
    void storeWasDismissed() override { storeViewController_ = nullptr; }

private:
    void oemSetupDidComplete() override;
    void applyOEMColors() override;
    void populateCollectionView();
    void processUpdatedWatchFace(const BXRInstalledWatchFace::Ref& face);
    std::optional<NSIndexPath> pathOfWatchFace(const std::string& componentName) const;
    void makeStoreButton();
    void updateStoreButtonStatus();
    void setStoreButtonEnabled(bool enabled);

    const std::shared_ptr<BWLButton> openStoreButton_ = BWLButton::flatButton();
    std::shared_ptr<UIViewController> storeViewController_;  // or the page of its only package; kept for the next tap
};

}  // namespace dulm
