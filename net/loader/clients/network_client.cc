/*
 * Keeps the process's client factories in one shared list, asks each in turn for a client for a
 * new request, and compares two factories by the order that their classes ask for. That order is
 * only answered here, not applied to the list.
 */
#include "net/loader/clients/network_client.h"

#include <set>

#include "platform/dispatch/process.h"

namespace net {

bool ClientFactoryClass::OrderedOK() const {
    std::set<const ClientFactoryClass*> met{this};
    for (auto* next = must_apply_after; next; next = next->must_apply_after)
        if (!met.insert(next).second) return false;
    // Both walks share one set, so a class that is found after this one and before it as well also
    // gives false.
    for (auto* next = must_apply_before; next; next = next->must_apply_before)
        if (!met.insert(next).second) return false;
    return true;
}

const ClientFactoryClass& YKDForwardingNetworkClientFactory::factoryClass() const {
    static const ClientFactoryClass anywhere;
    return anywhere;
}

int YKDForwardingNetworkClientFactory::orderRelativeTo(const YKDForwardingNetworkClientFactory& other) const {
    const ClientFactoryClass &mine = factoryClass(), &others = other.factoryClass();
    // Either side may state the relation, but only direct links count: with A before B and B
    // before C, A against C gives 0.
    if (mine.must_apply_after == &others || others.must_apply_before == &mine) return 1;
    if (mine.must_apply_before == &others || others.must_apply_after == &mine) return -1;
    return 0;
}

namespace {
struct ClientFactories : dulm::NSObject {
    std::vector<std::shared_ptr<YKDForwardingNetworkClientFactory>> all;
};
}  // namespace

void RegisterClientFactory(std::shared_ptr<YKDForwardingNetworkClientFactory> factory) {
    dulm::shared<ClientFactories>().all.push_back(std::move(factory));
}

std::vector<std::shared_ptr<YKDNetworkClientProtocol>> ClientsForAnyRequest() {
    std::vector<std::shared_ptr<YKDNetworkClientProtocol>> clients;
    for (const auto& factory : dulm::shared<ClientFactories>().all)
        if (auto client = factory->clientHandlingAnyRequest()) clients.push_back(std::move(client));
    return clients;
}

}  // namespace net
