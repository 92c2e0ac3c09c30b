#pragma once
#include "platform/sockets/network.h"

namespace dulm {

/// An address of this machine whose ports only programs of this user can reach: each is a socket in the folder where they meet.
inline constexpr const char* ownAddress = "127.117.115.114";
std::string socketOfOwnPort(uint16_t port);  // its path, for a library that connects by itself

/// Where a socket begins and where it leads, for whoever has it from a library.
std::pair<SocketAddress, SocketAddress> endsOf(int socket);

/// The network of the machine that we run on.
class MachineNetwork : public Network {
public:
    Result<std::shared_ptr<NetworkConnection>> connect(const std::string& address, uint16_t port, const QueueRef& queue) override;
    Result<std::shared_ptr<NetworkListener>> listen(uint16_t port, const QueueRef& queue, Accept accept) override;
    Result<std::shared_ptr<DatagramSocket>> openDatagramSocket(IPVersion version, const QueueRef& queue) override;
    Result<HostAnswer> lookUp(const HostQuestion& question) override;

protected:
    void didMake() override;

private:
    struct Made {
        std::weak_ptr<NetworkConnection> connection;
        QueueRef queue;
    };
    void endLostConnections();

    std::atomic<bool> isEnding_ = false;  // the process, which still lets its jobs finish
    std::atomic<int> networks_ = 0;       // into which the phone has come so far
    Lock lock_;
    std::vector<Made> made_;  // to others, and not all gone yet
};

/// The same, for a program that listens at `ownAddress`, where nobody else's programs can come.
class OwnNetwork : public MachineNetwork {
public:
    Result<std::shared_ptr<NetworkListener>> listen(uint16_t port, const QueueRef& queue, Accept accept) override;
};

}  // namespace dulm
