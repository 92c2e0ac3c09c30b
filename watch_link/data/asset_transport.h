#pragma once
#include <unordered_map>

#include "watch_link/data/asset.h"
#include "watch_link/data/data_item.h"
#include "watch_link/transport/connection_listener.h"
#include "watch_link/transport/listeners.h"
#include "watch_link/transport/message_transport.h"

namespace dulm {

/// Where assets are kept, and who knows which are needed.
class BXRAssetTransportDelegate {
public:
    virtual ~BXRAssetTransportDelegate() = default;
    virtual std::shared_ptr<BXRAsset> assetForDigest(const std::string& digest) = 0;     // with its bytes; null when there is none
    virtual Result<> addAssetFromTransport(const std::shared_ptr<BXRAsset>& asset) = 0;  // acknowledged only when kept
    virtual void requestAllMissingAssets() = 0;
};

/// Hears how much of an asset has gone to the watch. It is complete when the watch has confirmed it.
class BXRAssetProgressListener {
public:
    virtual ~BXRAssetProgressListener() = default;
    virtual void onAssetProgressUpdateForDigest(const std::string& digest, double percentage, bool complete) = 0;
};

/// Hears when so much waits to be confirmed by the watch that large things should hold back, and when that is over.
class BXEAssetTransportBusyListener {
public:
    virtual ~BXEAssetTransportBusyListener() = default;
    virtual void onAssetTransferBusyState(bool isBusy) = 0;
};

/// Carries the bytes of assets, in slices, to the watch and from it. What the watch has not confirmed is sent again after
/// the next synchronisation. Lives on the main thread.
class BXRAssetTransport : public NSObject, public BXRMessageTransport, public BXRConnectionListener {
public:
    explicit BXRAssetTransport(std::shared_ptr<BXRMessageWriter> messageWriter) : messageWriter_(std::move(messageWriter)) {}
    void setAssetTransportDelegate(std::weak_ptr<BXRAssetTransportDelegate> delegate) { delegate_ = std::move(delegate); }
    std::shared_ptr<BXRAssetTransportDelegate> assetTransportDelegate() const { return delegate_.lock(); }
    void setProgressListener(std::weak_ptr<BXRAssetProgressListener> listener) { progressListener_ = std::move(listener); }

    void onAssetAdded(const std::shared_ptr<BXRAsset>& asset, const BFZAppKeyProto& appKey);
    void onAssetMissingForDataItem(const BXRDataItemRecord& record, const std::string& digest);
    void sendAssetWithDigest(const std::string& digest, const std::shared_ptr<BXRAsset>& asset, const BFZAppKeyProto& owner);
    void sendUnconfirmedAssets();  // once more
    void sendFetchAssetForAppKey(const BFZAppKeyProto& appKey, const std::string& digest);
    bool hasOutstandingAssetTransferWithDigest(const std::string& digest) const { return outstandingSends_.contains(digest); }
    void forgetSend(const std::string& digest);  // it has arrived, or nobody needs it any more

    void addBusyStateListener(const std::shared_ptr<BXEAssetTransportBusyListener>& listener) { busyStateListeners_.add(listener); }
    void removeBusyStateListener(const std::shared_ptr<BXEAssetTransportBusyListener>& listener) { busyStateListeners_.remove(listener); }
    bool tooManyAssetBytesBeingTransferred() const;

    void messageTransportDidReceiveMessage(const std::shared_ptr<BFZMessage>& message, const std::string& sourceNodeId) override;
    void onMessageSent(const std::string& messageDigest);

    void onPeerConnecting() override { clearState(); }
    void onPeerDisconnected() override { clearState(); }
    void clearState();

private:
    struct BXRSendSetAsset {
        std::shared_ptr<BFZSetAsset> setAsset;
        std::shared_ptr<BXRAsset> asset;
    };
    struct BXRReceivedAsset {
        std::string assetDigest, payload;
    };
    struct BXRAssetProgress {
        int32_t numMessagesSent, totalNumMessages;
    };
    void sendAsset(const BXRSendSetAsset& send);
    void sendMessageWithAttachment(const std::shared_ptr<BFZMessage>& message, const BXRAsset& asset);
    void sendAckAssetWithDigest(const std::string& digest);
    void handleSetAsset(const BFZMessage& message);
    void handleFilePiece(const BFZFilePiece& piece);
    void receivedWholeAsset(const BXRReceivedAsset& received, const std::string& fileDigest);
    void makeRoom();
    void fetchWhatHadNoRoom();
    void handleFetchAsset(const std::string& digest);
    void handleAckAsset(const std::string& digest);
    void updateOutstandingSendsTotalSizeTo(uint64_t size);
    void reportProgress(const std::string& digest, double percentage, bool complete);

    const std::shared_ptr<BXRMessageWriter> messageWriter_;
    std::weak_ptr<BXRAssetTransportDelegate> delegate_;
    std::weak_ptr<BXRAssetProgressListener> progressListener_;
    std::set<std::string> fetched_;  // digests of assets that the watch isn't to be asked for now
    bool someHadNoRoom_ = false;
    std::map<std::string, BXRSendSetAsset> outstandingSends_;  // by the asset's digest
    uint64_t outstandingSendsTotalSize_ = 0;
    std::unordered_map<std::string, BXRReceivedAsset> messageDigestToReceivedAsset_;
    std::unordered_multimap<std::string, std::string> messageDigestToAssetDigest_;  // equal slices have equal digests
    std::unordered_map<std::string, BXRAssetProgress> assetDigestToAssetProgress_;
    Listeners<BXEAssetTransportBusyListener> busyStateListeners_;
};

}  // namespace dulm
