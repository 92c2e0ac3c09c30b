#pragma once
#include "platform/sockets/network.h"

namespace dulm {

/// The network of the machine that we run on.
class MachineNetwork : public Network {
public:
    Result<std::shared_ptr<NetworkConnection>> connect(const std::string& address, uint16_t port, const QueueRef& queue) override;
    Result<std::shared_ptr<NetworkListener>> listen(uint16_t port, const QueueRef& queue, Accept accept) override;
    void resolve(const std::string& host, const QueueRef& queue, Resolved resolved) override;
};

}  // namespace dulm
