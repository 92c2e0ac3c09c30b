/*
 * Leads from a list of nearby watches through an attempt at pairing to its result. step_ decides
 * what counts: a tapped card hands its device to manager_, whose reports move the step to Pairing
 * and then to Failed or, after success, to Gone; from Failed the user can retry or return to the
 * list. Reports and taps can come late, so handlers compare step_ before they act. Gone is final:
 * leave gives manager_ away, and whatever uses manager_ afterwards has to check the step first.
 */
#include "app/screens/pairing_flow.h"

#include "analytics/gateway/analytics.h"
#include "foundation/logging/log.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "platform/ui/second_tap.h"
#include "ui/kit/core/typography.h"
#include "ui/kit/dialogs/messages/refused_wish.h"
#include "watch_link/bluetooth/one_time_settings.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr double secondsUntilSilenceIsExplained = 10;  // a pairing takes two

void JEUPairingFlowViewController::viewDidLoad() {
    HeroScreen::viewDidLoad();
    BXRWearableService& link = BXRWearableService::sharedInstance();
    link.initializeIfNecessary();
    link.attachToEveryLink(this, [this, &link] { link.addConnectionListenerForMainQueue(strong(this)); });
    manager_ = make<BXRPairingManager>(weak(this));
    bluetooth_ = make<CBCentralManager>(weak(this), mainQueue());
    fitness_->setTitle(localizedStringForKey("PAIRING_FITNESS", "Share steps and pulse with Quemba Fit"), UIControlStateNormal);
    fitness_->setTitleColor(UIColor::colorWithWhite(0, NRVTypography::body1FontOpacity()), UIControlStateNormal);
    fitness_->titleLabel()->setFont(NRVTypography::body1Font());
    fitness_->setContentEdgeInsets({10, 10, 10, 18});
    // Moves the title 8 to the right without narrowing it. The content inset is 18 on the right
    // instead of 10 to make room for those 8.
    fitness_->setTitleEdgeInsets({0, 8, 0, -8});
    // Rows that are no cards keep their own size in the layout, so it has to be set here, after
    // title, font and insets.
    fitness_->sizeToFit();
    keepButton_ = flatButton(localizedStringForKey("PAIRING_KEEP", "Keep my watch"), [this] { cancel(); });
    // Comes last because it asks bluetooth_ for its state and may put fitness_ and keepButton_
    // among the rows.
    showWatches();
}

// Choosing

void JEUPairingFlowViewController::showWatches() {
    Views rows;
    // Every other state shows the Bluetooth text, including the unknown one before the first
    // report.
    if (bluetooth_->state() == CBManagerState::PoweredOn) {
        setTexts(localizedStringForKey("PAIRING_TITLE", "Choose your watch"),
                 localizedStringForKey("PAIRING_EXPLANATION", "Switch it on and keep it near.\nIt shows the name to look for."));
        // With two watches found and one had before, the rows end up as keepButton_, fitness_,
        // first watch, second watch, spinner_.
        rows = watches_;
        rows.insert(rows.begin(), fitness_);
        rows.push_back(spinner_);
    } else {
        setTexts(localizedStringForKey("PAIRING_NO_BLUETOOTH_TITLE", "Bluetooth is off"),
                 localizedStringForKey("PAIRING_NO_BLUETOOTH_EXPLANATION", "Switch it on to find your watch."));
    }
    // What is no watch comes first: seen however many there are, and not pushed away by the next one under a finger.
    if (hadWatch_) rows.insert(rows.begin(), keepButton_);
    setRows(std::move(rows));
}

/// The manager forgets list and choice when Bluetooth is back.
void JEUPairingFlowViewController::centralManagerDidUpdateState(CBCentralManager& bluetooth) {
    // Power coming back is not handled here; pairingManagerDidRestart empties the list and shows
    // it again.
    if (step_ == Step::Gone || bluetooth.state() == CBManagerState::PoweredOn) return;
    // This also gives up an attempt under way: its failure, should it still be reported, no longer
    // finds the step Pairing and is dropped.
    step_ = Step::Choosing;
    showWatches();
}

void JEUPairingFlowViewController::keepFitnessChoice() const {
    setBxr_hasQuembaFitPermission(NSUserDefaults::standardUserDefaults(), fitness_->isChecked());
}

/// A phone without a watch takes one that still knows it. That one is no longer among those that wait, and confirms no pairing.
void JEUPairingFlowViewController::onPeerConnected() {
    // With hadWatch_ set, a connection doesn't end the flow, so a known watch that reconnects
    // can't interrupt the choice of another.
    if (step_ == Step::Gone || hadWatch_ || !BXRPairingManager::isPairedToTessalineDevice()) return;
    keepFitnessChoice();
    writeOneTimeSettings();
    BXRWearableService::sharedInstance().advertiseTessalineService({});
    // No device is passed, so the stored id of the paired watch stays as it is.
    bluetoothPairingDidSucceedWithDevice(*manager_, nullptr);
}

void JEUPairingFlowViewController::pairingManagerDidAddDeviceAtIndex(BXRPairingManager& manager, size_t index) {
    // Going on would call showWatches, which would put the list over the texts and buttons of an
    // attempt or its failure.
    if (step_ != Step::Choosing) return logInfo("A watch was found while none can be chosen.");
    const auto device = manager.deviceAtIndex(index);
    // Grows the list just far enough and never shrinks it: index 1 in a list of one makes it two,
    // while index 0 in a list of two replaces that card and leaves the other.
    watches_.resize(std::max(watches_.size(), index + 1));
    // The action holds the device, not its index, so it means the same watch even if the list has
    // changed since.
    watches_[index] = card(UIImage::imageNamed("Screens/small_watch"), device->displayName, [this, device] {
        if (step_ != Step::Choosing) return;
        keepFitnessChoice();  // the watch hears of it once paired
        manager_->pairDevice(device);
    });
    watches_[index]->setAccessibilityIdentifier(format("watch %tu", index));
    showWatches();
}

void JEUPairingFlowViewController::pairingManagerDidRestart(BXRPairingManager&) {
    if (step_ == Step::Gone) return;
    step_ = Step::Choosing;
    // The indices start anew with the manager's list, and old cards would stand for devices it no
    // longer has.
    watches_.clear();
    showWatches();
}

void JEUPairingFlowViewController::chooseAnew() {
    if (step_ == Step::Gone) return;
    ignoreSecondTap();  // a watch comes up where "Choose another watch" was
    // step_ is not touched here. The list returns when the manager reports its restart, and until
    // then the present texts stay.
    manager_->startScanIfNecessaryAndReady();
}

// Pairing

void JEUPairingFlowViewController::bluetoothPairingDidStartWithDevice(BXRPairingManager&, const BXRPairingDeviceRef& device) {
    step_ = Step::Pairing;
    ignoreSecondTap();  // "Choose another watch" comes up where the watch was
    // Belongs to a single attempt. Left standing, it would make a later failure blame the disk for
    // an earlier one.
    wasRefusedByDisk_ = false;
    setTexts(localizedStringForKey("PAIRING_UNDERWAY_TITLE", "Pairing…"), device->displayName);
    setRows({spinner_, flatButton(localizedStringForKey("PAIRING_OTHER", "Choose another watch"), [this] { chooseAnew(); })});
    // Runs ten seconds later, so it copies the name instead of relying on the reference to the
    // device, and looks at the step then, as the attempt may be over.
    const auto explain = [this, name = device->displayName] {
        if (step_ == Step::Pairing)
            setTexts(localizedStringForKey("PAIRING_UNDERWAY_TITLE", "Pairing…"),
                     format(localizedStringForKey("PAIRING_SILENT_EXPLANATION", "%@ doesn't answer. Is it switched on, and near?"), name));
    };
    silence_.schedule(secondsUntilSilenceIsExplained, weakly(this, explain));
}

void JEUPairingFlowViewController::bluetoothPairingWasRefusedByDisk(BXRPairingManager&) {
    if (step_ != Step::Pairing) return;
    wasRefusedByDisk_ = true;
    // Otherwise the text about a silent watch would soon replace the one about the disk.
    silence_.cancel();
    setTexts(localizedStringForKey("PAIRING_UNDERWAY_TITLE", "Pairing…"), textOfRefusedWish(RefusedWish::ComesLater));
}

void JEUPairingFlowViewController::bluetoothPairingDidSucceedWithDevice(BXRPairingManager&, const BXRPairingDeviceRef& device) {
    // Success can be reported by the manager and by onPeerConnected; whichever comes first leaves,
    // and the other stops here.
    if (step_ == Step::Gone) return;
    auto& settings = BXRSettingsManager::sharedInstance();
    // Stored before the display name is read below, so that the name is asked for with the new
    // watch in place.
    if (device) settings.setPairedDeviceID(device->deviceID);
    JEUAnalytics::pairingFlowDidSucceed(settings.pairedDeviceDisplayName().value_or(""));
    leave();
    // Queued after the dismissal that leave has put on the same queue, so observers hear of the
    // pairing once the dismissal has begun.
    mainQueue()->async([] { NSNotificationCenter::defaultCenter().post(kJEUPairingFlowDidPairNotification); });
}

void JEUPairingFlowViewController::bluetoothPairingDidFailWithDevice(BXRPairingManager& manager, const BXRPairingDeviceRef&) {
    if (step_ != Step::Pairing) return;  // the time of an attempt that was given up
    manager.stopScan();
    // Only this step lets retry through; a second tap after the new attempt has started finds
    // Pairing and does nothing.
    step_ = Step::Failed;
    JEUAnalytics::pairingFlowDidFail();
    setTexts(localizedStringForKey("PAIRING_FAILED_TITLE", "Couldn't pair"),
             wasRefusedByDisk_
                 ? textOfRefusedWish(RefusedWish::IsLost)
                 : localizedStringForKey("PAIRING_FAILED_EXPLANATION", "The watch didn't answer, or pairing was cancelled on it."));
    setRows({raisedButton(localizedStringForKey("PAIRING_RETRY", "Try again"), [this] { retry(); }),
             flatButton(localizedStringForKey("PAIRING_OTHER", "Choose another watch"), [this] { chooseAnew(); })});
}

void JEUPairingFlowViewController::retry() {
    if (step_ != Step::Failed) return;
    manager_->retryPairingForMostRecentDevice();
    manager_->startScanForCancellationOnly();
}

// Leaving

void JEUPairingFlowViewController::cancel() {
    if (step_ == Step::Gone) return;
    // Stops the search first; the phone is announced again only after that.
    leave();
    BXRWearableService::sharedInstance().advertiseTessalineService({});  // the search has silenced the phone, which its watch looks for
}

bool JEUPairingFlowViewController::accessibilityPerformEscape() {
    // False tells the system that the gesture was not handled: without an earlier watch there is
    // nothing to go back to. From an attempt or a failure the gesture leads to the list, not out
    // of the flow.
    if (step_ == Step::Choosing && !hadWatch_) return false;
    if (step_ == Step::Choosing)
        cancel();
    else
        chooseAnew();
    return true;
}

void JEUPairingFlowViewController::leave() {
    // Set first, so that a report arriving while the scan stops already finds the flow closed.
    step_ = Step::Gone;
    manager_->stopScan();
    // The member is null from here on, but the queued block keeps the manager alive until it has
    // run. That matters because leave can be called from within the manager's own callback, which
    // must not lose its object midway. The block holds the screen as well, until the dismissal has
    // been asked for.
    mainQueue()->async([manager = std::exchange(manager_, nullptr), me = strong(this)] { me->dismissViewControllerAnimated(true); });
}

}  // namespace dulm
