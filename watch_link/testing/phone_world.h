/*
 * Brings the phone's link to the connected state with no watch at the other end, and keeps what
 * its transports write where a test can look at it. `PhoneWorld` wires one outbox into the asset,
 * data and RPC transports while it is made. `sendAll()` then plays the radio's part: it tells the
 * data transport that each message has gone and collects what is written upon that.
 */
#pragma once
#include "foundation/logging/testing/recorded_log.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/dispatch/testing/world.h"
#include "watch_link/data/data_transport.h"
#include "watch_link/rpc/rpc_service.h"
#include "watch_link/transport/message_pieces.h"
#include "watch_link/wearable_service.h"

namespace dulm {

/// Keeps what would go to the watch.
struct Outbox : NSObject, BXRMessageWriter {
    struct Sent {
        std::shared_ptr<BFZMessage> message;
        int32_t queueId;
        int64_t messageType;
    };
    std::vector<Sent> sent;
    std::shared_ptr<BFZConnect> peer = make<BFZConnect>();

    Outbox() { peer->setNodeId("watch"); }
    void writeMessage(const std::shared_ptr<BFZMessage>& message, int32_t queueId, int64_t messageType) override {
        sent.push_back({message, queueId, messageType});
    }
    // The last two arguments are dropped, so both overloads leave the same record.
    void writeMessage(const std::shared_ptr<BFZMessage>& message, int32_t queueId, int64_t messageType, int32_t, int64_t) override {
        writeMessage(message, queueId, messageType);
    }
    std::shared_ptr<BFZConnect> peerConnectedInfo() const override { return peer; }
    // Leaves an empty outbox behind, so what is written while the caller works through this batch
    // falls into the next.
    std::vector<Sent> take() { return std::exchange(sent, {}); }
};

/// A phone whose link counts as connected, but ends in an outbox.
struct PhoneWorld : SimulatedWorld {
    std::shared_ptr<MemoryAir> air = make<MemoryAir>();
    std::shared_ptr<RecordedLog> log = RecordedLog::install();
    std::shared_ptr<Outbox> outbox = make<Outbox>();
    std::shared_ptr<BXRAssetTransport> assets = make<BXRAssetTransport>(outbox);
    std::shared_ptr<BXRDataTransport> transport = make<BXRDataTransport>(outbox);
    BXRWearableService& link = BXRWearableService::sharedInstance();
    const std::shared_ptr<BFZAppKeyProto> home = appKeyProtoForHomeApp();

    PhoneWorld() {
        BluetoothRadio::setCurrent(air->radio("phone-radio"));
        link.initializeIfNecessary();
        link.dataService()->setAssetTransport(assets);
        transport->setDataService(link.dataService());
        link.rpcService()->rpcTransport()->setMessageWriter(outbox);
        // No watch introduces itself here, so the state is set by hand. The outbox is wired in by
        // now and catches what the transports write upon connecting.
        link.setConnecting();
        link.setConnected();
        run(1ms);
    }
    /// Lets the outbox go, and what follows upon that.
    std::vector<Outbox::Sent> sendAll() {
        std::vector<Outbox::Sent> all;
        // Telling that a message was sent may bring forth new ones, so this ends only when a round
        // finds the outbox empty.
        for (auto some = outbox->take(); !some.empty(); some = outbox->take()) {
            for (auto& one : some) transport->onMessageSent(digest(*one.message));
            all.insert(all.end(), some.begin(), some.end());
            run(1ms);
        }
        return all;
    }
    BXRDataService& data() { return *link.dataService(); }
    std::string address(const std::string& path) { return "dulm://" + link.node()->nodeId() + "/" + path; }
    BXRDataItemInternal::Ref item(const std::string& path, std::optional<Data> payload) {
        auto item = make<BXRDataItemInternal>(path.starts_with("dulm:") ? path : address(path));
        item->setData(std::move(payload));
        return item;
    }
};

}  // namespace dulm
