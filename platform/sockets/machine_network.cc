/*
 * Carries connections, listeners, datagrams and name look-ups over the system's sockets. No socket
 * blocks: an operation that can't go on says so, and the user asks for a call through
 * `whenReadable` or `whenWritable`, which `Readiness` delivers once on the socket's queue. Errors
 * that the system reports a single time are kept in `error_`, so that later operations still see
 * them. `MachineNetwork` remembers the connections it opens in order to end those whose network is
 * gone, while `OwnNetwork` listens at socket files instead of TCP ports.
 */
#include "platform/sockets/machine_network.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <future>
#include <system_error>
#include <thread>

#include "platform/base/text.h"
#include "platform/system/air.h"
#include "platform/system/network.h"
#include "platform/system/notification_center.h"

namespace dulm {

// The pause before a listener tries again, for example when the process has no descriptors left.
constexpr Duration restAfterFailedAccept = 1s;
constexpr uint16_t firstFreePort = 1024;

// The port is the file's name: port 1024 is `1024.port` in the directory that `airOfThisUser`
// gives.
std::string socketOfOwnPort(uint16_t port) { return airOfThisUser().valueOr("") + "/" + std::to_string(port) + ".port"; }

namespace {

/// An address as the system's calls take and give it.
struct SystemAddress {
    union {
        sockaddr any;
        sockaddr_in v4;
        sockaddr_in6 v6;
        // The largest member is the one initialised, so the whole union starts as zeros and `size`
        // starts as the full room that calls such as `getsockname` may fill.
        sockaddr_un own{};
    };
    socklen_t size = sizeof own;

    static std::optional<SystemAddress> from(const SocketAddress& address) {
        SystemAddress made;
        void* number = &made.v6.sin6_addr;
        if (address.address == ownAddress) {
            made.own.sun_family = AF_UNIX;
            // `copy` writes no terminating zero. The zeroed union provides it, as the last byte is
            // left alone.
            socketOfOwnPort(address.port).copy(made.own.sun_path, sizeof made.own.sun_path - 1);
            return made;
        }
        if (address.isIPv6()) {
            made.v6 = {.sin6_family = AF_INET6, .sin6_port = htons(address.port)};
            made.size = sizeof made.v6;
        } else {
            made.v4 = {.sin_family = AF_INET, .sin_port = htons(address.port)};
            made.size = sizeof made.v4;
            number = &made.v4.sin_addr;
        }
        // Takes numeric addresses only; a host name gives nothing, and must go through `lookUp`
        // first. The family lies at the same place in each variant, so it can be read through
        // `any`.
        if (::inet_pton(made.any.sa_family, address.address.c_str(), number) != 1) return std::nullopt;
        return made;
    }

    SocketAddress plain() const {
        // Such an address is a file or has no name at all, so no port is read from it.
        if (any.sa_family == AF_UNIX) return {ownAddress};
        return {numberOf(any), ntohs(any.sa_family == AF_INET6 ? v6.sin6_port : v4.sin_port)};
    }
    bool isNobody() const {
        return any.sa_family == AF_INET6 ? IN6_IS_ADDR_UNSPECIFIED(&v6.sin6_addr)
                                         : any.sa_family == AF_INET && v4.sin_addr.s_addr == INADDR_ANY;
    }

    // Takes a plain `sockaddr`, so that it also serves the results of `getaddrinfo`. A family that
    // is neither IPv4 nor IPv6 gives an empty text.
    static std::string numberOf(const sockaddr& address) {
        const void* number = &reinterpret_cast<const sockaddr_in&>(address).sin_addr;
        if (address.sa_family == AF_INET6) number = &reinterpret_cast<const sockaddr_in6&>(address).sin6_addr;
        char text[INET6_ADDRSTRLEN] = "";
        ::inet_ntop(address.sa_family, number, text, sizeof text);
        return text;
    }
};

/// On the stack: memory that is asked for, cleared and given back at each read costs more than the read.
constexpr size_t mostReadAtOnce = 64 << 10;

// Both flags are set as the socket is made. Set afterwards, a program started by another thread in
// between could inherit the descriptor.
int newSocket(int family, int type) { return ::socket(family, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0); }
// Must be asked right after the call that failed, before anything else changes `errno`. An
// interrupted call counts as one to repeat later.
bool mustWait() { return errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR; }
Result<> outcomeOfCall(int returned) { return returned == 0 ? Result<>() : socketError(errno); }

/// Calls once, then watches no more.
class Readiness {
public:
    ~Readiness() { stop(); }
    void stop() {
        if (watch_) watch_->invalidate();
        if (atOnce_) atOnce_->invalidate();
        watch_ = nullptr;
        atOnce_ = nullptr;
    }
    /// Gives the error number when the descriptor can't be watched.
    int call(const QueueRef& queue, int descriptor, bool forWriting, const Job& job) {
        stop();
        // Stops before it calls, so that the job can ask for the next call from within: the other
        // way round, `stop` would remove the watch that the job has just set.
        auto once = [this, job] {
            const Job called = job;  // outlives the watch that holds it
            stop();
            called();
        };
        watch_ = forWriting ? queue->whenWritable(descriptor, once) : queue->whenReadable(descriptor, once);
        return watch_->error();
    }
    void callAtOnce(const QueueRef& queue, Job job) {
        // The timer replaces a watch that is still pending, so one request doesn't lead to two
        // calls.
        stop();
        atOnce_ = queue->after({}, std::move(job));
    }

private:
    std::shared_ptr<DescriptorWatch> watch_;
    std::shared_ptr<Timer> atOnce_;
};

// What streams and datagrams share: the descriptor, the error that sticks, and one pending call
// for each direction. A second request for the same direction replaces the first.
template <class Interface>
class MachineSocket : public Interface {
public:
    /// With an error: a socket that fails as soon as it is used.
    MachineSocket(int descriptor, QueueRef queue, int error = 0) : descriptor_(descriptor), error_(error), queue_(std::move(queue)) {}
    ~MachineSocket() override { MachineSocket::close(); }

    void whenReadable(Job job) override { call(readable_, false, std::move(job)); }
    void whenWritable(Job job) override { call(writable_, true, std::move(job)); }

    Result<SocketAddress> localAddress() override {
        SystemAddress local;
        if (::getsockname(descriptor_, &local.any, &local.size) != 0) return socketError(errno);
        return local.plain();
    }

    Result<> setOption(NetworkSocket::Option option, int value) override {
        constexpr std::pair<int, int> levelsAndNames[] = {// in the order of the options
                                                          {IPPROTO_TCP, TCP_NODELAY},
                                                          {SOL_SOCKET, SO_KEEPALIVE},
                                                          {IPPROTO_TCP, TCP_KEEPIDLE},
                                                          {SOL_SOCKET, SO_RCVBUF},
                                                          {SOL_SOCKET, SO_SNDBUF}};
        // The option's value is the index, so a new option needs its pair at the same position in
        // the table.
        const auto [level, name] = levelsAndNames[size_t(option)];
        return outcomeOfCall(::setsockopt(descriptor_, level, name, &value, sizeof value));
    }

    void close() override {
        // The watches go first: once closed, the descriptor's number can be given to another
        // socket at any moment, and a watch left behind would then report on that one. The -1
        // makes a second `close` do nothing.
        readable_.stop();
        writable_.stop();
        if (descriptor_ < 0) return;
        // One that was interrupted has closed it all the same.
        if (::close(std::exchange(descriptor_, -1)) != 0 && errno != EINTR)
            complain("close() returned an error, errno=" + std::to_string(errno));
    }

protected:
    int descriptor_;
    int error_;

private:
    void call(Readiness& readiness, bool forWriting, Job job) {
        if (descriptor_ < 0) return;
        // A socket with an error isn't watched. Its job is called anyway, so that the user's next
        // read or write reports the error; otherwise they would wait for good. The job is copied
        // here because the line below may still need it.
        if (!error_) error_ = readiness.call(queue_, descriptor_, forWriting, job);
        if (error_) readiness.callAtOnce(queue_, std::move(job));
    }

    const QueueRef queue_;
    Readiness readable_, writable_;
};

class MachineConnection : public MachineSocket<NetworkConnection> {
public:
    using MachineSocket::MachineSocket;

    Result<Data> read(size_t atMost) override { return receive(atMost, 0); }

    Result<bool> peek() override {
        // The byte stays in the system's buffer for the next `read`. True means that something has
        // arrived, false that nothing has yet; an end or a failure comes as an error.
        const auto first = receive(1, MSG_PEEK);
        if (!first) return first.error();
        return !first->empty();
    }

    Result<size_t> write(std::string_view bytes) override {
        socklen_t size = sizeof error_;
        // An empty write asks how the connecting went. `SO_ERROR` hands the error over and clears
        // it in the system, hence it goes straight into `error_`.
        if (!error_ && bytes.empty()) ::getsockopt(descriptor_, SOL_SOCKET, SO_ERROR, &error_, &size);
        if (error_) return socketError(error_);
        if (bytes.empty()) return size_t(0);
        // Without the flag, writing to a connection that the other side has closed would raise
        // SIGPIPE, which ends the process by default.
        const ssize_t count = ::send(descriptor_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count >= 0) return size_t(count);
        // Zero means that nothing was taken: wait until the socket is writable and offer the same
        // bytes again. A count below the size likewise leaves the rest to the caller.
        if (mustWait()) return size_t(0);
        const int error = errno;
        // EPIPE isn't kept, since later writes get it again, and a kept error would make `receive`
        // report it in place of the other side's end.
        if (error != EPIPE) error_ = error;  // the system tells it only once
        return socketError(error);
    }

    void endWriting() override { ::shutdown(descriptor_, SHUT_WR); }

    /// With an error, after what has arrived: a mere end would pass for the other side's.
    void endIfNetworkIsLeft() {
        if (descriptor_ < 0 || !PhoneNetwork::hasLeftNetworkOf(descriptor_)) return;
        // Set before the shutdown, which wakes a waiting reader: `receive` then finds no more
        // bytes and gives this error instead of `ClosedByOther`.
        error_ = ENETRESET;
        ::shutdown(descriptor_, SHUT_RDWR);
    }

private:
    Result<Data> receive(size_t atMost, int flags) {
        if (atMost == 0) return Data();  // the system's answer would look like the end
        char bytes[mostReadAtOnce];
        // One call gives at most 65,536 bytes even if more is wanted, so a caller who needs more
        // reads again.
        const ssize_t count = ::recv(descriptor_, bytes, std::min(atMost, sizeof bytes), flags);
        if (count <= 0 && error_) return socketError(error_);  // what came before a write failed is still read
        if (count == 0) return NSError(Network::errorDomain, Network::ClosedByOther);
        if (count < 0 && mustWait()) return Data();
        if (count < 0) return socketError(error_ = errno);  // the system tells it only once
        return Data(bytes, size_t(count));
    }
};

class MachineDatagramSocket : public MachineSocket<DatagramSocket> {
public:
    using MachineSocket::MachineSocket;

    Result<> bind(const SocketAddress& local) override {
        const auto at = SystemAddress::from(local);
        return at ? outcomeOfCall(::bind(descriptor_, &at->any, at->size)) : socketError(EINVAL);
    }

    Result<> connect(const SocketAddress& peer) override {
        const auto to = SystemAddress::from(peer);
        return to ? outcomeOfCall(::connect(descriptor_, &to->any, to->size)) : socketError(EINVAL);
    }

    Result<bool> send(std::string_view bytes, const std::optional<SocketAddress>& peer) override {
        if (error_) return socketError(error_);
        // Without a peer the address is null and the datagram goes to the one set by `connect`. A
        // peer that is no numeric address is an error, and mustn't fall back to that.
        const auto to = peer ? SystemAddress::from(*peer) : std::nullopt;
        if (peer && !to) return socketError(EINVAL);
        if (::sendto(descriptor_, bytes.data(), bytes.size(), MSG_NOSIGNAL, to ? &to->any : nullptr, to ? to->size : 0) >= 0) return true;
        // False means that the system has no room now and the same datagram can be sent later; it
        // is never sent in part.
        return mustWait() ? Result<bool>(false) : socketError(errno);
    }

    Result<std::optional<Datagram>> receive(size_t atMost) override {
        if (error_) return socketError(error_);
        char bytes[mostReadAtOnce];  // no datagram is larger
        SystemAddress from;
        // A count of 0 is an empty datagram here, not an end as with a stream, and is passed on.
        // Errors aren't kept either, so the socket can go on after one.
        const ssize_t count = ::recvfrom(descriptor_, bytes, std::min(atMost, sizeof bytes), 0, &from.any, &from.size);
        if (count < 0 && mustWait()) return std::optional<Datagram>();
        if (count < 0) return socketError(errno);
        return std::optional(Datagram{from.plain(), Data(bytes, size_t(count))});
    }
};

/// Gives a descriptor, or the error's number below zero.
int listenAtOwnPort(uint16_t port) {
    const int descriptor = newSocket(AF_UNIX, SOCK_STREAM);
    if (descriptor < 0) return -errno;
    const SystemAddress at = *SystemAddress::from({ownAddress, port});
    // Connecting tells whether a listener is behind the file: if it succeeds, the port is taken. A
    // file alone proves nothing, as it outlives its program, and `bind` would fail on it.
    int error = ::connect(descriptor, &at.any, at.size) == 0 ? EADDRINUSE : 0;
    if (!error) ::unlink(at.own.sun_path);  // left by a program that was killed
    // Until it listens, nobody gets in by the rights that it is born with.
    if (!error && (::bind(descriptor, &at.any, at.size) || ::chmod(at.own.sun_path, S_IRUSR | S_IWUSR) || ::listen(descriptor, SOMAXCONN)))
        error = errno;
    if (!error) return descriptor;
    ::close(descriptor);
    // Below zero, so that it can't be mistaken for a descriptor; `OwnNetwork::listen` turns the
    // sign back.
    return -error;
}

class MachineListener : public NetworkListener {
public:
    MachineListener(int descriptor, uint16_t port, QueueRef queue, Network::Accept accept, std::string file = {})
        : NetworkListener(port), descriptor_(descriptor), file_(std::move(file)), queue_(std::move(queue)), accept_(std::move(accept)) {}
    ~MachineListener() override {
        // Unwatched before it is closed, for the same reason as in `MachineSocket::close`.
        watch_->invalidate();
        ::close(descriptor_);
        if (!file_.empty()) ::unlink(file_.c_str());
    }

protected:
    void didMake() override {
        // Runs once the object is made. A listener without a file, at a TCP port, has nothing that
        // could vanish and so observes nothing.
        awaitConnections();
        if (!file_.empty())
            NSNotificationCenter::defaultCenter().addObserver(this, somethingLeftTheAir, nullptr, [this](auto&) { listenAnew(); });
    }

private:
    void listenAnew() {
        // A file that is still there needs no new socket. The -1 stands for that and for a failure
        // alike, and in both cases the old descriptor stays in use.
        const int descriptor = ::access(file_.c_str(), F_OK) == 0 ? -1 : listenAtOwnPort(port);
        if (descriptor < 0) return;
        std::lock_guard guard(lock_);
        watch_->invalidate();
        ::close(std::exchange(descriptor_, descriptor));
        // Takes the lock that is already held, so this relies on `Lock` letting its holder in
        // again. Watch and descriptor thus change in one step, and `takeConnection` never sees one
        // without the other.
        awaitConnections();
    }
    void awaitConnections() {
        std::lock_guard guard(lock_);
        watch_ = queue_->whenReadable(descriptor_, weakly(this, [this] { takeConnection(); }));
    }
    void takeConnection() {
        std::unique_lock guard(lock_);
        const int taken = ::accept4(descriptor_, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        // ECONNABORTED is a caller who gave up before being accepted. That one is gone from the
        // queue, so no rest is needed.
        if (taken < 0 && !mustWait() && errno != ECONNABORTED) {
            watch_->invalidate();  // the caller still waits, and would wake us again at once
            queue_->after(restAfterFailedAccept, weakly(this, [this] { awaitConnections(); }));
        }
        // Released before the user's code runs, which may take long or come back to this listener.
        guard.unlock();
        if (taken >= 0) accept_(make<MachineConnection>(taken, queue_));
    }

    int descriptor_;
    const std::string file_;  // of one at `ownAddress`
    const QueueRef queue_;
    const Network::Accept accept_;
    Lock lock_;  // the first watch is set from any queue, and the descriptor changed on the main one
    std::shared_ptr<DescriptorWatch> watch_;
};

}  // namespace

// When one of the calls fails, for instance because there is no other side, the address stays
// zeroed and comes out as an empty text with port 0.
std::pair<SocketAddress, SocketAddress> endsOf(int socket) {
    SystemAddress own, other;
    ::getsockname(socket, &own.any, &own.size);
    ::getpeername(socket, &other.any, &other.size);
    return {own.plain(), other.plain()};
}

void MachineNetwork::didMake() {
    // Look-ups that are waiting in `askSystem` see this flag at their next turn and give up.
    Process::current().whenEnding(weakly(this, [this] { isEnding_ = true; }));
    PhoneNetwork::current().whenNetworkChanges(strong(this), weakly(this, [this] { endLostConnections(); }));
}

/// Else whoever reads from them waits in vain, and mostly for a minute.
void MachineNetwork::endLostConnections() {
    // Raising the number makes each look-up that is waiting ask again. While `flags` gives 0 it
    // isn't raised, and they go on waiting for their first answer.
    if (PhoneNetwork::current().flags("") != 0u) ++networks_;
    std::lock_guard guard(lock_);
    for (const Made& one : made_)
        one.queue->async([connection = one.connection] {
            // Runs on the connection's own queue, because its descriptor and error have no lock.
            // The list holds weak references, so one that is gone by now is skipped. The cast
            // holds because `connect` puts nothing but a `MachineConnection` in the list.
            if (const auto alive = connection.lock()) static_cast<MachineConnection&>(*alive).endIfNetworkIsLeft();
        });
}

// Returns while the connecting still goes on; its outcome shows once the socket is writable,
// through an empty `write`. An unusable address, port 0 or a lack of descriptors fails here, but a
// host that can't be reached gives a connection that fails on use.
Result<std::shared_ptr<NetworkConnection>> MachineNetwork::connect(const std::string& address, uint16_t port, const QueueRef& queue) {
    const auto to = SystemAddress::from({address, port});
    if (!to || port == 0) return socketError(EINVAL);
    const int descriptor = newSocket(to->any.sa_family, SOCK_STREAM);
    if (descriptor < 0) return socketError(errno);
    int error = to->isNobody() ? EHOSTUNREACH : 0;  // here it would be this very machine
    // EINPROGRESS is the normal answer of a socket that doesn't block. ENOENT comes from an own
    // port without a file: nobody listens there, which a TCP port would report as refused.
    if (!error && ::connect(descriptor, &to->any, to->size) && errno != EINPROGRESS) error = errno == ENOENT ? ECONNREFUSED : errno;
    const std::shared_ptr<NetworkConnection> made = make<MachineConnection>(descriptor, queue, error);
    std::lock_guard guard(lock_);
    // Otherwise the list would grow with each connection ever made.
    std::erase_if(made_, [](const Made& one) { return one.connection.expired(); });
    made_.push_back({made, queue});
    return made;
}

Result<std::shared_ptr<NetworkListener>> MachineNetwork::listen(uint16_t port, const QueueRef& queue, Accept accept) {
    const int descriptor = newSocket(AF_INET, SOCK_STREAM);
    if (descriptor < 0) return socketError(errno);
    // Bound to the loopback address, so that other machines can't connect.
    SystemAddress at = *SystemAddress::from({"127.0.0.1", port});
    const int yes = 1;
    ::setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    // Port 0 lets the system choose one. `getsockname` then overwrites `at` with the real address,
    // from which the listener takes its port.
    if (::bind(descriptor, &at.any, at.size) || ::listen(descriptor, SOMAXCONN) || ::getsockname(descriptor, &at.any, &at.size)) {
        // Saved first, since `close` may change `errno`.
        const int code = errno;
        ::close(descriptor);
        return socketError(code);
    }
    return std::shared_ptr<NetworkListener>(make<MachineListener>(descriptor, at.plain().port, queue, std::move(accept)));
}

Result<std::shared_ptr<NetworkListener>> OwnNetwork::listen(uint16_t port, const QueueRef& queue, Accept accept) {
    // A file needs a definite number, so there is no system to choose one. The sum starts at 1024,
    // and as 65535 - 1024 is 64511, a random number below that ends it at 65534.
    if (port == 0) port = uint16_t(firstFreePort + randomBelow(UINT16_MAX - firstFreePort));
    const int descriptor = listenAtOwnPort(port);
    if (descriptor < 0) return socketError(-descriptor);
    return std::shared_ptr<NetworkListener>(make<MachineListener>(descriptor, port, queue, std::move(accept), socketOfOwnPort(port)));
}

Result<std::shared_ptr<DatagramSocket>> MachineNetwork::openDatagramSocket(IPVersion version, const QueueRef& queue) {
    const int descriptor = newSocket(version == IPVersion::V6 ? AF_INET6 : AF_INET, SOCK_DGRAM);
    if (descriptor < 0) return socketError(errno);
    return std::shared_ptr<DatagramSocket>(make<MachineDatagramSocket>(descriptor, queue));
}

/// Always this machine, also where the resolver has no such name or says something else.
static std::optional<HostAnswer> answerForLocalhost(const HostQuestion& question) {
    // `LOCALHOST.` becomes `localhost`, and `a.localhost` counts too. The dot in the ending keeps
    // out `mylocalhost`.
    std::string name = lowercaseAscii(question.host);
    if (name.ends_with('.')) name.pop_back();
    if (name != "localhost" && !name.ends_with(".localhost")) return std::nullopt;
    HostAnswer answer{.canonicalName = question.wantsCanonicalName ? name : ""};
    if (question.version != IPVersion::V6) answer.addresses.emplace_back("127.0.0.1");
    if (question.version != IPVersion::V4) answer.addresses.emplace_back("::1");
    return answer;
}

using SystemAnswer = std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)>;

/// Nobody can wake whoever waits for a silent name server. So that is a bare thread, which the end of the program leaves behind, and so
/// does another network, where the question is asked anew.
static Result<SystemAnswer> askSystem(const std::string& host, const addrinfo& wanted, const std::atomic<bool>& isEnding,
                                      const std::atomic<int>& networks) {
    // Noted before the question is asked, so that a change at any time during the wait is noticed.
    const int network = networks;
    // The thread may outlive this call, so it gets copies of the host and the wishes, not
    // references.
    std::packaged_task<std::pair<int, addrinfo*>()> ask([host, wanted] {
        addrinfo* found = nullptr;
        const int code = ::getaddrinfo(host.c_str(), nullptr, &wanted, &found);
        return std::pair(code, found);
    });
    // Taken before the task moves into the thread, after which `ask` is empty.
    auto answer = ask.get_future();
    try {
        std::thread(std::move(ask)).detach();
    } catch (const std::system_error&) {
        return lookUpError(EAI_MEMORY);  // the system refuses it
    }
    // Waits in turns of 50 ms, so an ending or another network is noticed about that soon even
    // when no answer comes.
    while (answer.wait_for(50ms) != std::future_status::ready) {
        if (isEnding || Process::current().isEnding()) return lookUpError(EAI_AGAIN);
        if (networks != network) return askSystem(host, wanted, isEnding, networks);
    }
    const auto [code, found] = answer.get();
    if (code) return lookUpError(code);
    return SystemAnswer(found, ::freeaddrinfo);
}

Result<HostAnswer> MachineNetwork::lookUp(const HostQuestion& question) {
    if (const auto here = answerForLocalhost(question)) return *here;
    if (question.host.find('\0') != std::string::npos) return lookUpError(EAI_NONAME);  // the system would look up another name
    constexpr int families[] = {AF_UNSPEC, AF_INET, AF_INET6};                          // in the order of the versions
    // One socket type is named because otherwise the system may list the same address once for
    // each type.
    const addrinfo wanted{
        .ai_flags = (question.wantsCanonicalName ? AI_CANONNAME : 0) | (question.onlyConfiguredVersions ? AI_ADDRCONFIG : 0),
        .ai_family = families[size_t(question.version)],
        .ai_socktype = SOCK_STREAM};
    const auto found = askSystem(question.host, wanted, isEnding_, networks_);
    if (!found) return found.error();
    HostAnswer answer;
    // The system puts the canonical name in the first entry only, and leaves it null when it
    // wasn't wanted.
    if ((*found)->ai_canonname) answer.canonicalName = (*found)->ai_canonname;
    for (auto* one = found->get(); one; one = one->ai_next) {
        const std::string address = SystemAddress::numberOf(*one->ai_addr);
        // Leaves out repeated addresses and keeps the system's order, which puts the preferred
        // ones first.
        if (std::count(answer.addresses.begin(), answer.addresses.end(), address) == 0) answer.addresses.push_back(address);
    }
    return answer;
}

}  // namespace dulm
