#pragma once
#include <unordered_map>

#include "platform/dispatch/process.h"
#include "watch_link/transport/connection_listener.h"
#include "watch_link/transport/message_transport.h"

namespace dulm {

/// Puts the watch's message pieces together and hands each message to whoever handles its kind. Before the watch has
/// introduced itself, only introductions are heard. Lives on the main thread.
class BXRWireProcessor : public NSObject, public BXRWireProtocol, public BXRConnectionListener {
public:
    /// Writes one piece as a frame; false when the writer has to wait.
    static bool sendMessagePiece(const BFZMessagePiece& piece, BXROutputStreamProtocol& stream);
    bool didReceiveFullPayload(const Data& payload) override;

    void setDataTransport(std::shared_ptr<BXRMessageTransport> transport) { dataTransport_ = std::move(transport); }
    void setAssetTransport(std::shared_ptr<BXRMessageTransport> transport) { assetTransport_ = std::move(transport); }
    void setRpcTransport(std::shared_ptr<BXRMessageTransport> transport) { rpcTransport_ = std::move(transport); }
    std::shared_ptr<BFZConnect> connectOfPeer() const { return connectOfPeer_; }
    void setConnectOfPeer(std::shared_ptr<BFZConnect> connect) { connectOfPeer_ = std::move(connect); }

    void onPeerConnecting() override { reset(); }
    void onPeerDisconnected() override { reset(); }

private:
    struct Incoming {  // a message of which pieces are still to come
        std::string bytes = {};
        int64_t pieces = 0;
        bool isTooLarge = false;
    };
    void reset();
    void takeIn(Incoming& incoming, const Data& payload);
    void deliver(const std::shared_ptr<BFZMessage>& message);
    std::shared_ptr<BXRMessageTransport> transportForMessage(const BFZMessage& message) const;

    std::unordered_map<std::string, Incoming> incomingByDigest_;
    size_t incompleteBytes_ = 0;  // in them
    std::shared_ptr<BXRMessageTransport> dataTransport_, assetTransport_, rpcTransport_;
    std::shared_ptr<BFZConnect> connectOfPeer_;
};

}  // namespace dulm
