/*
 * Simulates connections, listeners, datagrams and name look-ups inside the process, with delay,
 * loss and refusals set on the network. Sending computes an arrival time and puts the bytes into
 * the receiver's own queue; reading hands out only what is due by the engine's clock. A Wish turns
 * the next such time into a timer that calls the waiting job once. Shared state is guarded by the
 * network's one lock_, which nested calls take again, as read() does through peek(), so it must be
 * recursive.
 */
#include "platform/sockets/testing/memory_network.h"

#include <netdb.h>

#include <cerrno>

// Nothing travels here: what is sent lies at the receiver at once, with the time from which he may see it.

namespace dulm {

namespace {

constexpr Duration resendSegmentAfter = 200ms, slowLookUp = 5s;
constexpr int mostResends = 6;
constexpr size_t mostUnreadDatagrams = 256;
constexpr uint16_t firstFreePort = 49152, freePorts = 16384;

Duration worldTime() { return Process::current().engine.now(); }
bool happens(double share) { return share > 0 && randomBelow(1'000'000) < share * 1'000'000; }
std::string clientAddress(bool isIPv6) { return isIPv6 ? "2001:db8::2" : "192.0.2.2"; }

/// Somebody's wish to be called once, as soon as something has arrived.
class Wish {
public:
    explicit Wish(QueueRef queue) : queue_(std::move(queue)) {}
    void replace(Job job) {
        if (timer_) timer_->invalidate();
        job_ = job ? std::make_shared<Job>(std::move(job)) : nullptr;
        due_ = never;
    }
    void fulfilAt(Duration time) {
        time = std::max(time, worldTime());
        // Only an earlier time moves the timer: with one due at 300ms, 200ms replaces it and 400ms
        // is ignored. Once the job has run, due_ is not in the future, so nothing more is armed
        // until replace() sets it back to never.
        if (!job_ || time >= due_) return;
        if (timer_) timer_->invalidate();
        due_ = time;
        // The timer holds the job and not the Wish, which may be gone by then. The exchange
        // empties the job as it is called, so it cannot run twice.
        timer_ = queue_->after(time - worldTime(), [job = job_] { std::exchange(*job, nullptr)(); });
    }

private:
    const QueueRef queue_;
    std::shared_ptr<Job> job_;
    std::shared_ptr<Timer> timer_;
    Duration due_ = never;
};

}  // namespace

// What connections and datagram sockets share: being counted, waiting and closing. The constructor
// changes the count without locking, so whoever makes a socket must hold the lock.
template <class Interface>
class MemoryNetwork::Socket : public Interface {
public:
    Socket(MemoryNetwork& network, const QueueRef& queue) : network_(strong(&network)), reader_(queue), writer_(queue) {
        ++network_->openSockets_;
    }

    void whenReadable(Job job) override {
        std::lock_guard guard(network_->lock_);
        if (isClosed_) return;
        reader_.replace(std::move(job));
        // What the job waits for may be here already, and then no later arrival would wake it.
        tellReader();
    }
    void whenWritable(Job job) override {
        std::lock_guard guard(network_->lock_);
        if (isClosed_) return;
        writer_.replace(std::move(job));
        tellWriter();
    }
    Result<SocketAddress> localAddress() override { return local_; }
    Result<> setOption(NetworkSocket::Option, int) override { return {}; }  // none changes what happens here

    void close() override {
        const auto network = network_;  // a job that is dropped here may be this socket's last owner
        // These locals go in reverse order: first the lock is released, then perhaps this socket,
        // and last perhaps the network that the lock belongs to.
        const auto alive = this->weak_from_this().lock();
        std::lock_guard guard(network->lock_);
        if (std::exchange(isClosed_, true)) return;
        --network->openSockets_;
        leave();
        reader_.replace(nullptr);
        writer_.replace(nullptr);
    }

protected:
    virtual Duration readableAt() const = 0;
    virtual Duration writableAt() const = 0;
    // Runs once, under the lock, from the first close().
    virtual void leave() = 0;
    void tellReader() { reader_.fulfilAt(readableAt()); }
    void tellWriter() { writer_.fulfilAt(writableAt()); }

    const std::shared_ptr<MemoryNetwork> network_;
    SocketAddress local_;
    bool isClosed_ = false;

private:
    Wish reader_, writer_;
};

// Connections

class MemoryNetwork::Connection : public Socket<NetworkConnection> {
public:
    // Erasing other entries of a std::list leaves place_ valid, so leave() can remove this one
    // without a search.
    Connection(MemoryNetwork& network, const QueueRef& queue, SocketAddress local)
        : Socket(network, queue), place_(network.connections_.insert(network.connections_.end(), this)) {
        local_ = std::move(local);
    }
    // Closed here because in the base class's destructor leave() would no longer reach this class.
    ~Connection() override { close(); }

    void join(Connection& peer, Duration standsAt) {
        peer_ = &peer;
        standsAt_ = standsAt;
    }
    void failAt(Duration time, int errorNumber) {
        // The earliest failure wins; a later one changes neither the time nor the error.
        if (failsAt_ <= time) return;
        failsAt_ = time;
        error_ = errorNumber;
        tellReader();
        tellWriter();
    }

    Result<bool> peek() override {
        std::lock_guard guard(network_->lock_);
        if (const NSError error = failure()) return error;
        if (readableAt() > worldTime()) return false;
        if (unread_.empty()) return NSError(errorDomain, ClosedByOther);
        return true;
    }

    Result<Data> read(size_t atMost) override {
        std::lock_guard guard(network_->lock_);
        // This tests for an error, not for the answer. If nothing has arrived yet, the loop takes
        // nothing, and the empty Data says so.
        if (const auto hasBytes = peek(); !hasBytes) return hasBytes.error();
        std::string bytes;
        // Segments run together: two of 1000 bytes and an atMost of 1500 give 1500 bytes, and 500
        // stay in front with their old arrival time.
        while (bytes.size() < atMost && !unread_.empty() && unread_.front().arrives <= worldTime()) {
            Data& first = unread_.front().bytes;
            const size_t count = std::min(first.size(), atMost - bytes.size());
            bytes += first.view().substr(0, count);
            first = first.subdata(count);
            if (first.empty()) unread_.pop_front();
        }
        if (peer_ && !bytes.empty()) peer_->acknowledge(bytes.size());
        return Data(std::move(bytes));
    }

    Result<size_t> write(std::string_view bytes) override {
        std::lock_guard guard(network_->lock_);
        if (const NSError error = failure()) return error;
        // 0 means that nothing was taken for now. An empty write gets here only past the check for
        // failure, which TcpSocket::connected() uses as its test.
        if (standsAt_ > worldTime() || bytes.empty()) return size_t(0);
        if (endsAt_ <= worldTime()) return socketError(EPIPE);
        if (writableAt() > worldTime()) return size_t(0);
        // The difference cannot fall below zero, since writableAt() has just shown that there is
        // room. With a window of 64 bytes and 60 unacknowledged, 4 of 10 offered bytes are taken.
        const Data taken(std::string(bytes.substr(0, network_->window - unacknowledged_)));
        unacknowledged_ += taken.size();
        // Between the peer's close and the arrival of that news, bytes are still taken, but nobody
        // gets them.
        for (size_t at = 0; peer_ && at < taken.size(); at += network_->segmentSize)
            peer_->deliver(taken.subdata(at, network_->segmentSize));
        return taken.size();
    }

    void endWriting() override {
        std::lock_guard guard(network_->lock_);
        if (!peer_) return;
        // The end queues behind the segments already under way, so the peer reads them first.
        peer_->saysNothingFrom_ = peer_->nextArrival();
        peer_->tellReader();
    }

private:
    struct Segment {
        Duration arrives;
        Data bytes;
    };

    NSError failure() const {
        if (isClosed_) return socketError(EBADF);
        return failsAt_ <= worldTime() ? socketError(error_) : NSError();
    }
    Duration readableAt() const override {
        // A failure comes ahead of unread bytes, the peer's end only after them.
        return std::min(failsAt_, unread_.empty() ? std::min(endsAt_, saysNothingFrom_) : unread_.front().arrives);
    }
    Duration writableAt() const override {
        // A full window gives no time of its own, but the peer's end still wakes the writer, who
        // then learns of it. With standsAt_ at 100ms, endsAt_ at 300ms and a full window, the
        // result is 300ms.
        const Duration hasRoomAt = unacknowledged_ < network_->window ? roomAt_ : never;
        return std::min(failsAt_, std::max(standsAt_, std::min(hasRoomAt, endsAt_)));
    }
    // Keeps the stream in order: if a resent segment arrives at 250ms and the next one would at
    // 60ms, that one is put off to 250ms, too. With nothing unread, the earlier ones have all
    // arrived.
    Duration nextArrival() { return std::max(network_->segmentArrival(), unread_.empty() ? standsAt_ : unread_.back().arrives); }

    void deliver(Data bytes) {
        unread_.push_back({nextArrival(), std::move(bytes)});
        tellReader();
    }
    void acknowledge(size_t count) {
        // Only a full window keeps the writer waiting for news, which needs its time to travel.
        // This must be tested before the count goes down.
        if (unacknowledged_ >= network_->window) roomAt_ = network_->arrival();
        unacknowledged_ -= count;
        tellWriter();
    }
    void leave() override {
        network_->connections_.erase(place_);
        if (!peer_) return;
        // The two ends hold plain pointers to each other, so both are cleared under the lock.
        // Unlike endWriting(), this ends both directions, and the peer's writer is told as well.
        peer_->peer_ = nullptr;
        peer_->endsAt_ = peer_->nextArrival();
        peer_->tellReader();
        peer_->tellWriter();
        peer_ = nullptr;
    }

    const std::list<Connection*>::iterator place_;
    Connection* peer_ = nullptr;
    std::deque<Segment> unread_;
    size_t unacknowledged_ = 0;  // written here, and not yet read there
    Duration standsAt_ = never, roomAt_{}, endsAt_ = never, failsAt_ = never;
    Duration saysNothingFrom_ = never;  // the peer, who still hears
    int error_ = 0;
};

class MemoryNetwork::Listener : public NetworkListener {
public:
    Listener(MemoryNetwork& network, uint16_t port, QueueRef queue, Accept accept)
        : NetworkListener(port),
          network_(strong(&network)),
          queue_(std::move(queue)),
          accept_(std::make_shared<Accept>(std::move(accept))) {}
    ~Listener() override {
        std::lock_guard guard(network_->lock_);
        network_->listeners_.erase(port);
    }

    // With a latency of 50ms and neither jitter nor loss, the server stands after 50ms and the
    // client after 100ms. The job owns the server until it is accepted. If the listener has gone
    // by then, the server is dropped, which closes it, and the client sees the end.
    void answer(Connection& client, const std::string& address) {
        const auto server = make<Connection>(*network_, queue_, SocketAddress{address, port});
        const Duration heard = network_->segmentArrival();
        server->join(client, heard);
        client.join(*server, heard + network_->latency);
        queue_->afterInOrder(heard - worldTime(), [server, listening = std::weak_ptr(accept_)] {
            if (const auto accept = listening.lock()) (*accept)(server);
        });
    }

private:
    const std::shared_ptr<MemoryNetwork> network_;
    const QueueRef queue_;
    const std::shared_ptr<Accept> accept_;
};

Result<std::shared_ptr<NetworkConnection>> MemoryNetwork::connect(const std::string& address, uint16_t port, const QueueRef& queue) {
    std::lock_guard guard(lock_);
    connected.push_back(address + ":" + std::to_string(port));
    if (!isNumericAddress(address) || port == 0) return socketError(EINVAL);
    const auto client = make<Connection>(*this, queue, SocketAddress{clientAddress(SocketAddress{address}.isIPv6()), freePort()});
    // An address in refusing fails with its own error after a round trip. One in unreachable gets
    // neither a peer nor a failure, so its client just waits. For others the port alone decides: a
    // listener answers at whatever address was asked for, and a port without one refuses.
    if (refusing.contains(address))
        client->failAt(arrival() + latency, refusing[address]);
    else if (!unreachable.contains(address) && listeners_.contains(port))
        listeners_[port]->answer(*client, address);
    else if (!unreachable.contains(address))
        client->failAt(arrival() + latency, ECONNREFUSED);
    return std::shared_ptr<NetworkConnection>(client);
}

Result<std::shared_ptr<NetworkListener>> MemoryNetwork::listen(uint16_t port, const QueueRef& queue, Accept accept) {
    std::lock_guard guard(lock_);
    // Returns before a Listener exists, as its destructor would erase the entry of the one that
    // has the port.
    if (listeners_.contains(port)) return socketError(EADDRINUSE);
    const auto listener = make<Listener>(*this, port ? port : freePort(), queue, std::move(accept));
    listeners_[listener->port] = listener.get();
    return std::shared_ptr<NetworkListener>(listener);
}

void MemoryNetwork::resetConnections() {
    std::lock_guard guard(lock_);
    // Both ends of a connection are in the list and see the reset, unless they failed earlier.
    for (Connection* connection : connections_) connection->failAt(worldTime(), ECONNRESET);
}

// Datagrams

class MemoryNetwork::Datagrams : public Socket<DatagramSocket> {
public:
    Datagrams(MemoryNetwork& network, const QueueRef& queue, bool isIPv6) : Socket(network, queue) { local_ = {isIPv6 ? "::" : "0.0.0.0"}; }
    ~Datagrams() override { close(); }

    Result<> bind(const SocketAddress& local) override {
        std::lock_guard guard(network_->lock_);
        if (const NSError error = refusal(local)) return error;
        if (local_.port) return socketError(EINVAL);
        if (network_->bound_.contains(local.port)) return socketError(EADDRINUSE);
        local_.address = local.address;
        takePort(local.port);
        return {};
    }

    Result<> connect(const SocketAddress& peer) override {
        std::lock_guard guard(network_->lock_);
        if (const NSError error = refusal(peer)) return error;
        if (network_->refusing.contains(peer.address)) return socketError(network_->refusing[peer.address]);
        // The port must be taken first, because addressKnownTo() copies it into the new local
        // address.
        if (!local_.port) takePort(0);
        local_ = addressKnownTo(peer);
        peer_ = peer;
        return {};
    }

    Result<bool> send(std::string_view bytes, const std::optional<SocketAddress>& given) override {
        std::lock_guard guard(network_->lock_);
        const auto to = given ? given : peer_;
        if (!to) return socketError(EDESTADDRREQ);
        if (const NSError error = refusal(*to)) return error;
        if (bytes.size() > network_->largestDatagram) return socketError(EMSGSIZE);
        if (!local_.port) takePort(0);
        const Datagram datagram{addressKnownTo(*to), Data(std::string(bytes))};
        // A datagram that gets lost still counts as sent; the sender is not told.
        if (network_->drops && network_->drops(datagram, *to)) return true;
        if (network_->unreachable.contains(to->address) || happens(network_->loss)) return true;
        if (const auto receiver = network_->bound_.find(to->port); receiver != network_->bound_.end()) {
            receiver->second->deliver(datagram, to->address);
            if (happens(network_->duplication)) receiver->second->deliver(datagram, to->address);
        } else if (peer_) {
            // Only a connected socket hears that nobody has the port, after the time for the way
            // there and back.
            unread_.emplace(network_->arrival() + network_->latency, socketError(ECONNREFUSED));
            tellReader();
        }
        return true;
    }

    Result<std::optional<Datagram>> receive(size_t atMost) override {
        std::lock_guard guard(network_->lock_);
        if (isClosed_) return socketError(EBADF);
        if (readableAt() > worldTime()) return std::optional<Datagram>();
        // Taken out before it is examined, so an error is reported once and does not block what
        // follows.
        const Result<Datagram> next = unread_.extract(unread_.begin()).mapped();
        if (!next) return next.error();
        return std::optional(Datagram{next->from, next->bytes.subdata(0, atMost)});
    }

private:
    NSError refusal(const SocketAddress& address) const {
        if (isClosed_) return socketError(EBADF);
        if (!isNumericAddress(address.address)) return socketError(EINVAL);
        return address.isIPv6() == local_.isIPv6() ? NSError() : socketError(EAFNOSUPPORT);
    }
    void takePort(uint16_t port) {
        local_.port = port ? port : network_->freePort();
        network_->bound_[local_.port] = this;
    }
    /// An answer comes from the address that the question went to.
    SocketAddress addressKnownTo(const SocketAddress& peer) const {
        // A connected client drops what does not come from its peer's exact address, see
        // deliver(). A peer that has sent nothing here is given the default address.
        const auto asked = askedAs_.find(peer);
        return {asked != askedAs_.end() ? asked->second : clientAddress(local_.isIPv6()), local_.port};
    }
    void deliver(const Datagram& datagram, const std::string& address) {
        // With 256 unread, the next datagram is dropped silently; those still on their way count,
        // too.
        if ((peer_ && *peer_ != datagram.from) || unread_.size() >= mostUnreadDatagrams) return;
        askedAs_[datagram.from] = address;
        // Sorted by arrival, so jitter can change the order: at 50ms latency, one sent at 0ms with
        // 30ms more arrives at 80ms, after one sent at 10ms with none, at 60ms.
        unread_.emplace(network_->arrival(), datagram);
        tellReader();
    }
    Duration readableAt() const override { return unread_.empty() ? never : unread_.begin()->first; }
    Duration writableAt() const override { return {}; }
    void leave() override { network_->bound_.erase(local_.port); }

    std::optional<SocketAddress> peer_;
    std::map<SocketAddress, std::string> askedAs_;
    std::multimap<Duration, Result<Datagram>> unread_;  // by the time of arrival
};

Result<std::shared_ptr<DatagramSocket>> MemoryNetwork::openDatagramSocket(IPVersion version, const QueueRef& queue) {
    std::lock_guard guard(lock_);
    return std::shared_ptr<DatagramSocket>(make<Datagrams>(*this, queue, version == IPVersion::V6));
}

// Names

Result<HostAnswer> MemoryNetwork::lookUp(const HostQuestion& question) {
    std::unique_lock guard(lock_);
    resolved.push_back(question.host);
    const Duration takes = slowHosts.contains(question.host) ? slowLookUp : latency;
    guard.unlock();
    // Blocks the calling thread but leaves the lock to others. The tables are read afterwards, so
    // changes made in the meantime count.
    Semaphore().wait(takes);
    guard.lock();

    if (failingHosts.contains(question.host)) return lookUpError(EAI_AGAIN);
    const std::string name = aliases.contains(question.host) ? aliases[question.host] : question.host;
    HostAnswer answer{.canonicalName = question.wantsCanonicalName ? name : ""};
    if (hosts.contains(name)) answer.addresses = hosts[name];
    if (isNumericAddress(name)) answer.addresses = {name};
    const auto isUnwanted = [&](const std::string& address) {
        // Addresses of the other family are unwanted; a version that is neither V4 nor V6 keeps
        // both. A host known only in the other family ends as EAI_NONAME.
        return question.version == (SocketAddress{address}.isIPv6() ? IPVersion::V4 : IPVersion::V6);
    };
    std::erase_if(answer.addresses, isUnwanted);
    if (answer.addresses.empty()) return lookUpError(EAI_NONAME);
    return answer;
}

// Chance and ports

Duration MemoryNetwork::arrival() {
    // Adds from zero to just under jitter. Without the test, a jitter of zero would be a division
    // by zero.
    const Duration more = jitter > Duration(0) ? Duration(randomBits() % uint64_t(jitter.count())) : Duration(0);
    return worldTime() + latency + more;
}

Duration MemoryNetwork::segmentArrival() {
    Duration time = arrival();
    // The pause doubles each time: two losses add 200 + 400 = 600ms. After six, 12600ms in all,
    // the segment arrives whatever the loss, so loss delays a stream but takes nothing from it.
    for (int resends = 0; resends < mostResends && happens(loss); ++resends) time += resendSegmentAfter * (1 << resends);
    return time;
}

uint16_t MemoryNetwork::freePort() {
    for (int tries = 0; tries < freePorts; ++tries) {
        // The counter goes on from call to call, so a port given back is not handed out again
        // until the range, which ends at 65535, has been gone through.
        const auto port = uint16_t(firstFreePort + portsGiven_++ % freePorts);
        if (!listeners_.contains(port) && !bound_.contains(port)) return port;
    }
    fail("the network has no free port left");
}

size_t MemoryNetwork::openSockets() {
    std::lock_guard guard(lock_);
    // Each end of a connection counts by itself; listeners are not counted.
    return openSockets_;
}

}  // namespace dulm
