#pragma once
#include <deque>

#include "platform/sockets/network.h"

namespace dulm {

class TcpSocket;

/// What becomes of a socket. All calls arrive on its queue, never inside a call of the socket's own operations.
class TcpSocketDelegate {
public:
    virtual ~TcpSocketDelegate() = default;
    virtual void socketDidConnect(TcpSocket&) {}
    virtual void socketDidReadData(TcpSocket&, const Data&, int64_t /*tag*/) {}
    virtual void socketDidWriteData(TcpSocket&, int64_t /*tag*/) {}
    /// Once for every socket that was told to connect, whoever ended it; no error when it was us.
    virtual void socketDidDisconnect(TcpSocket&, const NSError&) {}
    /// The other side says nothing more. True: it may still hear, and the connection stands until our own writing ends, too.
    virtual bool socketShouldGoOnWriting(TcpSocket&) { return false; }
    /// The other side takes nothing more. True: what it said before is still to be read; the connection ends after that.
    virtual bool socketShouldGoOnReading(TcpSocket&) { return false; }
    /// Nothing has moved for so long: how much more time does it get? None ends the connection. Asked again each time.
    virtual Duration socketShouldExtendRead(TcpSocket&, int64_t /*tag*/, Duration /*elapsed*/, size_t /*bytesDone*/) { return {}; }
    virtual Duration socketShouldExtendWrite(TcpSocket&, int64_t /*tag*/, Duration /*elapsed*/, size_t /*bytesDone*/) { return {}; }
};

/// A TCP connection with orders to read and to write, done one after the other; their time counts from when their turn
/// comes, and none comes before the connection stands. Notices the other side's end while it reads. Lives on one queue.
///
///     socket = make<TcpSocket>(weak(this), mainQueue());
///     if (auto started = socket->connectToHost("192.168.0.1", 80); !started) …
///     socket->writeData(request, 10s, 1);
///     socket->readData(10000, 10s, 1);
class TcpSocket : public NSObject {
public:
    enum Error { ReadTimedOut = 4, WriteTimedOut = 5 };  // beside those of Network

    TcpSocket(std::weak_ptr<TcpSocketDelegate> delegate, QueueRef queue) : delegate_(std::move(delegate)), queue_(std::move(queue)) {}
    ~TcpSocket() override;

    Result<> connectToHost(const std::string& address, uint16_t port);  // an error: nothing has begun, and nothing will be told
    void begin(std::shared_ptr<NetworkConnection> connection);          // one that a listener has taken
    void disconnect();                                                  // what was not yet written is lost
    void disconnectAfterWriting();
    /// The other side gets all that was written, and then the end. It may go on talking; the connection ends when it ends, too.
    void endWriting();

    // Ignored unless there is a connection, or one on its way.
    void readData(size_t atMost, Duration timeout, int64_t tag);  // whatever comes first, a byte or more
    void writeData(const Data& data, Duration timeout, int64_t tag);
    size_t unwrittenBytes() const;

private:
    struct Order {
        int64_t tag;
        Duration timeout;
        size_t atMost = 0;  // to read
        Data data = {};     // to write
        size_t done = 0;
        Duration began = never;
        std::shared_ptr<Timer> timer = nullptr;
    };
    using Orders = std::deque<Order>;
    void connected();
    void read();
    void write();
    void start(Orders& orders);
    void armTimer(Orders& orders, Duration after);
    void timedOut(Orders& orders);
    static Order take(Orders& orders);
    void otherHasEnded(const NSError& error);
    void otherTakesNothing(const NSError& error);
    void end(const NSError& error);

    const std::weak_ptr<TcpSocketDelegate> delegate_;
    const QueueRef queue_;
    std::shared_ptr<NetworkConnection> connection_;
    bool isConnected_ = false, otherHasEnded_ = false;
    enum { Stay, EndWriting, Disconnect } afterWriting_ = Stay;
    Orders reads_, writes_;
};

}  // namespace dulm
