#include "platform/sockets/testing/memory_network.h"

#include <arpa/inet.h>

namespace dulm {

namespace {

/// One direction of a connection.
struct Pipe {
    std::string bytes;
    bool ended = false;
    Job reader, writer;  // who waits
};

struct Wire {
    Lock lock;
    Pipe pipes[2];
    bool refused = false;
};

class MemoryConnection : public NetworkConnection {
public:
    MemoryConnection(std::shared_ptr<Wire> wire, int side, QueueRef queue, const MemoryNetwork& network)
        : wire_(std::move(wire)),
          in_(wire_->pipes[side]),
          out_(wire_->pipes[1 - side]),
          queue_(std::move(queue)),
          latency_(network.latency),
          window_(network.window) {}
    ~MemoryConnection() override { close(); }

    Result<Data> read(size_t atMost) override {
        std::lock_guard guard(wire_->lock);
        if (in_.bytes.empty() && in_.ended) return NSError(Network::errorDomain, Network::ClosedByOther);
        const Data read(in_.bytes.substr(0, atMost));
        in_.bytes.erase(0, read.size());
        if (!read.empty()) wake(in_.writer);
        return read;
    }
    Result<size_t> write(std::string_view bytes) override {
        std::lock_guard guard(wire_->lock);
        if (wire_->refused) return NSError("NSPOSIXErrorDomain", ECONNREFUSED);
        if (out_.ended) return NSError("NSPOSIXErrorDomain", EPIPE);
        const auto taken = bytes.substr(0, window_ - std::min(window_, out_.bytes.size()));
        out_.bytes += taken;
        if (!taken.empty()) wake(out_.reader);
        return taken.size();
    }
    void whenReadable(Job job) override { wait(in_.reader, !in_.bytes.empty() || in_.ended, std::move(job)); }
    void whenWritable(Job job) override { wait(out_.writer, out_.bytes.size() < window_ || out_.ended, std::move(job)); }
    void close() override {
        std::lock_guard guard(wire_->lock);
        *closed_ = true;
        for (Pipe* pipe : {&in_, &out_}) {
            pipe->ended = true;
            wake(pipe->reader);
            wake(pipe->writer);
        }
    }

private:
    void wait(Job& place, bool ready, Job job) {
        std::lock_guard guard(wire_->lock);
        place = [queue = queue_, latency = latency_, closed = closed_, job = std::move(job)] {
            queue->after(latency, [closed, job] {
                if (!*closed) job();
            });
        };
        if (ready) wake(place);
    }
    static void wake(Job& waiting) {
        if (const Job job = std::exchange(waiting, nullptr)) job();
    }

    const std::shared_ptr<Wire> wire_;
    Pipe &in_, &out_;
    const QueueRef queue_;
    const std::shared_ptr<std::atomic<bool>> closed_ = std::make_shared<std::atomic<bool>>(false);
    const Duration latency_;
    const size_t window_;
};

/// Nobody ever answers.
struct LostConnection : NetworkConnection {
    Result<Data> read(size_t) override { return Data(); }
    Result<size_t> write(std::string_view) override { return size_t(0); }
    void whenReadable(Job) override {}
    void whenWritable(Job) override {}
    void close() override {}
};

}  // namespace

struct MemoryNetwork::Listener : NetworkListener {
    Listener(uint16_t port, QueueRef queue, Accept accept) : NetworkListener(port), queue(std::move(queue)), accept(std::move(accept)) {}
    const QueueRef queue;
    const Accept accept;
};

Result<std::shared_ptr<NetworkConnection>> MemoryNetwork::connect(const std::string& address, uint16_t port, const QueueRef& queue) {
    connected.push_back(address + ":" + std::to_string(port));
    in_addr ignored;
    if (inet_pton(AF_INET, address.c_str(), &ignored) != 1) return NSError("NSPOSIXErrorDomain", EINVAL);
    if (unreachable.contains(address)) return std::shared_ptr<NetworkConnection>(make<LostConnection>());
    const auto wire = std::make_shared<Wire>();
    const auto listener = listeners_[port].lock();
    if (listener)
        listener->queue->after(
            latency, [listener, connection = make<MemoryConnection>(wire, 1, listener->queue, *this)] { listener->accept(connection); });
    else
        wire->refused = true;
    return std::shared_ptr<NetworkConnection>(make<MemoryConnection>(wire, 0, queue, *this));
}

Result<std::shared_ptr<NetworkListener>> MemoryNetwork::listen(uint16_t port, const QueueRef& queue, Accept accept) {
    const auto listener = make<Listener>(port, queue, std::move(accept));
    listeners_[port] = listener;
    return std::shared_ptr<NetworkListener>(listener);
}

void MemoryNetwork::resolve(const std::string& host, const QueueRef& queue, Resolved answer) {
    resolved.push_back(host);
    const auto found = hosts.find(host);
    queue->after(slowHosts.contains(host) ? Duration(5s) : latency,
                 [addresses = found == hosts.end() ? std::vector<std::string>() : found->second, answer] { answer(addresses); });
}

}  // namespace dulm
