/*
 * Keeps the current network of the process behind a lock, makes a MachineNetwork when none has
 * been set, and gives callers and networks their common helpers: a look-up that answers on a
 * queue, errors made from the system's numbers, and a test for numeric addresses.
 */
#include "platform/sockets/network.h"

#include <arpa/inet.h>
#include <netdb.h>

#include <system_error>

#include "platform/dispatch/with_answer.h"
#include "platform/sockets/machine_network.h"

namespace dulm {

namespace {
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

void Network::resolve(const std::string& host, const QueueRef& queue, Resolved resolved) {
    // A failed look-up becomes an empty list here, so its error does not reach the caller.
    const auto take = [resolved = std::move(resolved)](const Result<HostAnswer>& answer) { resolved(answer.valueOr({}).addresses); };
    // The job holds the network itself, since `setCurrent` may replace it before `lookUp` has
    // answered.
    Process::current().global->async(withAnswer([self = strong(this), host] { return self->lookUp({host}); }, take, queue));
}

NSError socketError(int errorNumber) {
    return NSError(Network::systemErrorDomain, errorNumber,
                   {{NSError::localizedDescriptionKey, std::generic_category().message(errorNumber)}});
}

NSError lookUpError(int code) {
    return NSError(Network::lookUpErrorDomain, code, {{NSError::localizedDescriptionKey, ::gai_strerror(code)}});
}

bool isNumericAddress(const std::string& address) {
    // Room for either kind: IPv6 fills all 16 bytes, IPv4 only 4 of them.
    in6_addr ignored;
    return ::inet_pton(SocketAddress{address}.isIPv6() ? AF_INET6 : AF_INET, address.c_str(), &ignored) == 1;
}

}  // namespace dulm
