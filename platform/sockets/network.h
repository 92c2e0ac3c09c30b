#pragma once
#include "platform/base/data.h"
#include "platform/base/result.h"
#include "platform/dispatch/process.h"

// The one seam under all sockets: whoever speaks TCP or UDP, or looks up a name, does it through `Network::current()`, and
// so runs in a simulated world too (testing/memory_network.h). Errors are the system's numbers in `Network::systemErrorDomain`.

namespace dulm {

struct SocketAddress {
    std::string address;  // "192.168.0.1" or "::1"
    uint16_t port = 0;
    bool isIPv6() const { return address.find(':') != std::string::npos; }
    friend auto operator<=>(const SocketAddress&, const SocketAddress&) = default;
};

/// No operation of a socket waits: who gets nothing asks to be called. It lives on the queue that it was made with; a
/// thread of its own gives `RunLoop::queue()`.
class NetworkSocket : public NSObject {
public:
    enum class Option { NoDelay, KeepAlive, KeepAliveSeconds, ReceiveBufferSize, SendBufferSize };

    /// Calls back once, later, when the operation gets on or fails. A newer request takes the place of the older.
    virtual void whenReadable(Job job) = 0;
    virtual void whenWritable(Job job) = 0;
    virtual Result<SocketAddress> localAddress() = 0;
    virtual Result<> setOption(Option option, int value) = 0;
    virtual void close() = 0;  // nothing is called afterwards; releasing it closes it too
};

/// A TCP connection as the network carries it, perhaps still on its way. Most callers want a `TcpSocket` over it.
class NetworkConnection : public NetworkSocket {
public:
    /// At most so many bytes; none when nothing has arrived. The error that the other side has ended it comes after its last
    /// byte.
    virtual Result<Data> read(size_t atMost) = 0;
    /// Whether `read` would give bytes, or its error; takes nothing away.
    virtual Result<bool> peek() = 0;
    /// How many bytes it took. Also answers whether the connection stands, once writing has become possible.
    virtual Result<size_t> write(std::string_view bytes) = 0;
    /// The other side reads the end after the last byte, and may go on talking. TLS knows no such half; there it does nothing.
    virtual void endWriting() {}
};

struct Datagram {
    SocketAddress from;
    Data bytes;
};

/// A UDP socket. Datagrams may be lost, come twice or overtake each other.
class DatagramSocket : public NetworkSocket {
public:
    /// Port 0: any that is free, as for a socket that sends without having been bound.
    virtual Result<> bind(const SocketAddress& local) = 0;
    /// From now on it hears only that peer, and learns by ECONNREFUSED when nobody is there. Nothing is sent.
    virtual Result<> connect(const SocketAddress& peer) = 0;
    /// Without an address to the connected peer. False when it has to wait.
    virtual Result<bool> send(std::string_view bytes, const std::optional<SocketAddress>& to = std::nullopt) = 0;
    /// The next datagram, cut to so many bytes; none when none has arrived.
    virtual Result<std::optional<Datagram>> receive(size_t atMost) = 0;
};

/// Takes connections until it is released.
struct NetworkListener : NSObject {
    explicit NetworkListener(uint16_t port) : port(port) {}
    const uint16_t port;
};

enum class IPVersion { Any, V4, V6 };

struct HostQuestion {
    std::string host;
    IPVersion version = IPVersion::Any;
    bool wantsCanonicalName = false;
    bool onlyConfiguredVersions = false;  // no address of a version in which this machine has none itself
};

struct HostAnswer {
    std::vector<std::string> addresses;  // at least one, and each once
    std::string canonicalName;
};

/// The phone's way to other machines, as far as programs use it without a protocol on top. May be used on any thread.
class Network : public NSObject {
public:
    enum Error { ClosedByOther = 7 };
    static constexpr const char* errorDomain = "NetworkErrorDomain";
    static constexpr const char* systemErrorDomain = "NSPOSIXErrorDomain";
    static constexpr const char* lookUpErrorDomain = "NetworkLookUpErrorDomain";  // with the codes of <netdb.h>, such as EAI_NONAME

    /// The network of the running process: the machine's own, unless somebody has set another.
    static std::shared_ptr<Network> current();
    static void setCurrent(std::shared_ptr<Network> network);

    /// The address is a number, not a name. What goes wrong after the start, the connection tells.
    virtual Result<std::shared_ptr<NetworkConnection>> connect(const std::string& address, uint16_t port, const QueueRef& queue) = 0;

    /// Only for programs on this machine. Port 0: any that is free.
    using Accept = std::function<void(std::shared_ptr<NetworkConnection>)>;
    virtual Result<std::shared_ptr<NetworkListener>> listen(uint16_t port, const QueueRef& queue, Accept accept) = 0;

    virtual Result<std::shared_ptr<DatagramSocket>> openDatagramSocket(IPVersion version, const QueueRef& queue) = 0;

    /// Waits for the answer: for worker threads.
    virtual Result<HostAnswer> lookUp(const HostQuestion& question) = 0;
    /// Answers later, with the addresses of that host; none when there is no such host.
    using Resolved = std::function<void(const std::vector<std::string>& addresses)>;
    void resolve(const std::string& host, const QueueRef& queue, Resolved resolved);
};

// For the two networks.
NSError socketError(int errorNumber);
NSError lookUpError(int code);
bool isNumericAddress(const std::string& address);

}  // namespace dulm
