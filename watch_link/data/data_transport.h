#pragma once
#include "watch_link/data/data_service.h"
#include "watch_link/transport/connection_listener.h"
#include "watch_link/transport/message_transport.h"

namespace dulm {

/// Keeps the watch's copy of the data items in step with the phone's, and takes the watch's own. After each opening both
/// sides say how far they have received the other's changes, and get the rest; from then on every change goes out as it
/// happens. Lives on the main thread.
class BXRDataTransport : public NSObject, public BXRMessageTransport, public BXRConnectionListener {
public:
    explicit BXRDataTransport(std::shared_ptr<BXRMessageWriter> messageWriter);
    void setDataService(std::shared_ptr<BXRDataService> dataService);

    void sendSyncMessage();
    /// Tells the watch that the phone answers calls to "/reminders/get_reminders", for example.
    void registerServiceWithPath(const std::string& path);
    /// The next synchronisation will bring everything that the watches have. Of what they had told before, the phone's own changes hold.
    void forgetPeers();
    /// How far the watch's changes have come is written down within a second. Whoever overwrites one of them calls this first: a phone that
    /// is killed in between would take the watch's version for new once more.
    void rememberPeers();

    void messageTransportDidReceiveMessage(const std::shared_ptr<BFZMessage>& message, const std::string& sourceNodeId) override;
    void dataItemDidChange(const BXRDataItemRecord& record);
    void onMessageSent(const std::string& messageDigest);
    void onPeerConnecting() override { peerSync_ = NotStarted, lacksSome_ = false, lastOnItsWay_ = -1; }
    void onPeerDisconnected() override { peerSync_ = NotStarted; }

private:
    void setMaxPeerSeqId(int64_t seqId, const std::string& nodeId);
    bool isToldAgain(const BFZSetDataItem& message, const std::string& sourceNodeId) const;
    void handleSyncStart(int64_t receivedSeqId);
    bool beginAnewWithWatch();
    void handlePreSyncActions();
    void handlePostSyncActions();
    void handleSetDataItem(const BFZSetDataItem& message, const std::string& sourceNodeId);
    void sendNextItems();
    bool isFromPeer(const BXRDataItemRecord& record) const;
    void sendPackageCountItem();

    const std::shared_ptr<BXRMessageWriter> messageWriter_;
    std::shared_ptr<BXRDataService> dataService_;
    struct HeardOf {
        int64_t maxSeqId = -1;    // -1 when it is to tell everything
        int64_t toldBefore = -1;  // up to here, that is no news
    };
    std::map<std::string, HeardOf> peers_;  // by their node ids
    bool peersAreWritten_ = true;
    Retry writingPeers_{{1s, 1min}};  // the first try comes when the watch has had time to send more
    bool lacksSome_ = false;          // of what the watch tells on this link: then nothing counts as heard, and comes again with the next
    int64_t lastOnItsWay_ = -1;       // told by a watch that was asked on this link to begin anew, and hasn't yet

    // The watch gets all changes in the order of their numbers, or a lost link would hide some from it. While the older ones
    // go out, some at a time, newer ones wait for their turn.
    enum PeerSync { NotStarted, SendingOlderItems, SendingChanges } peerSync_ = NotStarted;
    int64_t sentSeqId_ = 0, firstTombstone_ = 0;
    std::string lastMessageDigest_;  // of those under way; when it has gone, more can go
};

}  // namespace dulm
