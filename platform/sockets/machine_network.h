#pragma once
#include "platform/sockets/network.h"

namespace dulm {

/// The network of the machine that we run on.
class MachineNetwork : public Network {
public:
    Result<std::shared_ptr<NetworkConnection>> connect(const std::string& address, uint16_t port, const QueueRef& queue) override;
    Result<std::shared_ptr<NetworkListener>> listen(uint16_t port, const QueueRef& queue, Accept accept) override;
    Result<std::shared_ptr<DatagramSocket>> openDatagramSocket(IPVersion version, const QueueRef& queue) override;
    Result<HostAnswer> lookUp(const HostQuestion& question) override;
};

}  // namespace dulm
