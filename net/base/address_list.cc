/*
 * Makes lists of endpoints from an endpoint, from texts or from another list, and describes them
 * for the log. ResolveLocalhostName uses the same text conversion to answer local names without a
 * lookup.
 */
#include "net/base/address_list.h"

#include "platform/sockets/network.h"

namespace net {

AddressList AddressList::FromEndpoint(IPAndPort endpoint) {
    AddressList list;
    list.push_back(std::move(endpoint));
    return list;
}

AddressList AddressList::FromTexts(const std::vector<std::string>& addresses, uint16_t port) {
    AddressList list;
    for (const std::string& address : addresses)
        if (IPAndPort endpoint; endpoint.SetFromSockAddr({address, port})) list.push_back(std::move(endpoint));
    return list;
}

// The list is taken by value, so the caller's own keeps its ports. The copy retains its order and
// canonical name.
AddressList AddressList::CopyWithPort(AddressList list, uint16_t port) {
    for (IPAndPort& endpoint : list) endpoint.port = port;
    return list;
}

DictValue AddressList::AddressListParameters() const {
    ArrayValue texts;
    for (const IPAndPort& endpoint : *this) texts.emplace_back(endpoint.Text());
    DictValue parameters;
    parameters.Set("address_list", std::move(texts));
    return parameters;
}

bool ResolveLocalhostName(std::string_view host, uint16_t port, AddressList& addresses) {
    const std::string name = NormalizeHostnameForLocalCheck(host);
    addresses = {};
    if (IsLocalhost6Name(name)) addresses = AddressList::FromTexts({"::1"}, port);
    // Comes second on purpose: a name that passes both checks gets both addresses, as this
    // assignment replaces the one before.
    if (IsLocalhostName(name)) addresses = AddressList::FromTexts({"::1", "127.0.0.1"}, port);
    return !addresses.empty();
}

}  // namespace net
