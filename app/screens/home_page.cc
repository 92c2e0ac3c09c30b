/*
 * Tells how the link to the watch stands and opens the other screens. viewDidLoad builds cards and
 * buttons once and then listens to Bluetooth, to the link and to the settings; each of them leads
 * to showState, which reads everything anew and replaces texts and rows. So no event has to carry
 * its own change. viewDidAppear brings up the pairing flow while no watch is paired, and asks for
 * permissions once there is one. The watch faces are not presented but slide in as a child
 * controller, which installedFaces_ remembers.
 */
#include "app/screens/home_page.h"

#include "app/screens/browser/browser_screen.h"
#include "app/screens/pairing_flow.h"
#include "app/screens/settings/settings_screen.h"
#include "assistant/location/location_manager.h"
#include "assistant/notifications/permissions_manager.h"
#include "foundation/config/flags.h"
#include "foundation/config/service_locator.h"
#include "foundation/config/user_preferences.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/navigation/navigation_controller.h"
#include "watch_faces/screens/looks.h"
#include "watch_link/settings/ble_regression.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr double overflowButtonSide = 48, overflowMenuMargin = 4;

static std::string pairAgainTitle() { return localizedStringForKey("HOME_PAIR_AGAIN", "Pair a watch again"); }

void BXEHomePageController::viewDidLoad() {
    HeroScreen::viewDidLoad();
    // Added before the others, so on an affected system this card stands on top.
    if (BXEiOS10BLERegression::status() == BXEiOS10BLERegression::Affected)
        cards_.push_back(card(BWLIcon::imageWithType(BWLIconInfo), BXEiOS10BLERegression::localizedUpgradeIOSString(),
                              [this] { showHelpForOldSystem(); }));
    cards_.push_back(card(UIImage::imageNamed("Screens/small_watch"), localizedStringForKey("HOME_WATCH_FACES", "Watch faces"),
                          [this] { userDidSelectMoreButton(); }));
    cards_.push_back(card(BWLIcon::imageWithType(BWLIconSettings), localizedStringForKey("HOME_SETTINGS", "Settings"),
                          [this] { JEUSettingsViewController::rootInstance()->showSettingsInViewController(strong(this)); }));
    pairAgainButton_ = flatButton(pairAgainTitle(), [this] { showPairingFlow(true); });
    // Comes before showState, whose setTexts gives the corner view its tint.
    showOverflowButton();
    // showState asks this manager for its state, so it has to exist before the first call below
    // and before any listener is added.
    bluetooth_ = make<CBCentralManager>(weak(this), mainQueue());
    showState();

    BXRWearableService& link = BXRWearableService::sharedInstance();
    // The state is shown right after the listener is added, which covers whatever happened to the
    // link before that.
    link.attachToEveryLink(this, [this, &link] {
        link.addConnectionListenerForMainQueue(strong(this));
        showState();
    });
    // The watch's name and its maker's colours are settings, which arrive after it has connected.
    const Job showLater = weakly(this, [this] { showState(); });
    // The notification arrives on the thread that changed the settings, while views belong to the
    // main thread, hence the detour through its queue. The job is bound weakly and doesn't keep
    // the screen alive.
    NSNotificationCenter::defaultCenter().addObserver(this, NSUserDefaults::didChangeNotification,
                                                      strong(&NSUserDefaults::standardUserDefaults()),
                                                      [showLater](auto&) { mainQueue()->async(showLater); });
}

void BXEHomePageController::viewDidAppear(bool animated) {
    HeroScreen::viewDidAppear(animated);
    // A screen can be presented only from one that is already showing, so this can't move to
    // viewDidLoad. It runs again when the flow has closed: with a watch paired by then, the
    // permissions are asked for, and their dialogs don't cover the pairing.
    if (!BXRPairingManager::isPairedToTessalineDevice()) return showPairingFlow(false);
    askForPermissions();
}

static std::string stateOfLinkInWords(BXRConnectionState state, bool isBluetoothOff) {
    // The link is judged before Bluetooth, so Bluetooth is named only as the reason for a missing
    // link.
    if (state == BXRConnectionStateConnected) return localizedStringForKey("HOME_CONNECTED", "Connected");
    if (state == BXRConnectionStateConnecting) return localizedStringForKey("HOME_CONNECTING", "Connecting…");
    if (isBluetoothOff) return localizedStringForKey("HOME_NO_BLUETOOTH", "Bluetooth is off");
    return localizedStringForKey("HOME_DISCONNECTED", "Not connected");
}

void BXEHomePageController::showState() {
    const BXRConnectionState state = BXRWearableService::sharedInstance().connectionState();
    // Only a definite "off" counts. Until the manager has first reported, its state is unknown and
    // the text is "Not connected".
    const bool isBluetoothOff = bluetooth_->state() == CBManagerState::PoweredOff;
    const auto& settings = BXRSettingsManager::sharedInstance();
    // The name the user picked wins over the paired device's own. A picked name that is empty
    // still wins, and then the title is "Your watch".
    const std::string name = settings.pickedDeviceName().value_or(settings.pairedDeviceDisplayName().value_or(""));
    setTexts(name.empty() ? localizedStringForKey("HOME_YOUR_WATCH", "Your watch") : name, stateOfLinkInWords(state, isBluetoothOff));
    Views rows = cards_;
    // Pairing needs Bluetooth, so the button is offered only when there is neither a link nor a
    // known reason for its absence. It goes into the copy; cards_ stays as viewDidLoad made it.
    if (state != BXRConnectionStateConnected && state != BXRConnectionStateConnecting && !isBluetoothOff) rows.push_back(pairAgainButton_);
    setRows(std::move(rows));
}

void BXEHomePageController::askForPermissions() {
    // Reads the old value and sets the flag in one step: the first call finds false and goes on,
    // later ones return. The flag lives as long as this screen, not longer.
    if (std::exchange(hasAskedForPermissions_, true)) return;
    JEULocationManager::sharedLocationManager().requestLocationAuthorization();
    if (const auto notifications = serviceInstance<JEUNotificationPermissionsManager>()) notifications->requestPermission();
}

// Where it leads

void BXEHomePageController::showOverflowButton() {
    // The size matters here: the layout places the corner view by its bounds and doesn't measure
    // it.
    const auto button = make<UIButton>(CGRect(0, 0, overflowButtonSide, overflowButtonSide));
    // A template image is drawn in the tint, which setTexts sets to the colour for texts on the
    // field.
    button->setImage(BWLIcon::templateImageWithType(BWLIconMoreVert), UIControlStateNormal);
    button->setAccessibilityLabel(localizedStringForKey("HOME_MORE", "More"));
    button->addTarget({this, &BXEHomePageController::showOverflowMenu}, UIControlEventTouchUpInside);
    setCornerView(button);
}

void BXEHomePageController::showOverflowMenu(UIView& button) {
    // Built at the first tap and then kept. This screen owns the menu, so its items refer back
    // weakly; strong references would keep both alive for good.
    if (!overflowMenu_) {
        overflowMenu_ = make<JEUOverflowMenuController>();
        overflowMenu_->addItemWithTitle(pairAgainTitle(), "pair", Job(weakly(this, [this] { showPairingFlow(true); })));
        overflowMenu_->addItemWithTitle(localizedStringForKey("HOME_ABOUT_LOCATION", "About location"), "location",
                                        Job(weakly(this, [this] { showHelpOnLocation(); })));
    }
    // In a button 48 wide this is the point (44, 4), near its upper right corner. Converting to no
    // view gives coordinates of the window.
    overflowMenu_->presentFromAnchorPoint(
        button.convertPointToView({button.bounds().width - overflowMenuMargin, overflowMenuMargin}, nullptr));
}

void BXEHomePageController::showHelpOnLocation() {
    const NSURL page = NSURL::fromString(BXRFlags::flags().locationReportingLearnMoreURL());
    if (page) presentViewController(JEUBrowserScreen::screenWithURL(page), true);
}

void BXEHomePageController::showPairingFlow(bool animated) {
    // The flow is asked for from viewDidAppear, the button and the menu. While anything is
    // presented, including the flow itself, a further request is dropped.
    if (presentedViewController()) return;
    presentViewController(make<JEUPairingFlowViewController>(), animated);
}

void BXEHomePageController::showHelpForOldSystem() {
    // The cast gives null both for no page and for one that is no view controller; either way the
    // address is opened outside the application.
    if (const auto page = std::dynamic_pointer_cast<UIViewController>(BXEiOS10BLERegression::helpPageViewController()))
        return presentViewController(page, true);
    UIApplication::sharedApplication().openURL(BXEiOS10BLERegression::helpPageURLString());
}

void BXEHomePageController::userDidSelectMoreButton() {
    // Keeps a second tap from stacking another list on top. The delegate call clears the pointer
    // when the list is about to go.
    if (installedFaces_) return;
    const auto faces = make<BXEInstalledWatchFacesMenuViewController>();
    faces->delegate = weak(this);
    const auto navigation = make<FUENavigationController>(faces, makersNavigationStyle());
    installedFaces_ = navigation;
    addChildViewController(navigation);
    // Has to follow both the assignment and addChildViewController, since
    // childViewControllerForStatusBarStyle looks at the pointer and at the parent.
    setNeedsStatusBarAppearanceUpdate();

    const CGRect place = view()->bounds();
    // Starts one width to the right, at x = 375 in a view 375 wide, so that the animation brings
    // it to 0.
    navigation->view()->setFrame(place.movedBy(place.width, 0));
    navigation->view()->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    // Keeps VoiceOver out of the cards, which are still there beneath the list.
    navigation->view()->accessibilityViewIsModal = true;
    view()->addSubview(navigation->view());
    // The block runs before the call returns, so capturing locals by reference is fine.
    UIView::animateWithDuration(BXEInstalledWatchFacesMenuViewController::slideSeconds, [&] { navigation->view()->setFrame(place); });
    navigation->didMoveToParentViewController(this);
}

// Null leaves the choice to this screen's own preferredStatusBarStyle.
std::shared_ptr<UIViewController> BXEHomePageController::childViewControllerForStatusBarStyle() const {
    return installedFaces_ && installedFaces_->parentViewController() ? installedFaces_ : nullptr;  // not while it slides out
}

}  // namespace dulm
