#pragma once
#include <set>

#include "platform/sockets/network.h"

namespace dulm {

/// A network for simulated worlds; each process that is on it calls `Network::setCurrent` with it. Whoever listens on a
/// port, or has bound it, is the server at every address; a connection's `localAddress` tells him which was asked for. The
/// world's seed decides what is late or lost. The settings may change whenever the world stands still.
class MemoryNetwork : public Network {
public:
    Duration latency = 20ms;        // one way
    Duration jitter{};              // up to so much more: datagrams overtake each other, a connection's bytes never do
    double loss = 0;                // the share of datagrams that vanish, and of a connection's segments that are sent again
    double duplication = 0;         // the share of datagrams that come twice
    size_t window = 65536;          // what each direction of a connection holds before the sender has to wait
    size_t segmentSize = 65536;     // a connection's bytes travel in such pieces
    size_t largestDatagram = 1472;  // a larger one is refused with EMSGSIZE
    std::function<bool(const Datagram&, const SocketAddress& to)> drops;  // sees every datagram

    std::set<std::string> unreachable;    // addresses that never answer
    std::map<std::string, int> refusing;  // addresses to which connecting fails, with that error number
    std::map<std::string, std::vector<std::string>> hosts;
    std::map<std::string, std::string> aliases;  // to names among `hosts`
    std::set<std::string> slowHosts;             // looked up in five seconds
    std::set<std::string> failingHosts;          // their name server is out of order: EAI_AGAIN

    std::vector<std::string> connected, resolved;  // what was asked for, in order: "10.0.0.1:80", "example.org"

    void resetConnections();  // both ends of each get ECONNRESET
    size_t openSockets();     // ends of connections, and datagram sockets

    Result<std::shared_ptr<NetworkConnection>> connect(const std::string& address, uint16_t port, const QueueRef& queue) override;
    Result<std::shared_ptr<NetworkListener>> listen(uint16_t port, const QueueRef& queue, Accept accept) override;
    Result<std::shared_ptr<DatagramSocket>> openDatagramSocket(IPVersion version, const QueueRef& queue) override;
    Result<HostAnswer> lookUp(const HostQuestion& question) override;

private:
    template <class Interface>
    class Socket;
    class Connection;
    class Datagrams;
    class Listener;
    Duration arrival();         // of what is sent now
    Duration segmentArrival();  // the same, after as many tries as it takes
    uint16_t freePort();

    Lock lock_;  // guards what follows, and all sockets; each takes itself off these lists when it closes
    std::map<uint16_t, Listener*> listeners_;
    std::map<uint16_t, Datagrams*> bound_;
    std::list<Connection*> connections_;
    size_t openSockets_ = 0;
    uint16_t portsGiven_ = 0;
};

}  // namespace dulm
