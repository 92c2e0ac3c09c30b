#pragma once
#include <cstddef>
#include <string>
#include <string_view>

// A registry is a suffix under which names are registered, such as "com" or "co.uk". A registrable domain is a registry
// with one label more: whoever owns it owns all below it. Hosts may share cookies only within one.

namespace net {

enum class UnlistedSuffixFilter {
    kExclude,  // a host whose suffix nobody lists has no registry
    kInclude,  // its last label is one
};
enum class PrivateRegistryFilter {
    kExclude,
    kInclude,  // companies that give names to customers are registries, too
};

constexpr size_t kInvalidHost = size_t(-1);

/// "example.co.uk" for "www.Example.co.uk". Empty for IP addresses, registries, single labels and what is no host.
std::string GetRegistrableDomainOfHost(std::string_view host, PrivateRegistryFilter private_filter);

/// How many characters of the host, from its end, are its registry: 0 where there is none. A dot at the end counts.
size_t RegistrySuffixLengthOfHost(std::string_view host, UnlistedSuffixFilter unlisted_filter, PrivateRegistryFilter private_filter);

// The same for hosts that are canonical already.
std::string_view DomainAndRegistryOfCanonicalHost(std::string_view host, PrivateRegistryFilter private_filter);
size_t RegistryLengthOfCanonicalHost(std::string_view host, UnlistedSuffixFilter unlisted_filter, PrivateRegistryFilter private_filter);

}  // namespace net
