#pragma once
#include "platform/base/data.h"
#include "platform/base/result.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// A TCP connection as the network carries it, perhaps still on its way. No operation waits: who gets nothing asks to be
/// called. Lives on one queue; most callers want a `TcpSocket` over it.
class NetworkConnection : public NSObject {
public:
    /// At most so many bytes; none when nothing has arrived. The error that the other side has ended it comes after its last
    /// byte.
    virtual Result<Data> read(size_t atMost) = 0;
    /// How many bytes it took. Also answers whether the connection stands, once writing has become possible.
    virtual Result<size_t> write(std::string_view bytes) = 0;
    /// Calls back once, later, when the operation gets on or fails. A newer request takes the place of the older.
    virtual void whenReadable(Job job) = 0;
    virtual void whenWritable(Job job) = 0;
    virtual void close() = 0;  // nothing is called afterwards
};

/// Takes connections until it is released.
struct NetworkListener : NSObject {
    explicit NetworkListener(uint16_t port) : port(port) {}
    const uint16_t port;
};

/// The phone's way to other machines, as far as programs use it without a protocol on top.
class Network : public NSObject {
public:
    enum Error { ClosedByOther = 7 };
    static constexpr const char* errorDomain = "NetworkErrorDomain";

    /// The network of the running process: the machine's own, unless somebody has set another.
    static std::shared_ptr<Network> current();
    static void setCurrent(std::shared_ptr<Network> network);

    /// The address is of the form "192.168.0.1". What goes wrong after the start, the connection tells.
    virtual Result<std::shared_ptr<NetworkConnection>> connect(const std::string& address, uint16_t port, const QueueRef& queue) = 0;

    /// Only for programs on this machine. Port 0: any that is free.
    using Accept = std::function<void(std::shared_ptr<NetworkConnection>)>;
    virtual Result<std::shared_ptr<NetworkListener>> listen(uint16_t port, const QueueRef& queue, Accept accept) = 0;

    /// Answers later, with the addresses of that host as text; none when there is no such host.
    using Resolved = std::function<void(const std::vector<std::string>& addresses)>;
    virtual void resolve(const std::string& host, const QueueRef& queue, Resolved resolved) = 0;
};

}  // namespace dulm
