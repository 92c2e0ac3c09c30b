/*
 * Finds the registry at the end of a host by looking up ever shorter suffixes in the sorted table
 * of public suffixes. The functions for any host canonicalize it and sort out IP addresses first;
 * those for canonical hosts rely on that, since names are compared byte by byte. A registrable
 * domain is the registry, with an unlisted last label accepted as one, and the label before it.
 */
#include "net/base/registry_controlled_domains/registry_controlled_domain.h"

#include <algorithm>

#include "net/base/registry_controlled_domains/public_suffixes.h"
#include "net/url/url_canon.h"

namespace net {

static const PublicSuffix* FindSuffix(std::string_view name) {
    const auto text = [](const PublicSuffix& suffix) { return std::string_view(kPublicSuffixNames + suffix.begin, suffix.size); };
    const auto end = kPublicSuffixes + kPublicSuffixCount;
    // The binary search needs the table in byte order. It gives the first name not less than the
    // wanted one, hence the test for equality after it.
    const auto found = std::lower_bound(kPublicSuffixes, end, name, [&](auto& suffix, auto wanted) { return text(suffix) < wanted; });
    return found != end && text(*found) == name ? found : nullptr;
}

size_t RegistryLengthOfCanonicalHost(std::string_view host, UnlistedSuffixFilter unlisted_filter, PrivateRegistryFilter private_filter) {
    constexpr size_t none = std::string_view::npos;
    const size_t first = host.find_first_not_of('.');
    if (first == none || host.ends_with("..")) return 0;
    // One dot at the end is left out of the search, but lengths are taken from host.size(), so
    // "a.example.co.uk." gives 6.
    const std::string_view name = host.substr(0, host.size() - host.ends_with('.'));
    if (name.find('.', first) == none) return 0;

    // From the whole host down to its last label: the longest listed suffix decides.
    size_t previous = none, label = first;
    for (;;) {
        const size_t dot = name.find('.', label);
        const PublicSuffix* suffix = FindSuffix(name.substr(label));
        // The search goes on with shorter suffixes: without private registries, "b.uk.com" passes
        // over "uk.com" and ends at "com".
        if (suffix && (suffix->rule & kPrivateSuffix) && private_filter == PrivateRegistryFilter::kExclude) suffix = nullptr;
        if (suffix) {
            size_t registry = label;
            // For "a.b.c.ck" the rule is found at "ck", and the label tried before makes the
            // registry "c.ck".
            if ((suffix->rule & kWildcardSuffix) && previous != none)
                registry = previous;
            else if (suffix->rule & kExceptionSuffix)
                return dot == none ? 0 : host.size() - dot - 1;
            // A host that is itself a registry, such as "co.uk", has none.
            return registry == first ? 0 : host.size() - registry;
        }
        if (dot == none) return unlisted_filter == UnlistedSuffixFilter::kInclude ? host.size() - label : 0;
        previous = label;
        label = dot + 1;
    }
}

std::string_view DomainAndRegistryOfCanonicalHost(std::string_view host, PrivateRegistryFilter private_filter) {
    const size_t registry = RegistryLengthOfCanonicalHost(host, UnlistedSuffixFilter::kInclude, private_filter);
    if (registry == 0 || registry + 2 > host.size()) return {};  // a dot and one character at least come before it
    // The search starts left of the dot before the registry, so it finds the dot before the label
    // to be kept.
    const size_t dot = host.rfind('.', host.size() - registry - 2);
    return dot == std::string_view::npos ? host : host.substr(dot + 1);
}

std::string GetRegistrableDomainOfHost(std::string_view host, PrivateRegistryFilter private_filter) {
    HostCanonInfo info;
    const std::string canonical = CanonicalizeHostName(host, info);
    if (canonical.empty() || info.IsIPAddress()) return {};
    return std::string(DomainAndRegistryOfCanonicalHost(canonical, private_filter));
}

size_t RegistrySuffixLengthOfHost(std::string_view host, UnlistedSuffixFilter unlisted_filter, PrivateRegistryFilter private_filter) {
    HostCanonInfo info;
    const std::string canonical = CanonicalizeHostName(host, info);
    if (canonical.empty()) return kInvalidHost;
    return info.IsIPAddress() ? 0 : RegistryLengthOfCanonicalHost(canonical, unlisted_filter, private_filter);
}

}  // namespace net
