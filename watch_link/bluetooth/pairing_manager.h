#pragma once
#include "platform/bluetooth/central_manager.h"
#include "platform/system/application.h"

namespace dulm {

/// Posted when a watch would be paired, but the phone's disk can't remember it. The watch goes on asking.
inline constexpr const char* kBXRPairingWasRefusedByDisk = "kBXRPairingWasRefusedByDisk";
/// Posted when the watch that is being paired has answered, with whether it is paired.
inline constexpr const char* kJEUTessalinePairingUpdateStateNotification = "kJEUTessalinePairingUpdateStateNotification";
inline constexpr const char* kJEUTessalinePairingStateKey = "kJEUTessalinePairingStateKey";

/// A watch that waits to be paired.
struct BXRPairingDevice : NSObject {
    BXRPairingDevice(std::string displayName, std::string deviceID, Data manufacturerData)
        : displayName(std::move(displayName)), deviceID(std::move(deviceID)), manufacturerData(std::move(manufacturerData)) {}
    const std::string displayName, deviceID;
    Data manufacturerData;    // two bytes of the maker, two of the watch, and one that changes when it gives up a pairing
    int strongestSignal = 0;  // in dBm; the nearer the watch, the stronger
    Duration lastHeard{};     // by the engine's clock
};
using BXRPairingDeviceRef = std::shared_ptr<BXRPairingDevice>;

class BXRPairingManager;

/// The screens by which people pair a watch. The device is null when no pairing had been started.
class BXEPairingManagerDelegate {
public:
    virtual ~BXEPairingManagerDelegate() = default;
    /// At the end of the list; or, once that is full, in the place of one that has gone or is the farthest.
    virtual void pairingManagerDidAddDeviceAtIndex(BXRPairingManager&, size_t index) = 0;
    virtual void bluetoothPairingDidFailWithDevice(BXRPairingManager&, const BXRPairingDeviceRef&) = 0;
    virtual void bluetoothPairingDidSucceedWithDevice(BXRPairingManager&, const BXRPairingDeviceRef&) = 0;
    virtual void pairingManagerDidRestart(BXRPairingManager&) = 0;  // the list is empty again
    virtual void bluetoothPairingDidStartWithDevice(BXRPairingManager&, const BXRPairingDeviceRef&) {}
    virtual void bluetoothPairingWasRefusedByDisk(BXRPairingManager&) {}  // it is under way all the same
};

/// Finds watches that wait to be paired, and pairs the one that the user picks: the phone then shows that watch's own data,
/// by which the watch knows that it is meant, connects, and confirms. A search rests while the application is behind, and then goes on with
/// its list as it was: the phone meanwhile shows itself to the watch that it has. Lives on the main thread.
class BXRPairingManager : public NSObject, public CBCentralManagerDelegate {
public:
    static constexpr size_t mostDevices = 20;  // the nearest ones: anybody can play a thousand watches

    explicit BXRPairingManager(std::weak_ptr<BXEPairingManagerDelegate> delegate = {}) : delegate_(std::move(delegate)) {}

    static bool isPairedToTessalineDevice();

    size_t numberOfDevices() const { return discoveredDevices_.size(); }
    BXRPairingDeviceRef deviceAtIndex(size_t index) const;  // null outside the list
    std::optional<std::string> displayNameForDeviceAtIndex(size_t index) const;
    std::vector<BXRPairingDeviceRef> availableDevices() const;

    void startScanIfNecessaryAndReady();  // with an empty list; by itself once Bluetooth is on
    void startScanForCancellationOnly();  // keeps list and pairing
    void stopScan();

    void pairDevice(const BXRPairingDeviceRef& device);
    void pairDeviceWithID(const std::string& deviceID);
    void retryPairingForMostRecentDevice();

    void centralManagerDidUpdateState(CBCentralManager& manager) override;
    void centralManagerDidDiscoverPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&,
                                             const CBAdvertisement& advertisement) override;

protected:
    void didMake() override;

private:
    std::optional<size_t> placeFor(const BXRPairingDevice& found) const;
    void forgetDevices();  // also the one that is being paired
    void startScan();
    void didEnterBackground();
    void willEnterForeground();
    bool isPairing() const { return advertisingTimeout_ && advertisingTimeout_->isValid(); }
    void stopAdvertising();
    void fail();
    void advertisingDidTimeout(bool hadWatch);
    void didReceiveBluetoothPairingUpdate(bool paired);
    template <class... P, class... A>
    void tell(void (BXEPairingManagerDelegate::*event)(BXRPairingManager&, P...), const A&... arguments) {
        if (const auto delegate = delegate_.lock()) ((*delegate).*event)(*this, arguments...);
    }

    const std::weak_ptr<BXEPairingManagerDelegate> delegate_;
    bool currentlyScanning_ = false, readyToScan_ = false;
    bool isBehind_ = UIApplication::sharedApplication().applicationState() == UIApplication::Background;  // then no scan runs
    BXRPairingDeviceRef currentSelectedDevice_;                                                           // being paired
    std::shared_ptr<CBCentralManager> centralManager_;
    std::map<std::string, BXRPairingDeviceRef> discoveredDevicesMap_;  // by id
    std::vector<BXRPairingDeviceRef> discoveredDevices_;               // in the order of finding, as long as there is room
    std::shared_ptr<Timer> advertisingTimeout_;
};

}  // namespace dulm
