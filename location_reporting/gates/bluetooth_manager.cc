/*
 * Wraps the system's central manager so that each scan is known to the background observer by a
 * numbered name. Starting fills in the scan's record and registers it, stopping clears both, and
 * the system's events go on to the delegate with this manager in place of the system's. One lock
 * guards the system manager and the record.
 */
#include "location_reporting/gates/bluetooth_manager.h"

#include "location_reporting/runtime/clocks.h"
#include "location_reporting/runtime/serial_number.h"

namespace dulm {

std::shared_ptr<ULRBluetoothManager> ULRBluetoothManager::create(const std::shared_ptr<ULRBluetoothManagerDelegate>& delegate,
                                                                 QueueRef queue, std::shared_ptr<ULRBackgroundObserver> observer) {
    // These lines only state what is expected. Creation goes on without a delegate or a queue, and
    // ends only without an observer.
    ULRRequirements expect(typeid(ULRBluetoothManager));
    expect(delegate, "%@ requires a delegate.");
    expect(queue, "%@ requires a dispatch queue.");
    expect(observer, "%@ requires a background observer.");
    if (!observer) return nullptr;

    const auto manager = make<ULRBluetoothManager>(std::move(observer));
    manager->setDelegate(delegate);
    std::lock_guard guard(manager->lock_);  // the first call may come, and ask for the state, before the next line is through
    manager->target_ = make<CBCentralManager>(manager, queue ? queue : mainQueue());
    return manager;
}

CBManagerState ULRBluetoothManager::state() {
    std::lock_guard guard(lock_);
    return target_->state();
}

void ULRBluetoothManager::scanForPeripheralsWithServices(const std::vector<CBUUID>& services, bool allowDuplicates,
                                                         const std::string& purpose) {
    if (purpose.empty()) return ULRLog(ULRLogLevel::Misuse, "%@ cannot start scanning without declaring a purpose.", isa());
    std::lock_guard guard(lock_);
    // An empty identifier means that no scan runs. Starting with "P" and then "Q" keeps number 1
    // and the name P; after a stop, the next start takes number 2.
    if (scan_.uniqueIdentifier.empty())
        scan_ = {ULRWorkIdentifier(isa(), ULRNextSerialNumber<ULRBluetoothManager>(), purpose), ULRAbsoluteTime()};
    backgroundObserver_->startedBluetoothManager(strong(this));
    target_->scanForPeripherals(services, allowDuplicates);
}

// The record is cleared last, so the manager still has its identifier while the observer is told.
void ULRBluetoothManager::stopScan() {
    std::lock_guard guard(lock_);
    target_->stopScan();
    backgroundObserver_->stoppedBluetoothManager(*this);
    scan_ = {};
}

std::string ULRBluetoothManager::uniqueIdentifier() {
    std::lock_guard guard(lock_);
    return scan_.uniqueIdentifier;
}

uint64_t ULRBluetoothManager::startMachAbsoluteTime() {
    std::lock_guard guard(lock_);
    return scan_.startMachAbsoluteTime;
}

// The lock is not held here, so the listener may ask for the state or start a scan from within the
// call.
void ULRBluetoothManager::centralManagerDidUpdateState(CBCentralManager&) {
    tellDelegate([&](auto& listener) { listener.centralManagerDidUpdateState(*this); });
}

void ULRBluetoothManager::centralManagerDidDiscoverPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>& peripheral,
                                                              const CBAdvertisement& advertisement) {
    tellDelegate([&](auto& listener) { listener.centralManagerDidDiscoverPeripheral(*this, peripheral, advertisement); });
}

}  // namespace dulm
