/*
 * Shows the store's packages in a grid and opens the page of the one that is tapped. When the
 * screen appears without packages, or with an index that is no longer fresh, it asks the store. If
 * there is neither a package nor a fresh index, a progress bar, a timer and the mark of a slow
 * server start together, and endWaiting() ends all three on an answer, a failure or leaving. Once
 * isLoaded_ is set, a failed refresh changes nothing on the screen.
 */
#include "watch_faces/screens/store_screen.h"

#include "platform/text/strings_table.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "watch_faces/model/store.h"
#include "watch_faces/screens/item_screen.h"
#include "watch_faces/screens/looks.h"

namespace dulm {

constexpr double storeBarSpeed = 20, storeBarLifetimeSeconds = 20;  // for which a slow store is waited for, too

void BXEWatchFaceStoreViewController::viewDidLoad() {
    WatchFaceGridScreen::viewDidLoad();
    collectionView()->setBackgroundColor(makersColorOr(bxr_mainBackgroundColor, 0xEFF0F1));
    setNeedsStatusBarAppearanceUpdate();
}

void BXEWatchFaceStoreViewController::viewWillAppear(bool animated) {
    WatchFaceGridScreen::viewWillAppear(animated);
    const bool isIndexFresh = BXRWatchFaceStore::sharedInstance().isWatchFaceMetaDataAvailable();
    if (isLoaded_ && isIndexFresh) return;
    if (!isLoaded_ && !isIndexFresh) {
        setTitle(localizedStringForKey("WATCH_FACE_STORE_LOADING", "Loading…"));
        showProgressBar();
        // When the time is up only the message appears. The request goes on, and a late answer
        // still fills the grid and removes the message.
        patience_.schedule(storeBarLifetimeSeconds, weakly(this, [this] { showLostConnection(); }));
        slowServer_.begin();
    }
    // Asked last, so that even an immediate answer finds the waiting begun and can end it.
    populateCollectionView();
}

void BXEWatchFaceStoreViewController::viewWillDisappear(bool animated) {
    WatchFaceGridScreen::viewWillDisappear(animated);
    endWaiting();
}

void BXEWatchFaceStoreViewController::endWaiting() {
    patience_.cancel();
    slowServer_.end();
    if (progressBar_) progressBar_->completeAndHide();
}

void BXEWatchFaceStoreViewController::showProgressBar() {
    if (!progressBar_) {
        progressBar_ = make<JEUProgressBar>(JEUProgressBarStyleImage);
        progressBar_->autoresizesSubviews = false;
        progressBar_->setFrame({0, FUEDefaultHeaderHeight(), view()->bounds().width, progressBar_->intrinsicContentSize().height});
        view()->addSubview(progressBar_);
    }
    // The bar is kept for the next wait, and completeAndHide() has hidden it after the last one.
    progressBar_->setHidden(false);
    progressBar_->beginAsymptoticBarProgressWithBarSpeed(storeBarSpeed, storeBarLifetimeSeconds);
}

void BXEWatchFaceStoreViewController::populateCollectionView() {
    const auto show = [this](const Result<BXRWatchFaceStore::Packages>& packages) {
        if (!packages) return showLostConnection();
        isLoaded_ = true;
        endWaiting();
        lostConnection_->removeConnectionError();
        setTitle(localizedStringForKey("GET_WATCH_FACES_TITLE", "Get watch faces"));
        showWatchFaces(*packages);
    };
    // Bound weakly, so a slow request doesn't keep a screen alive that the user has left.
    BXRWatchFaceStore::sharedInstance().fetchHostedWatchFaceMetaDataWithCompletionHandler(weakly(this, show));
}

/// The faces of an earlier time stay.
void BXEWatchFaceStoreViewController::showLostConnection() {
    if (isLoaded_ || !view()->window()) return;
    endWaiting();
    setTitle(localizedStringForKey("GET_WATCH_FACES_TITLE", "Get watch faces"));
    lostConnection_->delegate = weak(this);
    lostConnection_->showConnectionErrorInView(*view(), *this);
}

void BXEWatchFaceStoreViewController::packageWasSelected(const BXRWatchFacePackage::Ref& package) {
    if (const auto navigation = navigationController())
        navigation->pushViewController(make<BXEWatchFaceStoreItemViewController>(package), true);
}

void BXEWatchFaceStoreViewController::doneButtonPressed() {
    // Fetched before the delegate is told, so that going back doesn't depend on what the delegate
    // does with this screen.
    const auto navigation = navigationController();
    if (const auto delegate = delegate_.lock()) delegate->storeWasDismissed();
    if (navigation) navigation->popViewControllerAnimated(true);
}

}  // namespace dulm
