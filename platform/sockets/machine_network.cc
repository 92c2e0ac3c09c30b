#include "platform/sockets/machine_network.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>

namespace dulm {

namespace {

NSError systemError(int code) { return NSError("NSPOSIXErrorDomain", code, {{NSError::localizedDescriptionKey, std::strerror(code)}}); }

/// Calls once, then watches no more.
class Readiness {
public:
    ~Readiness() { stop(); }
    void stop() {
        if (watch_) watch_->invalidate();
        watch_ = nullptr;
    }
    void call(const QueueRef& queue, int descriptor, bool forWriting, Job job) {
        stop();
        auto once = [this, job = std::move(job)] {
            const Job called = job;  // outlives the watch that holds it
            stop();
            called();
        };
        watch_ = forWriting ? queue->whenWritable(descriptor, once) : queue->whenReadable(descriptor, once);
    }

private:
    std::shared_ptr<DescriptorWatch> watch_;
};

class MachineConnection : public NetworkConnection {
public:
    /// With an error: a connection that fails as soon as it is used.
    MachineConnection(int descriptor, QueueRef queue, int error = 0) : descriptor_(descriptor), queue_(std::move(queue)), error_(error) {}
    ~MachineConnection() override { close(); }

    Result<Data> read(size_t atMost) override {
        if (error_) return systemError(error_);
        std::string bytes(atMost, '\0');
        const ssize_t count = ::recv(descriptor_, bytes.data(), bytes.size(), 0);
        if (count == 0) return NSError(Network::errorDomain, Network::ClosedByOther);
        if (count < 0) return mustWait() ? Result<Data>(Data()) : systemError(errno);
        bytes.resize(size_t(count));
        return Data(std::move(bytes));
    }

    Result<size_t> write(std::string_view bytes) override {
        socklen_t size = sizeof error_;
        if (!error_) ::getsockopt(descriptor_, SOL_SOCKET, SO_ERROR, &error_, &size);
        if (error_) return systemError(error_);
        if (bytes.empty()) return size_t(0);
        const ssize_t count = ::send(descriptor_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count < 0) return mustWait() ? Result<size_t>(size_t(0)) : systemError(errno);
        return size_t(count);
    }

    void whenReadable(Job job) override { call(readable_, false, std::move(job)); }
    void whenWritable(Job job) override { call(writable_, true, std::move(job)); }

    void close() override {
        readable_.stop();
        writable_.stop();
        if (descriptor_ >= 0) ::close(std::exchange(descriptor_, -1));
    }

private:
    static bool mustWait() { return errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR; }
    void call(Readiness& readiness, bool forWriting, Job job) {
        if (error_) return queue_->async(std::move(job));
        readiness.call(queue_, descriptor_, forWriting, std::move(job));
    }

    int descriptor_;
    const QueueRef queue_;
    int error_;
    Readiness readable_, writable_;
};

struct MachineListener : NetworkListener {
    MachineListener(int descriptor, uint16_t port) : NetworkListener(port), descriptor(descriptor) {}
    ~MachineListener() override {
        if (watch) watch->invalidate();
        ::close(descriptor);
    }
    const int descriptor;
    std::shared_ptr<DescriptorWatch> watch;
};

int newSocket() { return ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0); }

struct ProcessNetwork : NSObject {
    Lock lock;
    std::shared_ptr<Network> network;
};

}  // namespace

std::shared_ptr<Network> Network::current() {
    auto& process = shared<ProcessNetwork>();
    std::lock_guard guard(process.lock);
    if (!process.network) process.network = make<MachineNetwork>();
    return process.network;
}

void Network::setCurrent(std::shared_ptr<Network> network) {
    auto& process = shared<ProcessNetwork>();
    std::lock_guard guard(process.lock);
    process.network = std::move(network);
}

Result<std::shared_ptr<NetworkConnection>> MachineNetwork::connect(const std::string& address, uint16_t port, const QueueRef& queue) {
    sockaddr_in to{};
    to.sin_family = AF_INET;
    to.sin_port = htons(port);
    if (inet_pton(AF_INET, address.c_str(), &to.sin_addr) != 1 || port == 0) return systemError(EINVAL);
    const int descriptor = newSocket();
    if (descriptor < 0) return systemError(errno);
    // 0.0.0.0 is nobody. Here it would be this very machine.
    int error = to.sin_addr.s_addr == INADDR_ANY ? EHOSTUNREACH : 0;
    if (!error && ::connect(descriptor, reinterpret_cast<sockaddr*>(&to), sizeof to) && errno != EINPROGRESS) error = errno;
    return std::shared_ptr<NetworkConnection>(make<MachineConnection>(descriptor, queue, error));
}

Result<std::shared_ptr<NetworkListener>> MachineNetwork::listen(uint16_t port, const QueueRef& queue, Accept accept) {
    const int descriptor = newSocket();
    if (descriptor < 0) return systemError(errno);
    sockaddr_in at{};
    at.sin_family = AF_INET;
    at.sin_port = htons(port);
    at.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof at;
    const int yes = 1;
    ::setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    auto* address = reinterpret_cast<sockaddr*>(&at);
    if (::bind(descriptor, address, size) || ::listen(descriptor, SOMAXCONN) || ::getsockname(descriptor, address, &size)) {
        const int code = errno;
        ::close(descriptor);
        return systemError(code);
    }
    const auto listener = make<MachineListener>(descriptor, ntohs(at.sin_port));
    listener->watch = queue->whenReadable(descriptor, [descriptor, queue, accept = std::move(accept)] {
        const int taken = ::accept4(descriptor, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        if (taken >= 0) accept(make<MachineConnection>(taken, queue));
    });
    return std::shared_ptr<NetworkListener>(listener);
}

void MachineNetwork::resolve(const std::string& host, const QueueRef& queue, Resolved resolved) {
    Process::current().global->async([host, queue, resolved = std::move(resolved)]() mutable {
        addrinfo wanted{}, *found = nullptr;
        wanted.ai_socktype = SOCK_STREAM;
        std::vector<std::string> addresses;
        if (::getaddrinfo(host.c_str(), nullptr, &wanted, &found) == 0) {
            for (auto* one = found; one; one = one->ai_next) {
                char text[INET6_ADDRSTRLEN];
                if (!::getnameinfo(one->ai_addr, one->ai_addrlen, text, sizeof text, nullptr, 0, NI_NUMERICHOST)) addresses.push_back(text);
            }
            ::freeaddrinfo(found);
        }
        queue->async([addresses, resolved = std::move(resolved)] { resolved(addresses); });
    });
}

}  // namespace dulm
