/*
 * Builds the settings screen for an account's location history and keeps it in step with what the
 * manager reports. ULRSettings checks its subject and icons, then hands out the screen bare,
 * wrapped in a header or pushed. The base controller fetches devices and states, shows a loading
 * row meanwhile, and passes one AccountState to stateDidUpdate, where the subclass rebuilds the
 * rows. Switches don't edit the model's state themselves: they show the loading row and ask the
 * manager for the change. The flags loading_ and updatingState_ keep loading rows and fetches from
 * overlapping.
 */
#include "location_reporting/screens/settings_screen.h"

#include "location_reporting/rules/texts.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "platform/system/system_log.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/view_additions.h"
#include "ui/kit/navigation/navigation_controller.h"
#include "ui/kit/rows/loading_row.h"
#include "ui/kit/state_navigation/navigation_controller.h"

namespace dulm {

static UIColor headerBlue() { return BWLColorGroup::quembaBlueColors()->regularColor(); }

// ---- The way to the screen ----

bool ULRSettingsSubject::isComplete(const char* requiringClass) const {
    // The three checks are logged separately before the result is formed, so a caller lacking both
    // service and manager sees both messages in one run. A null identity counts as not signed in.
    const std::string name = requiringClass;
    const bool isSignedIn = identity && identity->isSignedIn() && identity->hasValidAuth();
    if (!ssoService) NSLog(name + " requires a valid SSO service.");
    if (!isSignedIn) NSLog(name + " requires a valid, signed-in SSO identity.");
    if (!manager) NSLog(name + " requires a valid ULRManager instance.");
    return ssoService && isSignedIn && manager;
}

// The application has to ship these images; create returns null if either can't be loaded.
std::vector<std::string> ULRSettings::requiredQuembaKitIconNames() { return {"bwl_ic_phone_iphone", "bwl_ic_tablet_mac"}; }

// Null comes back for an incomplete subject or a missing icon, so callers must check the result.
// The icons are tried here, before there is a screen that would need them.
std::shared_ptr<ULRSettings> ULRSettings::create(const ULRSettingsSubject& subject) {
    if (!subject.isComplete("ULRSettings")) return nullptr;
    for (const auto& name : requiredQuembaKitIconNames()) {
        if (BWLIcon::imageWithName(name, UIColor::blackColor())) continue;
        NSLog("ULRSettings needs the icon " + name + " among the application's resources.");
        return nullptr;
    }
    return make<ULRSettings>(subject);
}

std::shared_ptr<UIViewController> ULRSettings::settingsViewController() const {
    return ULRSettingsLocationHistoryViewController::create(subject_);
}

// Null when the screen can't be made, for instance when the account has been signed out since this
// object was created: the subject is checked again on each call.
std::shared_ptr<FUEHeaderViewController> ULRSettings::fueHeaderWrappedSettingsViewController() const {
    const auto content = settingsViewController();
    return content ? FUEHeaderViewControllerForContent(content) : nullptr;
}

void ULRSettings::pushSettingsOnNavigationController(const std::shared_ptr<UINavigationController>& navigation, bool animated) const {
    if (!navigation) return NSLog("ULRSettings requires a valid navigation controller.");
    const auto wrapped = fueHeaderWrappedSettingsViewController();
    if (!wrapped) return;
    // The cast holds because the wrapped content comes from settingsViewController, which makes
    // this class. Change the two together.
    const auto content = std::static_pointer_cast<ULRSettingsLocationHistoryViewController>(wrapped->contentViewController());
    if (const auto kits = std::dynamic_pointer_cast<FUENavigationController>(navigation)) {
        // The header brings its own room for the status bar.
        content->originalStatusBarBehavior =
            std::exchange(kits->navigationStyle()->statusBarBehavior, FUENavigationStyle::StatusBarLeftToScreen);
    }
    // Pushed last, so that the status bar's behaviour is already switched and the old value stored
    // when the screen appears. Other navigation controllers than the kit's get the push alone.
    navigation->pushViewController(wrapped, animated);
}

// ---- The title ----

std::shared_ptr<ULRSettingsHeaderView> ULRSettingsHeaderView::create(const CGRect& frame, const std::string& title,
                                                                     const SSOIdentity::Ref& identity) {
    // An empty title is merely logged and the view is still made. A null identity yields no view,
    // because the constructor reads the e-mail address from it.
    if (title.empty()) NSLog("ULRSettingsHeaderView requires a valid title.");
    if (!identity) NSLog("ULRSettingsHeaderView requires a valid identity.");
    return identity ? make<ULRSettingsHeaderView>(frame, title, identity) : nullptr;
}

ULRSettingsHeaderView::ULRSettingsHeaderView(const CGRect& frame, const std::string& title, SSOIdentity::Ref identity)
    : UIView(frame), identity_(std::move(identity)) {
    titleLabel_->setText(title);
    titleLabel_->setFont(FUETypography::titleFont());
    identityLabel_->setText(identity_->userEmail());
    identityLabel_->setFont(FUETypography::body1Font());
}

void ULRSettingsHeaderView::didMake() {
    UIView::didMake();
    for (const auto& label : {titleLabel_, identityLabel_}) {
        label->setTextColor(BWLColorGroup::whiteColors()->lightestColor());
        // The labels are taken out of accessibility because accessibilityLabel below gives one
        // text for the title and the account together.
        label->setIsAccessibilityElement(false);
        addSubview(label);
    }
}

std::optional<std::string> ULRSettingsHeaderView::accessibilityLabel() const {
    return ULRTexts::locationHistorySettingsTitleForSSOIdentity(*identity_);
}

// Stacks the two labels and centres them as a block. With a height of 64 and labels of 24 and 16,
// top is (64 - 24 - 16) / 2 = 12, the title sits at 12, the address at 36, and 12 remain below. If
// the labels are taller than the view, top turns negative and they stick out equally at both ends.
void ULRSettingsHeaderView::layoutSubviews() {
    UIView::layoutSubviews();
    // Called for the heights; the widths it finds are replaced by the full width below.
    titleLabel_->sizeToFit();
    identityLabel_->sizeToFit();
    const CGRect room = bounds();
    const double titleHeight = titleLabel_->frame().height, identityHeight = identityLabel_->frame().height;
    const double top = (room.height - titleHeight - identityHeight) / 2;
    titleLabel_->setFrame({0, top, room.width, titleHeight});
    identityLabel_->setFrame({0, top + titleHeight, room.width, identityHeight});
    // Comes after the frames are set, since it rearranges them for right-to-left languages.
    fue_relayoutSubviewsForRTL(*this);
}

// ---- Asking how the account stands ----

void ULRSettingsViewController::didMake() {
    BWLCollectionViewController::didMake();
    model()->delegate = weak(this);
    // The same blue as in navigationStyle, so the screen looks alike under either kind of header.
    fue_headerConfig(*this).backgroundColor = headerBlue();
}

void ULRSettingsViewController::viewDidLoad() {
    BWLCollectionViewController::viewDidLoad();
    // The parent decides how the list meets the bar above it, so the controller must be in its
    // container before its view loads. A header controller follows the list's scrolling; under the
    // kit's plain navigation controller the list must not extend beneath the bars.
    const auto parent = parentViewController();
    if (std::dynamic_pointer_cast<FUEHeaderViewController>(parent))
        fue_headerConfig(*this).trackingScrollView = std::weak_ptr<UIScrollView>(collectionView());
    else if (std::dynamic_pointer_cast<FUEUINavigationController>(parent))
        setEdgesForExtendedLayout(0);
    // Location services, background refresh or the account may have changed while the application
    // was in the background, and viewWillAppear isn't called on the way back.
    NSNotificationCenter::defaultCenter().addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr,
                                                      [this](auto&) { updateState(); });
}

void ULRSettingsViewController::viewWillAppear(bool animated) {
    BWLCollectionViewController::viewWillAppear(animated);
    // Runs at every appearance, not just the first, so returning from another screen also fetches
    // afresh.
    updateState();
    setNeedsStatusBarAppearanceUpdate();
}

void ULRSettingsViewController::viewDidAppear(bool animated) {
    BWLCollectionViewController::viewDidAppear(animated);
    collectionView()->flashScrollIndicators();
}

FUENavigationStyleRef ULRSettingsViewController::navigationStyle() {
    auto style = FUENavigationStyle::defaultStyle();
    style->statusBarBackgroundColor = style->headerBackgroundColor = headerBlue();
    return style;
}

// Fetches in two steps, remote devices first and then the reporting state, and shows the result
// once both have answered. Errors don't stop the chain: they travel in AccountState for the
// subclass to judge. A call made while a fetch is running, say from the foreground notification
// just after viewWillAppear, is logged and dropped.
void ULRSettingsViewController::updateState() {
    if (updatingState_) return NSLog(isa().name() + " cannot handle simultaneous calls to updateState.");
    updatingState_ = true;
    showLoading();
    const std::function<void(const AccountState&)> show = weakly(this, [this](const AccountState& state) {
        loading_ = false;
        // Removes the loading row. The subclass counts on an empty model here, because it inserts
        // its sections anew.
        model()->removeAllObjects();
        stateDidUpdate(state);
        collectionView()->reloadData();
        // Cleared last, so that an updateState called from within stateDidUpdate is turned away
        // instead of starting a second fetch midway.
        updatingState_ = false;
    });
    const auto askForState = weakly(this, [this, show](const RemoteDevices& devices, const NSError& devicesError) {
        // The inner callback copies devices and devicesError, since the references are good only
        // during the outer call.
        subject.manager->requestReportingStateForSSOIdentity(subject.identity,
                                                             [=](int64_t reporting, int64_t history, const NSError& error) {
                                                                 // The manager gives reporting before history, while
                                                                 // AccountState takes history first. Both are
                                                                 // int64_t, so the compiler wouldn't notice if they
                                                                 // were swapped.
                                                                 show(AccountState{history, reporting, devices, error, devicesError});
                                                             });
    });
    subject.manager->requestRemoteDeviceInfoForSSOIdentity(subject.identity, askForState);
}

void ULRSettingsViewController::showLoading() {
    // Does nothing if the loading row is already up. A switch handler may have shown it before
    // updateState asks again, and the list needn't be reloaded twice. The flag falls when a result
    // is shown.
    if (std::exchange(loading_, true)) return;
    model()->removeAllObjects();
    model()->setHeader(FUELoadingContentViewObject::loadingContentViewObject(), 0);
    collectionView()->reloadData();
}

// Subclasses fill the model here. It arrives empty, and the list is reloaded right after, so an
// override needn't reload it.
void ULRSettingsViewController::stateDidUpdate(const AccountState&) {
    NSLog(isa().name() + " subclass must override state update result callback.");
}

// This and the next three methods pass the list's scrolling on to the flexible header, which can't
// follow it otherwise. Without such a header they leave it at the inherited behaviour.
void ULRSettingsViewController::scrollViewDidScroll(UIScrollView& view) {
    BWLCollectionViewController::scrollViewDidScroll(view);
    if (const auto header = fue_flexibleHeader(*this)) header->trackingScrollViewDidScroll();
}

void ULRSettingsViewController::scrollViewDidEndDecelerating(UIScrollView& view) {
    BWLCollectionViewController::scrollViewDidEndDecelerating(view);
    if (const auto header = fue_flexibleHeader(*this)) header->trackingScrollViewDidEndDecelerating();
}

void ULRSettingsViewController::scrollViewDidEndDragging(UIScrollView& view, bool willDecelerate) {
    BWLCollectionViewController::scrollViewDidEndDragging(view, willDecelerate);
    if (const auto header = fue_flexibleHeader(*this)) header->trackingScrollViewDidEndDraggingWillDecelerate(willDecelerate);
}

void ULRSettingsViewController::scrollViewWillEndDragging(UIScrollView& view, CGPoint velocity, CGPoint& target) {
    // The inherited method goes first, so the header gets the target as that method left it.
    BWLCollectionViewController::scrollViewWillEndDragging(view, velocity, target);
    if (const auto header = fue_flexibleHeader(*this)) header->trackingScrollViewWillEndDraggingWithVelocity(velocity, target);
}

// ---- Showing it ----

std::shared_ptr<ULRSettingsLocationHistoryViewController> ULRSettingsLocationHistoryViewController::create(
    const ULRSettingsSubject& subject) {
    // Checks the subject itself, so the screen can also be made without ULRSettings. The later
    // code uses manager, identity and ssoService without null checks and relies on this.
    const bool isComplete = subject.isComplete("ULRSettingsLocationHistoryViewController");
    return isComplete ? make<ULRSettingsLocationHistoryViewController>(subject) : nullptr;
}

void ULRSettingsLocationHistoryViewController::viewDidLoad() {
    ULRSettingsViewController::viewDidLoad();
    // The title has to be set before the header view is made, which reads it back through title().
    setTitle(ULRTexts::locationHistorySettingTitle());
    navigationItem()->titleView = ULRSettingsHeaderView::create({}, title(), subject.identity);
}

void ULRSettingsLocationHistoryViewController::viewWillDisappear(bool animated) {
    ULRSettingsViewController::viewWillDisappear(animated);
    // Puts back the status bar behaviour that pushSettingsOnNavigationController stored before the
    // push. The style belongs to the navigation controller, so the setting would otherwise stay in
    // force for the other screens on it.
    if (const auto kits = std::dynamic_pointer_cast<FUENavigationController>(navigationController()))
        kits->navigationStyle()->statusBarBehavior = originalStatusBarBehavior;
}

// Just these two states count as on. ULRLocationHistoryStateEnabledNetworkUnavailable doesn't,
// despite its name: it leads to the server warning and hides both switches.
static bool isHistoryOn(int64_t state) {
    return state == ULRLocationHistoryStateEnabledReportingDisabled || state == ULRLocationHistoryStateEnabled;
}

/// Null when nothing stands in the way.
std::shared_ptr<FUEErrorContentViewObject> ULRSettingsLocationHistoryViewController::warningFor(const AccountState& state) {
    using Warning = ULRSettingsErrorContentViewObject;
    // History is judged first, and reporting matters only when history is on. With history
    // restricted and reporting unknown, the answer is the restricted row, not the unknown error.
    if (!isHistoryOn(state.history)) {
        switch (state.history) {
            case ULRLocationHistoryStateUnknown:
                return Warning::unknownErrorObject(weak(this));
            case ULRLocationHistoryStateRestricted:
                return Warning::restrictedUserObject();
            case ULRLocationHistoryStateDisabledNetworkUnavailable:
            case ULRLocationHistoryStateEnabledNetworkUnavailable:
                return Warning::serverUnreachableObject(weak(this));
        }
        // History is simply off here. That is no error, and the null lets stateDidUpdate show the
        // switch so that it can be turned on.
        return nullptr;
    }
    // The disabled and enabled forms of a cause share a warning, since the obstacle is the same
    // whichever way the switch stands. The rows for an unknown error and an unreachable server get
    // this screen as delegate; the others get none.
    switch (state.reporting) {
        case ULRLocationReportingStateUnknown:
        case ULRLocationReportingStateEnabledUnconfirmed:
            return Warning::unknownErrorObject(weak(this));
        case ULRLocationReportingStateRestricted:
            return Warning::restrictedUserObject();
        case ULRLocationReportingStateDisabledNetworkUnavailable:
        case ULRLocationReportingStateEnabledNetworkUnavailable:
            return Warning::serverUnreachableObject(weak(this));
        case ULRLocationReportingStateDisabledLocationServicesUnavailable:
        case ULRLocationReportingStateEnabledLocationServicesUnavailable:
            return Warning::locationServicesUnavailableObject();
        case ULRLocationReportingStateDisabledBackgroundAppRefreshUnavailable:
        case ULRLocationReportingStateEnabledBackgroundAppRefreshUnavailable:
            return Warning::backgroundAppRefreshDeniedObject();
    }
    return nullptr;
}

// Turns a state into three sections: history switch, this device with any warning, and consent.
// With history plainly off, the user sees an off switch, the long consent and an external link.
// With history on and reporting unknown, both switches are missing and the error row stands above
// the short consent.
void ULRSettingsLocationHistoryViewController::stateDidUpdate(const AccountState& state) {
    const bool historyIsOn = isHistoryOn(state.history);
    const auto warning = warningFor(state);
    const bool knowsReporting =
        state.reporting != ULRLocationReportingStateUnknown && state.reporting != ULRLocationReportingStateRestricted;
    const bool showsReporting = historyIsOn && knowsReporting;
    // With history on, the switch appears if reporting is known, even beside a warning such as
    // missing location services. With history off, any warning hides it.
    const bool showsHistory = historyIsOn ? knowsReporting : !warning;

    // Each section is inserted even if it stays without rows, so that the section constants remain
    // right for the callbacks at the end, which compare against them.
    model()->insertSection(HistorySection);
    if (showsHistory) {
        const auto row = make<ULRSettingsLocationHistorySwitchContentViewObject>(weak(this));
        row->setOn(historyIsOn);
        model()->addItem(row, HistorySection);
    }

    model()->insertSection(DeviceSection);
    if (showsReporting) {
        const auto row = ULRSettingsReportingDeviceSwitchContentViewObject::currentDeviceSwitchObject(weak(this));
        // Relies on the order of the enum: the states from EnabledUnconfirmed upwards must be the
        // enabled ones. A new disabled state has to be placed below it.
        row->setOn(state.reporting >= ULRLocationReportingStateEnabledUnconfirmed);
        // Without location services reporting can't be turned on, but in the enabled form of the
        // same state the row stays usable, so it can still be turned off.
        row->enabled = state.reporting != ULRLocationReportingStateDisabledLocationServicesUnavailable;
        model()->setHeader(ULRSettingsSectionHeaderContentViewObject::locationReportingObject(), DeviceSection);
        model()->addItem(row, DeviceSection);
    }
    // Goes into the device section even when history is the cause; that section is then without a
    // switch and header.
    if (warning) model()->addItem(warning, DeviceSection);

    using Consent = ULRSettingsConsentContentViewObject;
    model()->insertSection(ConsentSection);
    model()->setHeader(historyIsOn ? Consent::shortConsentObject() : Consent::longConsentObject(), ConsentSection);
    // Sent to the manager when history or reporting is enabled. It may be set here because either
    // branch above puts a consent text on the screen, so keep the two together.
    isLocationHistoryConsentShown_ = true;
    if (historyIsOn) {
        model()->addItem(ULRSettingsTextLinkContentViewObject::consentLearnMoreObject(), ConsentSection);
        model()->setFooter(make<ULRSettingsManageLocationHistoryContentViewObject>(weak(this)), ConsentSection);
    } else {
        model()->addItem(ULRSettingsExternalLinkContentViewObject::learnMoreObject(), ConsentSection);
    }
}

// ---- Changing it ----

void ULRSettingsLocationHistoryViewController::switchObjectDidUpdateSwitch(FUESwitchContentViewObject& object, bool on) {
    // Any switch that isn't the history row is taken for this device's, as stateDidUpdate adds no
    // others. A row for a remote device would need a branch of its own.
    if (dynamic_cast<ULRSettingsLocationHistorySwitchContentViewObject*>(&object))
        locationHistorySwitch(object, on);
    else
        reportingDeviceSwitch(on);
}

void ULRSettingsLocationHistoryViewController::locationHistorySwitch(FUESwitchContentViewObject& object, bool on) {
    // Turning history off needs a confirmation first, whereas turning it on goes straight to the
    // manager.
    if (!on) return confirmDisablingHistory(object);
    showLoading();
    subject.manager->enableLocationHistoryForSSOIdentity(subject.identity, isLocationHistoryConsentShown_, whenChanged());
}

void ULRSettingsLocationHistoryViewController::confirmDisablingHistory(FUESwitchContentViewObject& object) {
    // Runs on confirmation. Until then the manager hears nothing, though the switch on screen
    // already stands at off.
    const auto disable = weakly(this, [this] {
        showLoading();
        subject.manager->disableLocationHistoryForSSOIdentity(subject.identity, whenChanged());
    });
    const auto alert = FUEAlertView::confirmationDialogWithAction(disable, ULRTexts::disableHistoryDialogOKButtonLabel(), "", false);
    alert->setTitle(ULRTexts::disableHistoryDialogTitleForSSOIdentity(*subject.identity));
    alert->setSubtitle(ULRTexts::disableHistoryDialogMessage());
    alert->addTitleWithCancelAction(ULRTexts::disableHistoryDialogCancelButtonLabel());
    // The alert keeps the row alive for alertViewDidDisappear. An update behind the dialog may
    // remove the row from the model in the meantime.
    alert->userObject = strong(&object);
    alert->delegate = weak(this);
    alert->show();
}

// Undoes the flip when the user cancels. After a confirmation there is nothing to undo, since the
// action has started the change.
void ULRSettingsLocationHistoryViewController::alertViewDidDisappear(FUEAlertView& alert, bool cancel) {
    if (!cancel) return;
    // Expects the switch row that confirmDisablingHistory stored. The dialogs for text links set
    // no delegate and so don't come here; a new dialog that uses this delegate must store a row
    // too.
    const auto row = alert.userObject.object<FUESwitchContentViewObject>();
    row->setOn(true);
    // The row may have no view at the moment, for instance when scrolled away. The value set on
    // the row is then enough for the next view that shows it.
    if (const auto view = row->switchContentView()) view->setOn(true, true);
}

// Neither direction asks for confirmation. Enabling passes the consent flag along; disabling needs
// none.
void ULRSettingsLocationHistoryViewController::reportingDeviceSwitch(bool on) {
    showLoading();
    if (on)
        subject.manager->enableLocationReportingForSSOIdentity(subject.identity, isLocationHistoryConsentShown_, whenChanged());
    else
        subject.manager->disableLocationReportingForSSOIdentity(subject.identity, whenChanged());
}

// ---- Links ----

void ULRSettingsLocationHistoryViewController::manageLocationHistoryButtonPressed(
    ULRSettingsManageLocationHistoryContentViewObject& object) {
    // Copied out because the answer may come after an update has dropped the row.
    const std::string plainURL = object.manageLocationHistoryURL;
    subject.ssoService->requestTokenAuthURLForIdentity(
        subject.identity, NSURL::fromString(plainURL), "", "", [plainURL](const Result<NSURL>& signedIn) {
            // If no signed-in address can be had, the plain one is opened, so a press still leads
            // to the page. The callback doesn't use the controller and works even if the screen
            // has gone.
            UIApplication::sharedApplication().openURL(signedIn ? signedIn->absoluteString() : plainURL);
        });
}

void ULRSettingsLocationHistoryViewController::collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) {
    // Just the two link types react here. Switches and warnings match neither cast and get the
    // inherited handling, which also follows for links.
    const auto row = model()->itemAtIndexPath(path);
    if (const auto link = std::dynamic_pointer_cast<ULRSettingsTextLinkContentViewObject>(row)) {
        const auto alert = FUEAlertView::dialog();
        alert->setSubtitle(link->alertDisclosureText);
        alert->addTitle(ULRTexts::alertOKButtonLabel());
        alert->show();
    } else if (const auto link = std::dynamic_pointer_cast<ULRSettingsExternalLinkContentViewObject>(row)) {
        UIApplication::sharedApplication().openURL(link->externalURL);
    }
    ULRSettingsViewController::collectionViewDidSelectItem(view, path);
}

// ---- Looks ----

std::optional<BWLCollectionViewCellDividerStyle> ULRSettingsLocationHistoryViewController::collectionViewCellDividerStyleForSection(
    UICollectionView&, size_t section) {
    // The consent section holds text and links that read as one block, so no lines are drawn
    // between them.
    return section == ConsentSection ? std::optional(BWLCollectionViewCellDividerStyleNone) : std::nullopt;
}

std::optional<UIColor> ULRSettingsLocationHistoryViewController::collectionViewInnerBackgroundColor(UICollectionView&,
                                                                                                    const NSIndexPath& path) {
    return path.section() == HistorySection ? std::optional(BWLColorGroup::greyColors()->lightestColor()) : std::nullopt;
}

BWLCollectionViewInkTouchStyle ULRSettingsLocationHistoryViewController::collectionViewInkTouchStyle(UICollectionView&,
                                                                                                     const NSIndexPath& path) {
    // The rows that open something when tapped are all in the consent section, so the ripple is
    // kept to it; elsewhere it would promise an action that a tap doesn't have.
    return path.section() == ConsentSection ? BWLCollectionViewInkTouchStyleRipple : BWLCollectionViewInkTouchStyleNone;
}

}  // namespace dulm
