/*
 * Judges a chain by the lists in CertPolicy: blocked serials and keys, a replaced domain, and
 * authorities that may vouch for some names or certificates only. Authorities are recognised by
 * the digests of the chain's keys, and an empty list refuses nothing. The limit on a certificate's
 * life stands apart and needs no list.
 */
#include "net/cert/cert_policy.h"

#include <algorithm>

#include "net/base/registry_controlled_domains/registry_controlled_domain.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/url/url_canon.h"

namespace net {

constexpr size_t kBlockedSerialSize = 16;
static const HistogramSite kBlacklisted = HistogramSite::Enumeration("Net.SSLCertBlacklisted", 11);

static Time Midnight(int year, int month, int day) {
    return Time::FromCalendarFields({.year = year, .month = month, .day_of_month = day}, false);
}

bool CertPolicy::IsBlacklisted(const X509Certificate& certificate) const {
    std::string_view serial = certificate.serial_number();
    // A DER integer with its top bit set is negative, and such a serial is never looked up. A
    // positive one that starts with 0x99 has a zero in front, which is stripped before the
    // comparison.
    const bool is_negative = !serial.empty() && serial.front() & 0x80;
    if (!is_negative) {
        while (serial.size() > 1 && serial.front() == 0) serial.remove_prefix(1);
        const auto found = std::find(blocked_serials.begin(), blocked_serials.end(), serial);
        if (serial.size() == kBlockedSerialSize && found != blocked_serials.end()) {
            // The sample is the row's index, so reordering the list changes what the histogram
            // means.
            kBlacklisted.Add(found - blocked_serials.begin());
            return true;
        }
    }
    const std::string& name = certificate.subject().common_name;
    return !replaced_domain.empty() && name.size() > replaced_domain.size() && name.ends_with(replaced_domain) &&
           certificate.valid_start() < Midnight(2014, 4, 2);
}

// The tag must match too: a SHA-256 digest never meets a SHA-1 entry.
static bool ChainHasKey(const HashValueVector& chain, HashValueTag tag, const std::string& digest) {
    return std::count(chain.begin(), chain.end(), HashValue{tag, digest}) > 0;
}

bool CertPolicy::IsPublicKeyBlacklisted(const HashValueVector& chain) const {
    return std::any_of(blocked_keys.begin(), blocked_keys.end(),
                       [&](const std::string& key) { return ChainHasKey(chain, HASH_VALUE_SHA1, key); });
}

static bool IsNamePermitted(const std::string& name, const std::vector<std::string>& domains) {
    HostCanonInfo info;
    const std::string host = CanonicalizeHostName(name, info);
    if (info.IsIPAddress()) return true;
    const size_t registry = RegistrySuffixLengthOfHost(host, UnlistedSuffixFilter::kExclude, PrivateRegistryFilter::kInclude);
    // Zero for names that nobody can register, such as "printer.internal" or "fr" itself.
    if (registry == 0) return true;
    // The added dot keeps to whole labels: "fr" covers "a.fr" but not "a.notfr".
    return std::any_of(domains.begin(), domains.end(),
                       [&](const std::string& domain) { return host.size() > domain.size() + 1 && host.ends_with("." + domain); });
}

bool CertPolicy::HasNameConstraintsViolation(const HashValueVector& chain, const std::string& common_name,
                                             const SubjectAltNames& names) const {
    const bool has_names = !names.dns_names.empty() || !names.ip_addresses.empty();
    // The common name counts only if there are no alternative names. With addresses alone, nothing
    // is left to check.
    const std::vector<std::string>& checked = has_names ? names.dns_names : std::vector{common_name};
    for (const ConstrainedAuthority& authority : constrained_authorities) {
        if (!ChainHasKey(chain, HASH_VALUE_SHA1, authority.key)) continue;
        for (const std::string& name : checked)
            if (!IsNamePermitted(name, authority.domains)) return true;
    }
    return false;
}

bool CertPolicy::IsLeafOutsideAuthorityAllowList(const X509Certificate& certificate, const HashValueVector& chain) const {
    for (const RestrictedAuthority& authority : restricted_authorities) {
        if (!ChainHasKey(chain, HASH_VALUE_SHA256, authority.key)) continue;
        const std::vector<std::string>& allowed = authority.certificates;
        // The search needs the list sorted; an empty one refuses every certificate.
        return !std::binary_search(allowed.begin(), allowed.end(), certificate.CalculateSHA256Fingerprint());
    }
    return false;
}

bool HasExcessiveValidity(const X509Certificate& certificate) {
    const Time start = certificate.valid_start(), expiry = certificate.valid_expiry();
    if (start.IsNull() || expiry.IsNull() || start.IsMax() || expiry.IsMax() || start > expiry) return true;
    const Time::CalendarFields from = start.ToCalendarFields(false), to = expiry.ToCalendarFields(false);
    // Eleven calendar years are at least 121 months, over each limit below.
    if (to.year - from.year > 10) return true;
    // A begun month counts as a whole one: 1 May 2015 to 1 Aug 2018 is 3 * 12 + 3 = 39, and to 2
    // Aug it is 40.
    const int months = (to.year - from.year) * 12 + (to.month - from.month) + (to.day_of_month > from.day_of_month);

    // What public authorities have agreed on, step by step.
    if (start < Midnight(2012, 7, 1)) return months > 120 || expiry > Midnight(2019, 7, 1);
    if (start < Midnight(2015, 4, 1)) return months > 60;
    return months > 39;
}

}  // namespace net
