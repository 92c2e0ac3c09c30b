#pragma once
#include "app/screens/hero_screen.h"
#include "foundation/async/pending_call.h"
#include "foundation/categories/defaults.h"
#include "ui/framework/buttons/checkbox.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/transport/connection_listener.h"

namespace dulm {

/// Posted on the main thread when the user has paired a watch.
inline constexpr const char* kJEUPairingFlowDidPairNotification = "kJEUPairingFlowDidPairNotification";

/// Lists the watches that wait to be paired, and pairs the one that the user picks. It is presented, and dismisses itself; a user who has a
/// watch already may leave without a new one.
///
///     Choosing → Pairing → (gone)
///        ↑        ↓  ↑
///        └─────── Failed
class JEUPairingFlowViewController : public HeroScreen,
                                     public BXEPairingManagerDelegate,
                                     public CBCentralManagerDelegate,
                                     public BXRConnectionListener {
public:
    void viewDidLoad() override;
    bool accessibilityPerformEscape() override;  // to the choice, or to the watch that there is

    void pairingManagerDidAddDeviceAtIndex(BXRPairingManager&, size_t index) override;
    void pairingManagerDidRestart(BXRPairingManager&) override;
    void bluetoothPairingDidStartWithDevice(BXRPairingManager&, const BXRPairingDeviceRef& device) override;
    void bluetoothPairingDidFailWithDevice(BXRPairingManager&, const BXRPairingDeviceRef& device) override;
    void bluetoothPairingDidSucceedWithDevice(BXRPairingManager&, const BXRPairingDeviceRef& device) override;
    void bluetoothPairingWasRefusedByDisk(BXRPairingManager&) override;
    void centralManagerDidUpdateState(CBCentralManager&) override;
    void onPeerConnected() override;

private:
    enum class Step { Choosing, Pairing, Failed, Gone };
    void showWatches();
    void keepFitnessChoice() const;
    void chooseAnew();
    void retry();
    void cancel();
    void leave();

    Step step_ = Step::Choosing;
    std::shared_ptr<BXRPairingManager> manager_;
    std::shared_ptr<CBCentralManager> bluetooth_;  // only to know whether it is on
    const bool hadWatch_ = BXRPairingManager::isPairedToTessalineDevice();
    Views watches_;
    const std::shared_ptr<BXECheckbox> fitness_ = make<BXECheckbox>(bxr_hasQuembaFitPermission(NSUserDefaults::standardUserDefaults()));
    const std::shared_ptr<UIView> spinner_ = spinner();
    std::shared_ptr<UIView> keepButton_;
    PendingCall silence_;            // of the watch that is being paired
    bool wasRefusedByDisk_ = false;  // which has been heard, then
};

}  // namespace dulm
