#pragma once
#include <memory>
#include <string>

#include "net/dns/host_resolver.h"

namespace net {

/// A way to look up a name, perhaps the first of a chain. `Resolve` blocks, and runs on several worker threads at once; the chain is
/// built before that.
class AddressLookupProc {
public:
    /// Without a previous one, it takes the process's default.
    explicit AddressLookupProc(std::shared_ptr<AddressLookupProc> previous = nullptr);
    virtual ~AddressLookupProc() = default;

    /// The addresses have the port 0, and are written only on success.
    virtual int Resolve(const std::string& host, AddressFamily family, HostResolverFlags flags, AddressList& addresses, int& os_error) = 0;

    void SetPrevious(std::shared_ptr<AddressLookupProc> proc);  // unless that would make a loop
    const std::shared_ptr<AddressLookupProc>& previous() const { return previous_; }

private:
    std::shared_ptr<AddressLookupProc> previous_;
};

// What resolvers use that were given none. The application sets none, and so asks the system.
std::shared_ptr<AddressLookupProc> GetDefaultAddressLookupProc();
void SetDefaultAddressLookupProc(std::shared_ptr<AddressLookupProc> proc);

/// Asks the platform's `Network`. `os_error` gets the phone's number for what getaddrinfo says, 0 for success; a name that can't be one
/// leaves it alone.
int SystemAddressLookup(const std::string& host, AddressFamily family, HostResolverFlags flags, AddressList& addresses, int& os_error);
std::string AddressLookupErrorText(int os_error);

class SystemAddressLookupProc : public AddressLookupProc {
public:
    int Resolve(const std::string& host, AddressFamily family, HostResolverFlags flags, AddressList& addresses, int& os_error) override {
        return SystemAddressLookup(host, family, flags, addresses, os_error);
    }
};

}  // namespace net
