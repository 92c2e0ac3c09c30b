#pragma once
#include "platform/sockets/tcp_socket.h"
#include "platform/system/notification_center.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/transport/connection_listener.h"

namespace dulm {

class BXRTCPUtil;

/// Hears of the proxy's connections. Each tells who it is: the watch may have opened its number anew meanwhile.
class BXETCPDelegate {
public:
    virtual ~BXETCPDelegate() = default;
    virtual void didReceiveTCPData(const Data& data, BXRTCPUtil& connection) = 0;
    virtual void didDisconnect(BXRTCPUtil& connection) = 0;  // once, whoever ended it
};

/// One connection to a server, opened for a stream of the watch.
class BXRTCPUtil : public NSObject, public TcpSocketDelegate {
public:
    BXRTCPUtil(std::weak_ptr<BXETCPDelegate> delegate, int32_t streamId) : streamId(streamId), delegate_(std::move(delegate)) {}
    const int32_t streamId;

    void connectToAddress(const std::string& address, int32_t port);
    void disconnect() { socket_->disconnect(); }
    void writeData(const Data& data);
    void readData();  // once
    size_t unwrittenBytes() const { return socket_->unwrittenBytes(); }

    void socketDidReadData(TcpSocket&, const Data& data, int64_t) override;
    void socketDidWriteData(TcpSocket&, int64_t) override;
    void socketDidDisconnect(TcpSocket&, const NSError&) override;
    Duration socketShouldExtendRead(TcpSocket&, int64_t tag, Duration elapsed, size_t bytesDone) override;
    Duration socketShouldExtendWrite(TcpSocket&, int64_t tag, Duration elapsed, size_t bytesDone) override;

protected:
    void didMake() override { socket_ = make<TcpSocket>(weak(this), mainQueue()); }

private:
    const std::weak_ptr<BXETCPDelegate> delegate_;
    std::shared_ptr<TcpSocket> socket_;
    std::optional<Duration> lastWriteTime_;
};

/// The watch's TCP connections to the internet. Each has a number, which the watch chooses; what comes from the server goes
/// to the watch in numbered chunks. Decides, too, how urgent this traffic is. Lives on the main thread.
class BXRProxyTcpHandler : public NSObject, public BXETCPDelegate, public BXRConnectionListener {
public:
    static BXRProxyTcpHandler& sharedInstance() { return shared<BXRProxyTcpHandler>(); }

    // What the watch asks for. A request without a stream's number is dropped.
    void openConnection(const BFZDataBundle& request);
    void closeConnection(const BFZDataBundle& request);
    void write(const BFZDataBundle& request);

    void closeStreamId(int32_t streamId);
    void closeAllStreams();
    size_t openStreams() const { return streamIdToStream_.size(); }
    void onPeerDisconnected() override { closeAllStreams(); }

    void didReceiveTCPData(const Data& data, BXRTCPUtil& connection) override;
    void didDisconnect(BXRTCPUtil& connection) override;

    // The priority of the traffic to the watch: 3 is urgent, 1 is not. Kept for a day.
    int64_t maybeSetDefaultProxyPriority();
    void invalidateProxyPriority();
    void invalidateAndSetProxyPriority();
    void handleSystemUpdateStatusChange(const BFZDataBundle& status);

protected:
    void didMake() override;

private:
    struct BXRTcpStream {
        std::shared_ptr<BXRTCPUtil> tcpUtil;
        int32_t nextOutgoingSequenceNumber = 0;
    };
    void sendTcpCloseOnStreamId(int32_t streamId);
    void sendRpc(const BFZDataBundle& bundle, int32_t streamId);
    static bool proxyPriorityChangeStale(double time);
    static int64_t defaultProxyPriority();
    static void setProxyPriorityWithPriority(int64_t priority);

    std::map<int32_t, BXRTcpStream> streamIdToStream_;
};

}  // namespace dulm
