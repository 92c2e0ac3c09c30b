/*
 * Works off read and write orders, front first, over one network connection and tells a delegate
 * how they fare. Orders wait in two deques; a job on the queue starts the first, and the others
 * follow when their turn comes. Nothing is moved before connected() sets isConnected_, and
 * connection_ is null again once the socket has ended. Timeouts, failures and disconnects that are
 * final go through end(), which drops the orders left and posts the last message to the delegate.
 */
#include "platform/sockets/tcp_socket.h"

namespace dulm {

TcpSocket::~TcpSocket() {
    if (connection_) connection_->close();
    for (auto* orders : {&reads_, &writes_})
        while (!orders->empty()) take(*orders);
}

Result<> TcpSocket::connectToHost(const std::string& address, uint16_t port) {
    auto connection = Network::current()->connect(address, port, queue_);
    if (!connection) return connection.error();
    begin(std::move(*connection));
    return {};
}

void TcpSocket::begin(std::shared_ptr<NetworkConnection> connection) {
    if (connection_) fail("a socket connects once");
    connection_ = std::move(connection);
    connection_->whenWritable(weakly(this, [this] { connected(); }));
}

void TcpSocket::connected() {
    // An empty write moves no bytes, but it brings out a connection that failed instead of
    // standing.
    if (const auto stands = connection_->write({}); !stands) return end(stands.error());
    isConnected_ = true;
    if (const auto delegate = delegate_.lock()) delegate->socketDidConnect(*this);
    write();
    read();
}

void TcpSocket::readData(size_t atMost, Duration timeout, int64_t tag) {
    if (!connection_) return;
    reads_.push_back({.tag = tag, .timeout = timeout, .atMost = atMost});
    // Only the first order needs a push; any later one is reached when those before it are done.
    // If the connection does not stand yet, read() returns at once and connected() calls it again.
    if (reads_.size() == 1) queue_->async(weakly(this, [this] { read(); }));
}

void TcpSocket::writeData(const Data& data, Duration timeout, int64_t tag) {
    if (!connection_) return;
    writes_.push_back({.tag = tag, .timeout = timeout, .data = data});
    if (writes_.size() == 1) queue_->async(weakly(this, [this] { write(); }));
}

size_t TcpSocket::unwrittenBytes() const {
    size_t bytes = 0;
    // With orders of 1000 and 200 bytes, and 600 of the first already taken by the connection, 600
    // remain.
    for (auto& order : writes_) bytes += order.data.size() - order.done;
    return bytes;
}

void TcpSocket::read() {
    if (!isConnected_ || reads_.empty()) return;
    start(reads_);
    const auto bytes = connection_->read(reads_.front().atMost);
    if (!bytes) return otherHasEnded(bytes.error());
    if (bytes->empty()) return connection_->whenReadable(weakly(this, [this] { read(); }));
    const Order order = take(reads_);
    // Posted before the delegate is told, while the deque shows what is left. If it is empty, a
    // readData() from the delegate posts the job instead, so there is one job either way.
    if (!reads_.empty()) queue_->async(weakly(this, [this] { read(); }));
    if (const auto delegate = delegate_.lock()) delegate->socketDidReadData(*this, *bytes, order.tag);
}

void TcpSocket::write() {
    // isConnected_ is tested on each round because the delegate may disconnect below. An order
    // without bytes is finished in its first round.
    while (isConnected_ && !writes_.empty()) {
        start(writes_);
        Order& order = writes_.front();
        const auto taken = connection_->write(order.data.view().substr(order.done));
        if (!taken) return otherTakesNothing(taken.error());
        order.done += *taken;
        if (order.done < order.data.size()) return connection_->whenWritable(weakly(this, [this] { write(); }));
        const Order done = take(writes_);
        if (const auto delegate = delegate_.lock()) delegate->socketDidWriteData(*this, done.tag);
    }
    // A wish that comes too early stays in afterWriting_ until connected() calls write() again.
    if (!isConnected_ || afterWriting_ == Stay) return;
    if (afterWriting_ == Disconnect || otherHasEnded_) return end({});
    connection_->endWriting();
}

// Time

void TcpSocket::start(Orders& orders) {
    Order& order = orders.front();
    // read() and write() come here on every attempt, but the clock runs from the first.
    if (order.began != never) return;
    order.began = Process::current().engine.now();
    armTimer(orders, order.timeout);
}

void TcpSocket::armTimer(Orders& orders, Duration after) {
    if (after != never) orders.front().timer = queue_->after(after, weakly(this, [this, &orders] { timedOut(orders); }));
}

void TcpSocket::timedOut(Orders& orders) {
    const auto delegate = delegate_.lock();
    const Order& order = orders.front();
    // Extensions do not restart the clock: a timeout of 10s and an extension of 5s give about 15s
    // at the second question.
    const Duration elapsed = Process::current().engine.now() - order.began;
    const auto ask = &orders == &reads_ ? &TcpSocketDelegate::socketShouldExtendRead : &TcpSocketDelegate::socketShouldExtendWrite;
    const Duration extension = delegate ? ((*delegate).*ask)(*this, order.tag, elapsed, order.done) : Duration(0);
    if (!connection_) return;  // ended by whom we asked
    if (extension > Duration(0)) return armTimer(orders, extension);
    end(NSError(Network::errorDomain, &orders == &reads_ ? ReadTimedOut : WriteTimedOut));
}

TcpSocket::Order TcpSocket::take(Orders& orders) {
    Order order = std::move(orders.front());
    orders.pop_front();
    if (order.timer) order.timer->invalidate();
    return order;
}

// The end

void TcpSocket::disconnect() { end({}); }

void TcpSocket::disconnectAfterWriting() {
    afterWriting_ = Disconnect;
    queue_->async(weakly(this, [this] { write(); }));
}

void TcpSocket::endWriting() {
    if (!isConnected_ && writes_.empty()) return end({});  // there is nothing to wait for
    afterWriting_ = EndWriting;
    queue_->async(weakly(this, [this] { write(); }));
}

void TcpSocket::otherHasEnded(const NSError& error) {
    const bool mayHear = error.domain() == Network::errorDomain && error.code() == Network::ClosedByOther;
    const bool isOver = afterWriting_ == EndWriting && writes_.empty();
    const auto delegate = delegate_.lock();
    if (!mayHear || isOver || !delegate || !delegate->socketShouldGoOnWriting(*this)) return end(error);
    otherHasEnded_ = true;
    while (!reads_.empty()) take(reads_);
}

void TcpSocket::otherTakesNothing(const NSError& error) {
    const auto delegate = delegate_.lock();
    if (otherHasEnded_ || !delegate || !delegate->socketShouldGoOnReading(*this)) return end(error);
    while (!writes_.empty()) take(writes_);
}

void TcpSocket::end(const NSError& error) {
    if (!connection_) return;
    // With connection_ emptied first, a second end() returns at once and the delegate is told only
    // once. The job below holds the socket, whose other owners may let go before it runs.
    std::exchange(connection_, nullptr)->close();
    isConnected_ = false;
    for (auto* orders : {&reads_, &writes_})
        while (!orders->empty()) take(*orders);
    queue_->async([self = strong(this), delegate = delegate_.lock(), error] {
        if (delegate) delegate->socketDidDisconnect(*self, error);
    });
}

}  // namespace dulm
