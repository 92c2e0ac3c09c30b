#pragma once
#include <set>

#include "platform/sockets/network.h"

namespace dulm {

/// A network for simulated worlds, within one process: whose listeners are the servers, whatever address is asked for. Bytes
/// need `latency`, and each direction holds so many before the sender has to wait.
class MemoryNetwork : public Network {
public:
    Duration latency = 20ms;
    size_t window = 65536;
    std::set<std::string> unreachable;  // addresses that never answer
    std::map<std::string, std::vector<std::string>> hosts;
    std::set<std::string> slowHosts;  // looked up in five seconds

    std::vector<std::string> connected, resolved;  // what was asked for, in order: "10.0.0.1:80", "example.org"

    Result<std::shared_ptr<NetworkConnection>> connect(const std::string& address, uint16_t port, const QueueRef& queue) override;
    Result<std::shared_ptr<NetworkListener>> listen(uint16_t port, const QueueRef& queue, Accept accept) override;
    void resolve(const std::string& host, const QueueRef& queue, Resolved resolved) override;

private:
    struct Listener;
    std::map<uint16_t, std::weak_ptr<Listener>> listeners_;
};

}  // namespace dulm
