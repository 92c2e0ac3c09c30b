#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "net/base/ip_address.h"
#include "net/base/log/net_log.h"

namespace net {

/// What a host's name stands for: the endpoints, in the order in which connecting tries them.
struct AddressList : std::vector<IPAndPort> {
    std::string canonical_name;  // empty unless it was asked for

    static AddressList FromEndpoint(IPAndPort endpoint);
    static AddressList FromIPAddress(IPAddressNumber address, uint16_t port) { return FromEndpoint({std::move(address), port}); }
    /// Skips texts that are no address.
    static AddressList FromTexts(const std::vector<std::string>& addresses, uint16_t port = 0);
    static AddressList CopyWithPort(AddressList list, uint16_t port);

    void SetDefaultCanonicalName() { canonical_name = front().AddressText(); }

    DictValue AddressListParameters() const;  // {"address_list": ["1.2.3.4:80", …]}
    /// The list must outlive the callback.
    auto MakeParameterCallback() const {
        return [this](NetLogDetailLevel) { return AddressListParameters(); };
    }

    friend bool operator==(const AddressList&, const AddressList&) = default;
};

/// For the names that always mean this machine, and are never looked up: ::1, then, unless the name is for IPv6 only, 127.0.0.1.
/// False, and an empty list, for any other name.
bool ResolveLocalhostName(std::string_view host, uint16_t port, AddressList& addresses);

}  // namespace net
