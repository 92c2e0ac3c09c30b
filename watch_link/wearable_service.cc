/*
 * Builds the objects of the link to the watch, keeps the connection state and tells listeners when
 * it changes. A bring-up shuts down the earlier controller, makes a receiving chain that ends in
 * the wire processor and a sending chain that starts at the queue writer, connects the services to
 * both, and starts the new controller on the Bluetooth queue. State changes are written at once
 * under lock_, while timers and listeners follow in jobs on the main queue. Those jobs wait for
 * the Bluetooth queue, so code on that queue must never wait for the main one.
 */
#include "watch_link/wearable_service.h"

#include "foundation/config/user_preferences.h"
#include "foundation/logging/log.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "watch_link/bluetooth/central_controller.h"
#include "watch_link/bluetooth/data_receiver.h"
#include "watch_link/bluetooth/data_sender.h"
#include "watch_link/bluetooth/peripheral_controller.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/data/node.h"
#include "watch_link/rpc/rpc_dispatcher.h"
#include "watch_link/transport/handshake.h"
#include "watch_link/transport/output_stream.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/transport/wire_processor.h"

namespace dulm {

constexpr const char* terminatedWhileConnectedKey = "kJEUApplicationDidTerminateWhileConnectedKey";
constexpr const char* didBuildLinkNotification = "kBXRWearableServiceDidBuildLinkNotification";
constexpr Duration connectionTimeout = 10s;
constexpr double forcedPollInterval = 300;  // seconds

void BXRWearableService::didMake() {
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, kJEUPrefDidChangeNotification, nullptr, [this](auto& notification) { preferencesDidChange(notification); });
    center.addObserver(this, UIApplicationWillTerminateNotification, nullptr, [this](auto&) { applicationWillTerminate(); });
}

// Bringing the link up

void BXRWearableService::initializeIfNecessary() {
    if (!initialized_) initialize();
}

// A preference that was never set counts as true, so peripheral mode is the default.
static bool prefersPeripheralMode() {
    const Value preference = BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefDeviceIsPeripheral);
    return preference.isNull() || preference.boolean();
}

/// A phone whose id can't be read yet has no link until it can.
void BXRWearableService::initialize() {
    // The node is made once and kept, so a later bring-up, such as after a change of mode, goes on
    // with the same one.
    if (!node_) {
        const auto node = make<BXRPersistentNode>();
        if (!node->start())
            return initializingAgain_.later(mainQueue(), [this] {
                // Does nothing if another call has brought the link up in the meantime. If the
                // node fails to start again, initialized_ stays false, nothing is posted, and
                // initialize has already scheduled the next attempt.
                initializeIfNecessary();
                if (initialized_) NSNotificationCenter::defaultCenter().post(kBXRMirroredItemsWereLost);  // there was nowhere to put them
            });
        node_ = node;
    }
    initializeInPeripheralMode(prefersPeripheralMode());
    initialized_ = true;
    NSNotificationCenter::defaultCenter().post("kBXRWearableServiceDidInitializeNotification");
}

void BXRWearableService::preferencesDidChange(const NSNotification& notification) {
    auto changed = notification.userInfo.find(kJEUPref);
    if (changed == notification.userInfo.end() || changed->second != Value(kJEUPrefDeviceIsPeripheral)) return;
    // Calls initialize and not initializeIfNecessary, which would return early on a link that is
    // already up and leave it in the old mode.
    mainQueue()->perform([this] { initialize(); });
}

void BXRWearableService::initializeInPeripheralMode(bool peripheralMode) {
    livesOn(mainQueue());
    // Set before the shutdown, so that a setDisconnected arriving while the old controller closes
    // finds the state already changed and returns without telling listeners.
    setConnectionState(BXRConnectionStateDisconnected);
    shutdown();
    inPeripheralMode_ = peripheralMode;

    const auto wireProcessor = make<BXRWireProcessor>();
    {
        std::lock_guard guard(lock_);
        wireProcessor_ = wireProcessor;
    }
    // Incoming data goes from the controller to this receiver, then through the input stream to
    // the wire processor. Outgoing data takes the opposite way: queue writer, output stream, data
    // sender, controller. Each is built from its inner end, because every object needs the next
    // one in its constructor.
    const auto receiver = make<BXRDataReceiver>(make<BXRBTLEInputStream>(wireProcessor));
    std::shared_ptr<BXRController> controller;
    if (peripheralMode)
        controller = make<BXRPeripheralController>(receiver);
    else
        controller = make<BXRCentralController>(receiver);
    const auto dataSender = make<BXRDataSender>(controller);
    const auto outputStream = make<BXRBTLEOutputStream>(dataSender);
    // services_ is read when a message has been sent, not captured here, because it is only filled
    // further down, once the writer exists.
    queueWriter_ = make<BXRQueueWriter>(outputStream, [this](const std::string& digest) {
        if (services_.onMessageSent) services_.onMessageSent(digest);
    });
    dataSender_ = dataSender;
    outputStream_ = outputStream;
    tessalineTransport_ = make<BXRTransport>(queueWriter_);

    services_ = makeServices ? makeServices(queueWriter_) : makeDataServices();
    wireProcessor->setDataTransport(services_.dataTransport);
    wireProcessor->setAssetTransport(services_.assetTransport);
    wireProcessor->setRpcTransport(services_.rpcTransport);

    // Queues and half-received messages are cleared before the transports hear of a change and queue anew.
    mainQueueConnectionListeners_ = {};
    mainQueueConnectionListeners_.add(queueWriter_);
    mainQueueConnectionListeners_.add(wireProcessor);
    for (auto& listener : services_.listeners) mainQueueConnectionListeners_.add(listener);
    // Waiting here means that the new controller has been started on its own queue before the
    // bring-up goes on.
    bluetoothQueue_->sync([&] {
        bluetoothQueueConnectionListeners_ = {};
        bluetoothQueueConnectionListeners_.add(dataSender);
        {
            std::lock_guard guard(lock_);
            // After the swap the local variable holds the earlier controller, or null on the first
            // bring-up. It is let go outside the lock, so its destructor doesn't run while lock_
            // is held.
            controller.swap(tessalineController_);
        }
        controller = nullptr;  // the earlier one leaves the radio, on the queue where it lived
        tessalineController_->start();
    });
    // Both listener lists were emptied above, so listeners added from outside are gone until their
    // owners attach again on this notification.
    if (dataService_) NSNotificationCenter::defaultCenter().post(didBuildLinkNotification);
}

// The job may run many times, once for each bring-up, so it has to fetch the link's current
// objects each time instead of keeping earlier ones.
void BXRWearableService::attachToEveryLink(NSObject* owner, Job attach) {
    NSNotificationCenter::defaultCenter().addObserver(owner, didBuildLinkNotification, nullptr, [attach](auto&) { attach(); });
    if (dataService_) attach();
}

// The caller gets its own reference, which keeps the controller alive even if a bring-up replaces
// it right afterwards.
std::shared_ptr<BXRController> BXRWearableService::tessalineController() const {
    std::lock_guard guard(lock_);
    return tessalineController_;
}

std::shared_ptr<BXRWireProcessor> BXRWearableService::wireProcessor() const {
    std::lock_guard guard(lock_);
    return wireProcessor_;
}

// The link's state

BXRConnectionState BXRWearableService::connectionState() const {
    std::lock_guard guard(lock_);
    return connectionState_;
}

void BXRWearableService::setConnectionState(BXRConnectionState state) {
    std::lock_guard guard(lock_);
    connectionState_ = state;
}

void BXRWearableService::setConnecting() {
    logInfo("Connecting #ble");
    setConnectionState(BXRConnectionStateConnecting);
    // The state is already visible to other threads here, but listeners hear of it only when this
    // job runs.
    mainQueue()->async([this] {
        armConnectionTimer();
        tellAll(&BXRConnectionListener::onPeerConnecting);
    });
}

void BXRWearableService::setConnected() {
    {
        std::lock_guard guard(lock_);
        // Check and change share one lock. With connectionState() and setConnectionState() as
        // separate steps, a disconnection could fall between them and be overwritten with
        // connected.
        if (connectionState_ == BXRConnectionStateDisconnected) return;  // the watch has gone while its introduction was read
        connectionState_ = BXRConnectionStateConnected;
    }
    logError("Connected #ble");  // who reads a report wants to know when the watch was there, however often it comes and goes
    mainQueue()->async([this] {
        cancelConnectionTimer();
        tellAll(&BXRConnectionListener::onPeerConnected);
        maybeTriggerForcedPoll();
    });
}

void BXRWearableService::setDisconnected() {
    // A repeated call ends here, so listeners are told once for each loss of the connection.
    if (connectionState() == BXRConnectionStateDisconnected) return;
    logError("Disconnected #ble");
    if (auto controller = tessalineController()) controller->clearState();
    setConnectionState(BXRConnectionStateDisconnected);
    mainQueue()->async([this] { tellAll(&BXRConnectionListener::onPeerDisconnected); });
}

// Runs on the main queue and tells its listeners first, then waits until those of the Bluetooth
// queue have been told. Calling it from the Bluetooth queue would make that queue wait for itself.
void BXRWearableService::tellAll(void (BXRConnectionListener::*event)()) {
    auto tell = [event](BXRConnectionListener& listener) { (listener.*event)(); };
    mainQueueConnectionListeners_.tell(tell);
    bluetoothQueue_->sync([&] { bluetoothQueueConnectionListeners_.tell(tell); });
}

// Off the main thread this does nothing, as the list is not locked; callers have to be there
// already.
void BXRWearableService::addConnectionListenerForMainQueue(const std::shared_ptr<BXRConnectionListener>& listener) {
    if (isMainThread()) mainQueueConnectionListeners_.add(listener);
}
void BXRWearableService::removeConnectionListenerForMainQueue(const std::shared_ptr<BXRConnectionListener>& listener) {
    if (isMainThread()) mainQueueConnectionListeners_.remove(listener);
}
// Waits for the Bluetooth queue, so the listener is in the list when this returns.
void BXRWearableService::addConnectionListenerForBluetoothQueue(const std::shared_ptr<BXRConnectionListener>& listener) {
    bluetoothQueue_->sync([&] { bluetoothQueueConnectionListeners_.add(listener); });
}
void BXRWearableService::removeConnectionListenerForBluetoothQueue(const std::shared_ptr<BXRConnectionListener>& listener) {
    bluetoothQueue_->sync([&] { bluetoothQueueConnectionListeners_.remove(listener); });
}

void BXRWearableService::armConnectionTimer() {
    // Only one timer runs at a time, and each new attempt starts the ten seconds over: with
    // setConnecting at 0 s and again at 6 s, it fires at 16 s, not at 10 s.
    cancelConnectionTimer();
    connectionTimer_ = mainQueue()->after(connectionTimeout, [this] {
        connectionTimer_ = nullptr;
        logInfo("Sending reconnect signal due to timer having fired #ble");
        requestReconnection();
    });
}

void BXRWearableService::cancelConnectionTimer() {
    // The member is emptied before the timer is invalidated, and without a timer nothing happens,
    // so cancelling twice does no harm.
    if (auto timer = std::exchange(connectionTimer_, nullptr)) timer->invalidate();
}

void BXRWearableService::maybeTriggerForcedPoll() {
    if (!isTimeAgain(lastForcedPollTime_, forcedPollInterval)) return;
    // Without an earlier time there is no request, only the time is noted below; a later
    // connection that passes the interval check posts it. A new bring-up doesn't clear that time.
    if (lastForcedPollTime_) NSNotificationCenter::defaultCenter().post(kJEUTessalineDidReceivePollingRequest);
    lastForcedPollTime_ = Date::now();
}

void BXRWearableService::applicationWillTerminate() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    const auto state = connectionState();
    if (state == BXRConnectionStateConnected)
        defaults.setObject(true, terminatedWhileConnectedKey);
    else if (state != BXRConnectionStateNone)
        defaults.removeObject(terminatedWhileConnectedKey);
}

// What the application asks of it

void BXRWearableService::advertiseTessalineService(const std::vector<std::string>& services) {
    if (!inPeripheralMode_) return;
    // The controller is fetched now, not when the job runs, so the request goes to the one in
    // place at the time of the call. Before the first bring-up inPeripheralMode_ is false and the
    // method returns above.
    bluetoothQueue_->async([controller = tessalineController(), services] { controller->startAdvertising(services); });
}

void BXRWearableService::stopAdvertising() {
    if (const auto controller = tessalineController()) bluetoothQueue_->async([controller] { controller->stopAdvertising(); });
}

// Returns only after the controller has shut down, which lets a bring-up build its successor next.
// The controller itself stays in tessalineController_ until it is swapped out, and before the
// first bring-up there is none to close.
void BXRWearableService::shutdown() {
    if (const auto controller = tessalineController()) bluetoothQueue_->sync([&] { controller->shutdown(); });
}

void BXRWearableService::requestReconnection() {
    // Doesn't wait, so it can be called from either queue. The controller is looked up inside the
    // job, so after a new bring-up the signal goes through the current one.
    bluetoothQueue_->async([this] {
        if (auto controller = tessalineController()) controller->sendReconnectSignal();
    });
}

void BXRWearableService::sendSyncMessage() {
    // Empty before the first bring-up, and also when makeServices leaves it unset.
    if (services_.sendSyncMessage) services_.sendSyncMessage();
}

}  // namespace dulm
