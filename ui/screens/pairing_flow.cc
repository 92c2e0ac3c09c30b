/*
 * Leads the user through choosing a watch, pairing with it and, after a failure, trying again. The
 * pairing manager reports back through the callbacks here, and step_ decides which of those
 * reports and which taps still count. Leaving sets the step to Gone and gives the manager away, so
 * code that may run later has to check the step before it touches manager_.
 */
#include "ui/screens/pairing_flow.h"

#include "foundation/logging/log.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/wearable_service.h"

namespace dulm {

void JEUPairingFlowViewController::viewDidLoad() {
    HeroScreen::viewDidLoad();
    BXRWearableService::sharedInstance().initializeIfNecessary();
    manager_ = make<BXRPairingManager>(weak(this));
    showWatches();
}

// Choosing

void JEUPairingFlowViewController::showWatches() {
    setTexts(localizedStringForKey("PAIRING_TITLE", "Choose your watch"),
             localizedStringForKey("PAIRING_EXPLANATION", "Switch it on and keep it near.\nIt shows the name to look for."));
    // The found watches are copied, not moved: the list is built anew for each watch that turns
    // up, with the spinner below them. The way out is offered just to those who already have a
    // paired watch.
    Views rows = watches_;
    rows.push_back(spinner_);
    if (BXRPairingManager::isPairedToTessalineDevice())
        rows.push_back(flatButton(localizedStringForKey("PAIRING_KEEP", "Keep my watch"), [this] { cancel(); }));
    setRows(std::move(rows));
}

void JEUPairingFlowViewController::pairingManagerDidAddDeviceAtIndex(BXRPairingManager& manager, size_t index) {
    if (step_ != Step::Choosing) return logInfo("A watch was found while none can be chosen.");
    const auto device = manager.deviceAtIndex(index);
    watches_.push_back(card(UIImage::imageNamed("Screens/small_watch"), device->displayName, [this, device] {
        // The card can still be tapped when the step has moved on, and after leave() there is no
        // manager to ask.
        if (step_ == Step::Choosing) manager_->pairDevice(device);
    }));
    watches_.back()->setAccessibilityIdentifier(format("watch %tu", index));
    showWatches();
}

void JEUPairingFlowViewController::pairingManagerDidRestart(BXRPairingManager&) {
    if (step_ == Step::Pairing) step_ = Step::Choosing;  // Bluetooth was off and on: the manager has forgotten the choice
    if (step_ != Step::Choosing) return;
    watches_.clear();
    showWatches();
}

// The step changes before the scan starts, because watches reported in another step are dropped.
// The rows stay as they are until a callback of the manager reaches showWatches.
void JEUPairingFlowViewController::chooseAnew() {
    if (step_ == Step::Gone) return;
    step_ = Step::Choosing;
    manager_->startScanIfNecessaryAndReady();
}

// Pairing

void JEUPairingFlowViewController::bluetoothPairingDidStartWithDevice(BXRPairingManager&, const BXRPairingDeviceRef& device) {
    step_ = Step::Pairing;
    setTexts(localizedStringForKey("PAIRING_UNDERWAY_TITLE", "Pairing…"), device->displayName);
    setRows({spinner_, flatButton(localizedStringForKey("PAIRING_OTHER", "Choose another watch"), [this] { chooseAnew(); })});
}

void JEUPairingFlowViewController::bluetoothPairingDidSucceedWithDevice(BXRPairingManager&, const BXRPairingDeviceRef& device) {
    if (step_ == Step::Gone) return;
    // Stored before the notification goes out, so that its observers find the new watch in the
    // settings.
    if (device) BXRSettingsManager::sharedInstance().setPairedDeviceID(device->deviceID);
    leave();
    mainQueue()->async([] { NSNotificationCenter::defaultCenter().post(kJEUPairingFlowDidPairNotification); });
}

void JEUPairingFlowViewController::bluetoothPairingDidFailWithDevice(BXRPairingManager& manager, const BXRPairingDeviceRef&) {
    if (step_ != Step::Pairing) return;  // the time of an attempt that was given up
    manager.stopScan();
    step_ = Step::Failed;
    setTexts(localizedStringForKey("PAIRING_FAILED_TITLE", "Couldn't pair"),
             localizedStringForKey("PAIRING_FAILED_EXPLANATION", "The watch didn't answer, or pairing was cancelled on it."));
    setRows({raisedButton(localizedStringForKey("PAIRING_RETRY", "Try again"), [this] { retry(); }),
             flatButton(localizedStringForKey("PAIRING_OTHER", "Choose another watch"), [this] { chooseAnew(); })});
}

void JEUPairingFlowViewController::retry() {
    if (step_ != Step::Failed) return;
    manager_->retryPairingForMostRecentDevice();
    // A retry that began has already come back through bluetoothPairingDidStartWithDevice, which
    // sets Pairing. If the step is still Failed, nothing was started.
    if (step_ != Step::Pairing) return chooseAnew();  // the manager has forgotten the choice meanwhile
    manager_->startScanForCancellationOnly();
}

// Leaving

void JEUPairingFlowViewController::cancel() {
    if (step_ == Step::Gone) return;
    leave();
    BXRWearableService::sharedInstance().advertiseTessalineService({});  // the search has silenced the phone, which its watch looks for
}

void JEUPairingFlowViewController::leave() {
    step_ = Step::Gone;
    manager_->stopScan();
    // manager_ is null as soon as this returns, but the manager itself lives on in the block,
    // since it may be the one that is calling us. The block also keeps the screen alive until it
    // is dismissed, and runs ahead of the notification queued after leave().
    mainQueue()->async([manager = std::exchange(manager_, nullptr), me = strong(this)] { me->dismissViewControllerAnimated(true); });
}

}  // namespace dulm
