/*
 * Looks up host names through the platform's network and keeps the default procedure that new
 * links of a lookup chain fall back on. A lookup checks the name, asks, and asks once more with
 * fewer restrictions if the answer leads only to this machine. Failures become a net error and a
 * number of the phone's, which AddressLookupErrorText turns back into text. Both directions use
 * one table, so its order must not change.
 */
#include "net/dns/address_lookup_proc.h"

#include <netdb.h>

#include <algorithm>

#include "net/dns/dns_name.h"
#include "platform/sockets/network.h"

namespace net {
namespace {

/// This machine's codes, in the order of the phone's numbers for them, from 1.
constexpr int kLookupErrorsInPhoneOrder[] = {EAI_ADDRFAMILY, EAI_AGAIN,  EAI_BADFLAGS, EAI_FAIL,     EAI_FAMILY, EAI_MEMORY,
                                             EAI_NODATA,     EAI_NONAME, EAI_SERVICE,  EAI_SOCKTYPE, EAI_SYSTEM};

// EAI_AGAIN is second in the table and becomes 2, EAI_NONAME becomes 8. A code that isn't listed
// is passed on unchanged.
int PhoneLookupErrorNumber(int code) {
    const auto found = std::find(std::begin(kLookupErrorsInPhoneOrder), std::end(kLookupErrorsInPhoneOrder), code);
    return found == std::end(kLookupErrorsInPhoneOrder) ? code : int(found - kLookupErrorsInPhoneOrder) + 1;
}

struct DefaultLookupProc : dulm::NSObject {
    Lock lock;
    std::shared_ptr<AddressLookupProc> proc;
};

dulm::IPVersion ToPlatformAddressFamily(AddressFamily family) {
    if (family == FAMILY_IPV4) return dulm::IPVersion::V4;
    return family == FAMILY_IPV6 ? dulm::IPVersion::V6 : dulm::IPVersion::Any;
}

bool IsAllLoopbackOfOneFamily(const AddressList& addresses) {
    return !addresses.empty() && std::all_of(addresses.begin(), addresses.end(), [&](const IPAndPort& endpoint) {
        return IsLoopbackAddress(endpoint.address) && endpoint.Family() == addresses.front().Family();
    });
}

/// Drops the restrictions that the caller didn't ask for. False when there were none.
bool WidenQuestion(dulm::HostQuestion& question, HostResolverFlags flags) {
    const bool family_was_forced = (flags & RESOLVE_FAMILY_FORCED_NO_IPV6) && question.version != dulm::IPVersion::Any;
    if (family_was_forced) question.version = dulm::IPVersion::Any;
    // The exchange has to stand first. Behind the || it would be skipped when the family was
    // forced, and that restriction would stay in force.
    return std::exchange(question.onlyConfiguredVersions, false) || family_was_forced;
}

}  // namespace

// The default is taken at construction, so a later change of it doesn't reach existing links.
AddressLookupProc::AddressLookupProc(std::shared_ptr<AddressLookupProc> previous)
    : previous_(previous ? std::move(previous) : GetDefaultAddressLookupProc()) {}

void AddressLookupProc::SetPrevious(std::shared_ptr<AddressLookupProc> proc) {
    // If this link is already in the chain of proc, connecting them would close a ring, and a walk
    // along it would never end. The old link is kept then. A null proc ends the chain here.
    for (const AddressLookupProc* link = proc.get(); link; link = link->previous_.get())
        if (link == this) return;
    previous_ = std::move(proc);
}

std::shared_ptr<AddressLookupProc> GetDefaultAddressLookupProc() {
    auto& default_proc = dulm::shared<DefaultLookupProc>();
    AutoLock guard(default_proc.lock);
    // Returns a share of its own, taken under the lock, so the procedure lives on for the caller
    // even if the default is replaced meanwhile.
    return default_proc.proc;
}

void SetDefaultAddressLookupProc(std::shared_ptr<AddressLookupProc> proc) {
    auto& default_proc = dulm::shared<DefaultLookupProc>();
    AutoLock guard(default_proc.lock);
    default_proc.proc = std::move(proc);
}

// addresses is written only on success.
int SystemAddressLookup(const std::string& host, AddressFamily family, HostResolverFlags flags, AddressList& addresses, int& os_error) {
    if (!EncodeDnsName(host)) return ERR_NAME_NOT_RESOLVED;
    os_error = 0;
    const auto network = dulm::Network::current();
    dulm::HostQuestion question{.host = host,
                                .version = ToPlatformAddressFamily(family),
                                .wantsCanonicalName = (flags & RESOLVE_CANONICAL_NAME) != 0,
                                .onlyConfiguredVersions = !(flags & RESOLVE_LOOPBACK_ONLY)};
    auto answer = network->lookUp(question);
    // A family that leads nowhere outside still works on this machine, and a local server may listen on that one only.
    if (answer && IsAllLoopbackOfOneFamily(AddressList::FromTexts(answer->addresses)) && WidenQuestion(question, flags))
        answer = network->lookUp(question);

    if (!answer) {
        const int code = int(answer.error().code());
        os_error = PhoneLookupErrorNumber(code);
        // These two codes say that the name has no address; others, such as EAI_AGAIN, say that
        // the lookup itself failed.
        return code == EAI_NODATA || code == EAI_NONAME ? ERR_NAME_NOT_RESOLVED : ERR_NAME_RESOLUTION_FAILED;
    }
    addresses = AddressList::FromTexts(answer->addresses);
    addresses.canonical_name = answer->canonicalName;
    return OK;
}

std::string AddressLookupErrorText(int os_error) {
    // Numbers 1 to 11 are places in the table, so 8 leads back to EAI_NONAME. Anything else goes
    // to gai_strerror as it is, which fits the codes that PhoneLookupErrorNumber passes on.
    const bool is_the_phones = os_error >= 1 && os_error <= std::ssize(kLookupErrorsInPhoneOrder);
    return ::gai_strerror(is_the_phones ? kLookupErrorsInPhoneOrder[os_error - 1] : os_error);
}

}  // namespace net
