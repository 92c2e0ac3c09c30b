#pragma once
#include "foundation/async/stream.h"
#include "platform/dispatch/process.h"
#include "platform/system/notification_center.h"
#include "watch_link/bluetooth/controller.h"
#include "watch_link/data/data_service.h"
#include "watch_link/transport/listeners.h"
#include "watch_link/transport/message_transport.h"

namespace dulm {

class BXRDataTransport;
class BXRLocationRequestListener;
class BXRQueueWriter;
class BXRRpcService;
class BXRTransport;
class BXRWireProcessor;

/// What stands on the link and is made anew with it. Whoever builds it gets the writer to send with.
struct BXRLinkServices {
    std::shared_ptr<BXRMessageTransport> dataTransport, assetTransport, rpcTransport;
    std::function<void()> sendSyncMessage;                          // after every handshake
    std::function<void(const std::string& digest)> onMessageSent;   // the last piece of that message has gone out
    std::vector<std::shared_ptr<BXRConnectionListener>> listeners;  // on the main queue, in the order of being told
};

/// The link to the watch: builds all its objects, knows its state and tells of it. Above the packets everything lives on the
/// main thread; the packets have the Bluetooth queue. The main queue may wait for the Bluetooth queue, never the other way
/// round.
class BXRWearableService : public NSObject, public BXRDataItemListener, public BXRAssetTransportDelegate {
public:
    static BXRWearableService& sharedInstance() { return shared<BXRWearableService>(); }
    static void dispatchSyncToBluetoothQueue(const Job& callback) { sharedInstance().bluetoothQueue_->sync(callback); }
    static void dispatchAsyncToBluetoothQueue(Job callback) { sharedInstance().bluetoothQueue_->async(std::move(callback)); }
    static void dispatchAsyncToMainQueue(Job callback) { mainQueue()->async(std::move(callback)); }

    /// For tests that want something else on the link than data items, assets and calls; to be set before it is first
    /// brought up.
    std::function<BXRLinkServices(const std::shared_ptr<BXRMessageWriter>&)> makeServices;

    void initializeIfNecessary();
    void initialize();
    void initializeInPeripheralMode(bool peripheralMode);  // again at any time, in either mode
    /// For who listens to the link's objects or lives as long as they do: `attach` is called now, if the link is there, and after
    /// every bring-up for as long as the owner lives.
    void attachToEveryLink(NSObject* owner, Job attach);
    bool initialized() const { return initialized_; }
    bool inPeripheralMode() const { return inPeripheralMode_; }

    BXRConnectionState connectionState() const;
    void setConnecting();
    void setConnected();
    void setDisconnected();

    void addConnectionListenerForMainQueue(const std::shared_ptr<BXRConnectionListener>& listener);
    void removeConnectionListenerForMainQueue(const std::shared_ptr<BXRConnectionListener>& listener);
    void addConnectionListenerForBluetoothQueue(const std::shared_ptr<BXRConnectionListener>& listener);
    void removeConnectionListenerForBluetoothQueue(const std::shared_ptr<BXRConnectionListener>& listener);

    void advertiseTessalineService(const std::vector<std::string>& services);
    void stopAdvertising();
    void shutdown();
    void requestReconnection();  // asks the watch to open the link anew
    void sendSyncMessage();

    const QueueRef& bluetoothQueue() const { return bluetoothQueue_; }
    std::shared_ptr<BXRController> tessalineController() const;
    std::shared_ptr<BXRWireProcessor> wireProcessor() const;
    const std::shared_ptr<BXRQueueWriter>& queueWriter() const { return queueWriter_; }
    const std::shared_ptr<BXRTransport>& tessalineTransport() const { return tessalineTransport_; }
    const std::shared_ptr<BXRNode>& node() const { return node_; }

    const std::shared_ptr<BXRDataService>& dataService() const { return dataService_; }
    const std::shared_ptr<BXRDataTransport>& dataTransport() const { return dataTransport_; }
    const std::shared_ptr<BXRAssetTransport>& assetTransport() const { return assetTransport_; }
    const std::shared_ptr<BXRRpcService>& rpcService() const { return rpcService_; }
    const std::shared_ptr<BXRLocationRequestListener>& locationProvider() const { return locationProvider_; }  // may be null
    /// Changed records. New subscribers first get all that are stored and not deleted, in the order of their changes.
    const Stream<BXRDataItemRecord::Ref>& allDataItems() const { return allDataItems_; }
    /// Assets with their bytes, as they arrive from the watch.
    const Stream<std::shared_ptr<BXRAsset>>& futureThickAssets() const { return futureThickAssets_; }
    std::string homeAssetDigest, HVQCoreAssetDigest;  // of the packages of the watch's home application and platform services
    void clearStorage();                              // the phone begins as a new node when it next starts
    std::string dumpState();                          // of the data service

    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override { allDataItems_.publish(record); }
    std::shared_ptr<BXRAsset> assetForDigest(const std::string& digest) override { return dataService_->assetForDigest(digest); }
    Result<> addAssetFromTransport(const std::shared_ptr<BXRAsset>& asset) override;
    void requestAllMissingAssets() override { dataService_->requestAllMissingAssets(); }

protected:
    void didMake() override;

private:
    BXRLinkServices makeDataServices();
    void tellAll(void (BXRConnectionListener::*event)());
    void setConnectionState(BXRConnectionState state);
    void armConnectionTimer();
    void cancelConnectionTimer();
    void maybeTriggerForcedPoll();
    void preferencesDidChange(const NSNotification& notification);
    void applicationWillTerminate();

    const QueueRef bluetoothQueue_ = Queue::serial("com.quemba.BluetoothBackgroundThread");
    mutable Lock lock_;  // guards the state, and the two objects that the Bluetooth queue reads
    BXRConnectionState connectionState_ = BXRConnectionStateNone;
    std::shared_ptr<BXRController> tessalineController_;
    std::shared_ptr<BXRWireProcessor> wireProcessor_;

    Listeners<BXRConnectionListener> mainQueueConnectionListeners_, bluetoothQueueConnectionListeners_;  // each touched on its queue only
    std::optional<Date> lastForcedPollTime_;
    std::shared_ptr<Timer> connectionTimer_;
    bool initialized_ = false, inPeripheralMode_ = false;
    Retry initializingAgain_{Retry::disk};
    std::shared_ptr<NSObject> dataSender_, outputStream_;
    std::shared_ptr<BXRQueueWriter> queueWriter_;
    std::shared_ptr<BXRTransport> tessalineTransport_;
    std::shared_ptr<BXRNode> node_;
    BXRLinkServices services_;
    std::shared_ptr<BXRDataService> dataService_;
    std::shared_ptr<BXRDataTransport> dataTransport_;
    std::shared_ptr<BXRAssetTransport> assetTransport_;
    std::shared_ptr<BXRRpcService> rpcService_;
    std::shared_ptr<BXRLocationRequestListener> locationProvider_;
    Stream<BXRDataItemRecord::Ref> allDataItems_;
    Stream<std::shared_ptr<BXRAsset>> futureThickAssets_;
};

}  // namespace dulm
