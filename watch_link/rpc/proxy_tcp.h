#pragma once
#include <set>

#include "platform/sockets/tcp_socket.h"
#include "platform/system/notification_center.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/transport/connection_listener.h"

namespace dulm {

/// The watch's TCP connections to the internet. Each has a number, which the watch chooses; what comes from the server goes
/// to the watch in numbered chunks. Decides, too, how urgent this traffic is. Lives on the main thread.
class BXRProxyTcpHandler : public NSObject, public TcpSocketDelegate, public BXRConnectionListener {
public:
    static BXRProxyTcpHandler& sharedInstance() { return shared<BXRProxyTcpHandler>(); }

    // What the watch asks for. A request without a stream's number is dropped.
    void openConnection(const BFZDataBundle& request);
    void closeConnection(const BFZDataBundle& request);
    void write(const BFZDataBundle& request);

    size_t openStreams() const;  // as far as the watch knows
    void onPeerConnected() override;
    void onPeerConnecting() override { endAllStreams(); }
    void onPeerDisconnected() override { endAllStreams(); }

    void socketDidReadData(TcpSocket& socket, const Data& data, int64_t) override;
    void socketDidWriteData(TcpSocket& socket, int64_t) override;
    void socketDidDisconnect(TcpSocket& socket, const NSError&) override;
    bool socketShouldGoOnWriting(TcpSocket& socket) override;
    bool socketShouldGoOnReading(TcpSocket& socket) override { return streamOf(socket)->state == BXRTcpStream::Open; }
    Duration socketShouldExtendRead(TcpSocket& socket, int64_t, Duration elapsed, size_t bytesDone) override;
    Duration socketShouldExtendWrite(TcpSocket& socket, int64_t, Duration elapsed, size_t bytesDone) override;

    // The priority of the traffic to the watch: 3 is urgent, 1 is not. Kept for a day.
    int64_t maybeSetDefaultProxyPriority();
    void invalidateProxyPriority();
    void invalidateAndSetProxyPriority();
    void handleSystemUpdateStatusChange(const BFZDataBundle& status);

protected:
    void didMake() override;

private:
    /// It ends in two steps, which only `closeForWatch` and `closeForServer` take. What loses bytes, either way, has to take both.
    struct BXRTcpStream {
        enum State {
            Open,
            Answered,  // the watch knows of the server's end, and may still write
            Released,  // the watch has done with it; the server still gets what was written before
        };
        const int32_t streamId;
        const std::shared_ptr<TcpSocket> socket;
        State state = Open;
        int32_t nextOutgoingSequenceNumber = 0;
        std::optional<Duration> lastWriteTime = {};
        size_t bytesTaken = 0;  // by the server, of what is being written, when it last seemed to be too slow
        size_t bytesOwed = 0;   // by the server, at most, for what the watch has written
    };
    using StreamRef = std::shared_ptr<BXRTcpStream>;
    StreamRef streamWithId(int32_t streamId) const;  // that the watch means
    StreamRef streamOf(const TcpSocket& socket) const;
    bool makeRoom();
    void closeForWatch(BXRTcpStream& stream);
    void closeForServer(BXRTcpStream& stream, bool hasLostBytes);
    void endAfterLoss(BXRTcpStream& stream);
    void endAllStreams();
    void releaseOnceSilent(const StreamRef& stream);
    void tireOfTalk(const StreamRef& stream);
    void sendTcpCloseOnStreamId(int32_t streamId);
    void sendRpc(const BFZDataBundle& bundle, int32_t streamId);
    static bool proxyPriorityChangeStale(double time);
    static int64_t defaultProxyPriority();
    static void setProxyPriorityWithPriority(int64_t priority);

    std::vector<StreamRef> streams_;   // in the order of opening
    std::set<int32_t> unheardCloses_;  // of streams that a broken link has cut
};

}  // namespace dulm
