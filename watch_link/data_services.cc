// What the link's service builds on the link and offers: data items, assets and calls.

#include "foundation/config/file_paths.h"
#include "foundation/config/service_locator.h"
#include "watch_link/data/data_service_listener.h"
#include "watch_link/data/data_transport.h"
#include "watch_link/data/link_files.h"
#include "watch_link/rpc/proxy_tcp.h"
#include "watch_link/rpc/rpc_dispatcher.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/wearable_service.h"

namespace dulm {

// Builds the services that share one link and connects them to each other. Calls, data items and
// assets each get a transport on the same queueWriter_, and the data service sits between its
// storage, the asset transport and its listeners, of which this object is one. What the link needs
// is returned as transports, callbacks and listeners, so node_ and queueWriter_ have to be in
// place beforehand. Assets that come in through addAssetFromTransport go to the data service first
// and then to a stream.
BXRLinkServices BXRWearableService::makeDataServices() {
    locationProvider_ = serviceForProtocol<BXRLocationRequestListener>();
    const auto rpcTransport = make<BXRRpcTransport>();
    rpcService_ = make<BXRRpcService>();
    rpcTransport->addRpcReceiver(rpcService_);
    rpcTransport->setMessageWriter(queueWriter_);
    rpcService_->setRpcTransport(rpcTransport);
    rpcService_->setListener(strong(&BXRRpcDispatcher::sharedInstance()));

    dataService_ = make<BXRDataService>(make<BXRPersistentDataItemStorage>());
    dataService_->setWearableNode(node_);
    if (dataTransport_) dataTransport_->rememberPeers();  // the next one reads what this one writes
    dataTransport_ = make<BXRDataTransport>(queueWriter_);
    dataTransport_->setDataService(dataService_);
    dataService_->addDataItemListener(strong(&shared<BXRDataServiceListener>()));
    dataService_->addDataItemListener(strong(this));

    assetTransport_ = make<BXRAssetTransport>(queueWriter_);
    dataService_->setAssetTransport(assetTransport_);
    assetTransport_->setAssetTransportDelegate(weak(this));  // passes everything on, and tells of what arrives

    allDataItems_ = {};
    // Whoever subscribes late is first given the stored items that are not deleted, in the order
    // of their sequence ids. The block reads dataService_ at the moment of subscribing, not a copy
    // taken here.
    allDataItems_.core()->didAddSubscriberBlock = weakly(this, [this](const BXRStream::Subscriber& added) {
        for (auto& record : dataService_->fetchNonDeletedDataItemsSortedBySeqId()) added(record);
    });
    futureThickAssets_ = {};

    // The callbacks hold their own pointers to the transports made here. A later call replaces the
    // members, but these callbacks keep reaching the transports they were returned with.
    return {.dataTransport = dataTransport_,
            .assetTransport = assetTransport_,
            .rpcTransport = rpcTransport,
            .sendSyncMessage = [transport = dataTransport_] { transport->sendSyncMessage(); },
            .onMessageSent =
                [assets = assetTransport_, items = dataTransport_](const std::string& digest) {
                    assets->onMessageSent(digest);
                    items->onMessageSent(digest);
                },
            .listeners = {dataService_, assetTransport_, dataTransport_, strong(&BXRProxyTcpHandler::sharedInstance())}};
}

Result<> BXRWearableService::addAssetFromTransport(const std::shared_ptr<BXRAsset>& asset) {
    auto added = dataService_->addAssetFromTransport(asset);
    // Published after the data service has had its turn and whatever the result was; the result
    // itself goes to the caller alone.
    futureThickAssets_.publish(asset);
    return added;
}

void BXRWearableService::clearStorage() {
    for (auto* key : {"assets", "peernodeinfo", "lastseqid"}) BXRFileManager::deleteFileOrDirectoryWithKey(key);
    (void)saveLinkFile(BXRPersistentNode::newId(), "nodeid");
    // Null until makeDataServices has run, while the files above can be cleared without it.
    if (dataService_) dataService_->clearStorage();
}

std::string BXRWearableService::dumpState() { return dataService_ ? dataService_->dumpState() : ""; }

}  // namespace dulm
