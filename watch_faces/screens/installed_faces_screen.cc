/*
 * Shows the faces on the watch and keeps the grid in step with them. The list of installed faces
 * reports changes to this screen as a listener; a change to a face already shown replaces a single
 * item, and other changes rebuild the grid. A button at the bottom appears only while the store is
 * enabled and may have packages, and takes its height from the grid. Going back detaches the
 * surrounding navigation controller from its parent, slides it out and then tells the delegate.
 */
#include "watch_faces/screens/installed_faces_screen.h"

#include "foundation/drawing/web_colors.h"
#include "platform/text/strings_table.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "ui/framework/base/geometry.h"
#include "ui/framework/base/pictures.h"
#include "ui/framework/layout/constraints.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/dialogs/messages/hud_manager.h"
#include "watch_faces/model/store.h"
#include "watch_faces/screens/item_screen.h"
#include "watch_faces/screens/looks.h"

namespace dulm {

constexpr double storeButtonHeight = 60;

void BXEInstalledWatchFacesMenuViewController::viewDidLoad() {
    WatchFaceGridScreen::viewDidLoad();
    setTitle(localizedStringForKey("INSTALLED_WATCH_FACES_TITLE", "Watch faces"));
    styleController().setGridPadding(0);
    // The colours come before the grid is filled, since each item copies the background colour
    // when it is made.
    applyOEMColors();
    populateCollectionView();
    makeStoreButton();
    // Decides by what the store knows already; the answer to the request below may change it
    // later.
    updateStoreButtonStatus();
    BXRInstalledWatchFaces::sharedInstance().addListener(strong(this));
    BXRWatchFaceStore::sharedInstance().fetchHostedWatchFaceMetaDataWithCompletionHandler(
        weakly(this, [this](auto&) { updateStoreButtonStatus(); }));  // which may have had nothing the last time
}

// The base version is replaced, not extended, so the colours have to be applied here too. The
// store is checked again at the same time.
void BXEInstalledWatchFacesMenuViewController::oemSetupDidComplete() {
    updateStoreButtonStatus();
    applyOEMColors();
}

void BXEInstalledWatchFacesMenuViewController::applyOEMColors() {
    navigationItem()->setLeftBarButtonItem(
        itemForMakersHeader(BWLIconArrowBack, {this, &BXEInstalledWatchFacesMenuViewController::doneButtonPressed}));
    WatchFaceGridScreen::applyOEMColors();
}

// The grid

void BXEInstalledWatchFacesMenuViewController::populateCollectionView() {
    const auto faces = BXRInstalledWatchFaces::sharedInstance().allInstalledWatchFaces();
    // Each face is told to update its preview before the items are made, because an item keeps the
    // preview stream it is built with.
    for (const auto& face : faces) face->updateFetchedPreviewImage();
    showWatchFaces(faces);
}

std::optional<NSIndexPath> BXEInstalledWatchFacesMenuViewController::pathOfWatchFace(const std::string& componentName) const {
    for (size_t index = 0; index < model()->numberOfItemsInSection(0); ++index) {
        const auto path = NSIndexPath::forRow(index, 0);
        // The cast is unchecked. It relies on the model holding nothing but items from
        // `objectForWatchFace`, and on each of them having an installed face rather than a
        // package.
        const auto item = std::static_pointer_cast<BXEWatchFaceItemButtonViewObject>(model()->itemAtIndexPath(path));
        if (item->installedWatchFace->componentName() == componentName) return path;
    }
    return std::nullopt;
}

void BXEInstalledWatchFacesMenuViewController::processUpdatedWatchFace(const BXRInstalledWatchFace::Ref& face) {
    const auto path = pathOfWatchFace(face->componentName());
    // A face that is not in the grid yet needs a full rebuild, which puts it where the list of
    // installed faces has it.
    if (!path) return populateCollectionView();
    // The item is replaced in the model first, and the paths this returns are then reloaded, so
    // the other cells stay untouched.
    collectionView()->reloadItemsAtIndexPaths(model()->replaceItemAtIndexPath(*path, objectForWatchFace(face)));
}

void BXEInstalledWatchFacesMenuViewController::watchFaceDidUninstall(const std::string& activity, const std::string& package) {
    // The listener gets the activity first, but the component name is put together from the
    // package first. A face that is not in the grid changes nothing.
    if (pathOfWatchFace(watchFaceComponentName(package, activity))) populateCollectionView();
}

void BXEInstalledWatchFacesMenuViewController::watchFaceActivationDidFail() {
    // Rebuilding the grid also ends the spinner on the face that was tapped.
    populateCollectionView();
    FUEHUDManager::showMessage(
        FUEHUDMessage::messageWithText(localizedStringForKey("ACTIVATION_FAILED", "The watch hasn't switched to the watch face.")));
}

// The way to the store

/// Messages leave the button free.
void BXEInstalledWatchFacesMenuViewController::viewWillAppear(bool animated) {
    WatchFaceGridScreen::viewWillAppear(animated);
    FUEHUDManager::setBottomOffset(openStoreButton_->superview() ? storeButtonHeight : 0);
}

void BXEInstalledWatchFacesMenuViewController::viewWillDisappear(bool animated) {
    WatchFaceGridScreen::viewWillDisappear(animated);
    // The offset is shared by all messages, so it must not outlast this screen.
    FUEHUDManager::setBottomOffset(0);
}

void BXEInstalledWatchFacesMenuViewController::makeStoreButton() {
    BWLButton& button = *openStoreButton_;
    const auto arrow = tessalineImageNamed("ic_comp_white_arrow.png");
    button.uppercaseTitle = false;
    button.setTitle(localizedStringForKey("MORE_WATCHFACES_BUTTON_LABEL", "Get more watch faces"), UIControlStateNormal);
    button.titleLabel()->setFont(FUETypography::fenlixMediumWithSize(17));
    button.setCustomTitleColor(UIColor::whiteColor());
    button.setBackgroundColor(bxr_colorFromRGB(0x4CA9DF, 1));
    button.setImage(arrow, UIControlStateNormal);
    button.addTarget({this, &BXEInstalledWatchFacesMenuViewController::userDidSelectStore}, UIControlEventTouchUpInside);
    // Keeps the button as wide as the view and at its bottom edge when the view changes size.
    button.autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleTopMargin;

    // Both are placed by the equations below; constraints made from their autoresizing masks would
    // conflict with these.
    button.titleLabel()->setTranslatesAutoresizingMaskIntoConstraints(false);
    button.imageView()->setTranslatesAutoresizingMaskIntoConstraints(false);
    // The arrow sits at the right and the title takes the rest. In a button 375 wide with an arrow
    // 20 wide, the arrow spans 339 to 359 and the title 16 to 339. If the picture is missing its
    // width is 0, and the title reaches to 359.
    addEquations(
        button,
        {"label.centery = super.centery", "label.left = super.left + marginLeft", "label.height = height", "label.right = image.left",
         "image.centery = super.centery", "image.right = super.right - marginRight", "image.height = height", "image.width = imageWidth"},
        {{"label", button.titleLabel()}, {"image", button.imageView()}},
        {{"marginRight", 16}, {"marginLeft", 16}, {"height", 30}, {"imageWidth", arrow ? arrow->size().width : 0}});
}

void BXEInstalledWatchFacesMenuViewController::updateStoreButtonStatus() {
    setStoreButtonEnabled(bxr_isWatchFaceStoreEnabled(NSUserDefaults::standardUserDefaults()) &&
                          BXRWatchFaceStore::sharedInstance().mayHaveStorePackages());
}

void BXEInstalledWatchFacesMenuViewController::setStoreButtonEnabled(bool enabled) {
    // Whether the button has a superview is the only record of its state, so repeated calls with
    // the same answer cost no new layout.
    if (enabled == (openStoreButton_->superview() != nullptr)) return;
    // Starts from the full bounds each time, so hiding the button gives the whole view back to the
    // grid. In a view 667 high the button leaves 607 to the grid and sits right below it.
    CGRect grid = view()->bounds();
    if (enabled) {
        grid.height -= storeButtonHeight;
        openStoreButton_->setFrame({0, grid.height, grid.width, storeButtonHeight});
        view()->addSubview(openStoreButton_);
    } else {
        openStoreButton_->removeFromSuperview();
    }
    collectionView()->setFrame(grid);
    collectionViewLayout()->invalidateLayout();
}

void BXEInstalledWatchFacesMenuViewController::userDidSelectStore() {
    if (!storeViewController_) {
        const auto packages = BXRWatchFaceStore::sharedInstance().getHostedWatchFaceMetaDataIfAvailable();
        // A single package is opened directly. Several packages, none, or no data yet lead to the
        // store's own screen.
        if (packages && packages->size() == 1)
            storeViewController_ = make<BXEWatchFaceStoreItemViewController>(packages->front());
        else
            storeViewController_ = make<BXEWatchFaceStoreViewController>(weak(this));
    }
    const auto navigation = navigationController();
    if (!navigation) return;
    const auto& stack = navigation->viewControllers();
    // A second tap during the transition finds the kept screen on the stack already; pushing the
    // same controller twice is an error in UIKit.
    if (!std::count(stack.begin(), stack.end(), storeViewController_)) navigation->pushViewController(storeViewController_, true);
}

// The way home

void BXEInstalledWatchFacesMenuViewController::doneButtonPressed() {
    const auto navigation = navigationController();
    const auto home = navigation ? navigation->parentViewController() : nullptr;
    if (!home) return;  // it is on its way out already
    FUEHUDManager::setBottomOffset(0);
    navigation->willMoveToParentViewController(nullptr);
    // From here on the navigation controller has no parent, so another call stops at the check
    // above and the slide is not started twice.
    navigation->removeFromParentViewController();
    // Asked for after the removal, so that the status bar follows the screen underneath.
    home->setNeedsStatusBarAppearanceUpdate();

    const CGRect place = navigation->view()->frame();
    const auto slideOut = [&] { navigation->view()->setFrame(place.movedBy(place.width, 0)); };
    // The view stays in place until the slide has ended, and the delegate is told last, when
    // nothing of this screen is visible any more.
    UIView::animateWithDuration(slideSeconds, slideOut, weakly(this, [this](bool) {
                                    if (const auto leaving = navigationController()) leaving->view()->removeFromSuperview();
                                    if (const auto told = delegate.lock()) told->installedWatchFacesMenuViewControllerWillDismiss(*this);
                                }));
}

bool BXEInstalledWatchFacesMenuViewController::accessibilityPerformEscape() {
    doneButtonPressed();
    // Tells the system that the gesture has been handled, even when the screen was already
    // leaving.
    return true;
}

}  // namespace dulm
