#pragma once
#include "location_reporting/gates/surrogate.h"
#include "location_reporting/runtime/background_observer.h"
#include "platform/bluetooth/central_manager.h"

namespace dulm {

class ULRBluetoothManager;

/// All calls arrive on the manager's queue.
class ULRBluetoothManagerDelegate {
public:
    virtual ~ULRBluetoothManagerDelegate() = default;
    virtual void centralManagerDidUpdateState(ULRBluetoothManager& manager) = 0;
    virtual void centralManagerDidDiscoverPeripheral(ULRBluetoothManager&, const std::shared_ptr<CBPeripheral>&, const CBAdvertisement&) {}
};

/// The location library's door to Bluetooth: it scans only for a declared purpose, and the background observer counts the scan as work.
/// Scans are started and stopped on the queue that it was given; the rest may be asked on any thread.
class ULRBluetoothManager : public ULRSurrogate<ULRBluetoothManagerDelegate>,
                            public ULRBackgroundObserverWork,
                            public CBCentralManagerDelegate {
public:
    /// Null without an observer. Without a queue, the main queue serves.
    static std::shared_ptr<ULRBluetoothManager> create(const std::shared_ptr<ULRBluetoothManagerDelegate>& delegate, QueueRef queue,
                                                       std::shared_ptr<ULRBackgroundObserver> observer);

    CBManagerState state();
    /// While a scan runs, another start changes what is looked for, but not the name of the work.
    void scanForPeripheralsWithServices(const std::vector<CBUUID>& services, bool allowDuplicates, const std::string& purpose);
    void stopScan();

    std::string uniqueIdentifier() override;
    uint64_t startMachAbsoluteTime() override;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRBluetoothManager(std::shared_ptr<ULRBackgroundObserver> observer) : backgroundObserver_(std::move(observer)) {}
    void centralManagerDidUpdateState(CBCentralManager&) override;
    void centralManagerDidDiscoverPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>& peripheral,
                                             const CBAdvertisement& advertisement) override;

    const std::shared_ptr<ULRBackgroundObserver> backgroundObserver_;
    Lock lock_;  // before the observer's
    std::shared_ptr<CBCentralManager> target_;
    ULRBackgroundObserverRepresentedWork scan_;
};

}  // namespace dulm
