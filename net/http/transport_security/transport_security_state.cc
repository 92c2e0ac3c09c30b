/*
 * Answers whether a host must be reached by https and whether its key chain is acceptable.
 * Accepted headers become entries in two maps, keyed by the SHA-256 digest of the name in DNS
 * form, and lookups climb from the host to its parents. Where these give no answer, most questions
 * go on to the preloaded list, which is searched by the dotted name. Expired entries are removed
 * when a lookup meets them, so even a question can change the maps and call the listener.
 */
#include "net/http/transport_security/transport_security_state.h"

#include <algorithm>

#include "net/dns/dns_name.h"
#include "net/http/transport_security/security_headers.h"
#include "net/runtime/logging.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/strings.h"
#include "platform/system/security.h"

namespace net {

const HistogramSite kPinSuccess = HistogramSite::Boolean("Net.PublicKeyPinSuccess");
const HistogramSite kPinFailureDomain = HistogramSite::Sparse("Net.PublicKeyPinFailureDomain");

constexpr Time kPreloadListTime = Time::FromMicroseconds(Time::UnixEpoch().InMicroseconds() + 1220371200000000);  // 2008-09-02 16:00

/// The host's name in the form of name servers, where all ways to write it are one; empty when it is none.
static std::string CanonicalHostForSecurityState(std::string_view host) { return EncodeDnsName(lowercaseAscii(host)).value_or(""); }

// The nearest live entry decides alone. One that doesn't include subdomains ends the search for a
// host below it, even if a domain further up would include it. The result is written only when the
// answer is true.
template <class Entry>
bool TransportSecurityState::LookupDynamic(EntriesByHost<Entry>& entries, const std::string& host, Entry& result) {
    const std::string name = CanonicalHostForSecurityState(host);
    const Time now = Time::Now();
    // From the host itself up to its top-level domain.
    for (size_t label = 0; label + 1 < name.size(); label += 1 + size_t(name[label])) {
        const std::string domain = name.substr(label);
        const auto found = entries.find(dulm::sha256(domain));
        if (found == entries.end()) continue;
        // An entry still holds at the very moment of its expiry. A stale one doesn't hide its
        // parents, as the search goes on above it.
        if (found->second.expiry < now) {
            entries.erase(found);
            NoteChange();
            continue;
        }
        if (label > 0 && !found->second.include_subdomains) return false;
        result = found->second;
        // A digest can't be turned back into a name, so the domain is filled in from the part that
        // matched.
        result.domain = DecodeDnsName(domain);
        return true;
    }
    return false;
}

// Both kinds of entries are stored here under the same key that LookupDynamic() computes. A name
// that is no host changes nothing and calls no listener.
template <class Entry>
void TransportSecurityState::Put(EntriesByHost<Entry>& entries, const std::string& host, Entry entry, bool asks_for_nothing) {
    const std::string name = CanonicalHostForSecurityState(host);
    if (name.empty()) return;
    entry.domain.clear();
    if (asks_for_nothing)
        entries.erase(dulm::sha256(name));
    else
        entries[dulm::sha256(name)] = std::move(entry);
    // Also called when there was nothing to erase.
    NoteChange();
}

void TransportSecurityState::PutHstsEntry(const std::string& host, HstsEntry entry) {
    // Read before the call, as the entry is moved in the same argument list.
    const bool asks_for_nothing = entry.upgrade_mode == UpgradeMode::kDefault;
    Put(hsts_, host, std::move(entry), asks_for_nothing);
}

void TransportSecurityState::PutPinEntry(const std::string& host, PinEntry entry) {
    const bool asks_for_nothing = !entry.HasPins();
    Put(pins_, host, std::move(entry), asks_for_nothing);
}

void TransportSecurityState::NoteChange() const {
    if (change_listener_) change_listener_();
}

bool TransportSecurityState::ApplyHstsHeader(const std::string& host, std::string_view value) {
    StrictTransportSecurity wish;
    if (!ParseStrictTransportSecurityHeader(value, wish)) return false;
    const Time now = Time::Now();
    // A max-age of 0 takes back the host's wish: the default mode makes PutHstsEntry() erase the
    // entry.
    const UpgradeMode mode = wish.max_age == Duration() ? UpgradeMode::kDefault : UpgradeMode::kForceHttps;
    PutHstsEntry(host, {now, now + wish.max_age, mode, wish.include_subdomains, ""});
    return true;
}

bool TransportSecurityState::ApplyPinsHeader(const std::string& host, std::string_view value, const SSLInfo& ssl_info) {
    PublicKeyPinning wish;
    if (!ParsePublicKeyPinsHeader(value, ssl_info.public_key_hashes, wish)) return false;
    // Without pins, PutPinEntry() erases the entry. The header must still have been valid, with a
    // pin in the chain and one outside it.
    if (wish.max_age == Duration()) wish.pins.clear();
    const Time now = Time::Now();
    PutPinEntry(host, {now, now + wish.max_age, std::move(wish.pins), {}, wish.include_subdomains, ""});
    return true;
}

std::optional<PreloadRecord> TransportSecurityState::FindPreloaded(const std::string& host, std::string& domain) const {
    if (CanonicalHostForSecurityState(host).empty()) return std::nullopt;
    // The DNS form above only checks the name; the list wants it dotted, in lower case and without
    // dots at its end.
    const std::string name = lowercaseAscii(TrimPieceCharacters(host, ".", kTrimTrailing));
    const auto record = DecodePreloadEntry(preloaded_, name);
    // For a.b.example.com matched by example.com, the offset is 4.
    if (record) domain = name.substr(record->matched_name_offset);
    return record;
}

static void AppendSha1Pins(const std::vector<std::string>& digests, HashValueVector& pins) {
    for (const std::string& digest : digests) pins.push_back({HASH_VALUE_SHA1, digest});
}

// The HSTS part is filled for any record, the pins only when they are enabled and the record has
// some. Preloaded entries get no expiry.
bool TransportSecurityState::LookupPreloaded(const std::string& host, HstsEntry& hsts, PinEntry& pins) const {
    std::string domain;
    const auto record = FindPreloaded(host, domain);
    if (!record) return false;
    hsts.upgrade_mode = record->force_https ? UpgradeMode::kForceHttps : UpgradeMode::kDefault;
    hsts.include_subdomains = record->hsts_include_subdomains;
    hsts.last_observed = kPreloadListTime;
    hsts.domain = pins.domain = domain;
    if (!are_preloaded_pins_enabled_ || !record->has_pins) return true;

    // The number comes from the packed bits and may point past the pinsets. By then the HSTS part
    // is already written, so the outputs count only when the answer is true.
    if (record->pinset >= preloaded_.pinsets.size()) return false;
    pins.include_subdomains = record->pins_include_subdomains;
    pins.last_observed = kPreloadListTime;
    // Appends, so the caller must pass an entry without pins. A failed LookupDynamicPins() leaves
    // it that way.
    AppendSha1Pins(preloaded_.pinsets[record->pinset].accepted, pins.accepted);
    AppendSha1Pins(preloaded_.pinsets[record->pinset].rejected, pins.rejected);
    return true;
}

bool TransportSecurityState::MustUpgradeToHttps(const std::string& host) {
    HstsEntry hsts;
    PinEntry pins;
    // What the host has said comes before the list. The mode matters because a list entry may be
    // there without forcing https.
    return (LookupDynamicHsts(host, hsts) || LookupPreloaded(host, hsts, pins)) && hsts.upgrade_mode == UpgradeMode::kForceHttps;
}

bool TransportSecurityState::ErrorsAreFatal(const std::string& host) {
    HstsEntry hsts;
    PinEntry pins;
    // Being known is enough here, even with the default mode or without pins.
    return LookupPreloaded(host, hsts, pins) || LookupDynamicHsts(host, hsts) || LookupDynamicPins(host, pins);
}

bool TransportSecurityState::HostHasPins(const std::string& host) {
    HstsEntry hsts;
    PinEntry pins;
    return (LookupDynamicPins(host, pins) || LookupPreloaded(host, hsts, pins)) && pins.HasPins();
}

bool TransportSecurityState::CheckPinsForHost(const std::string& host, const HashValueVector& hashes, std::string& failure_log) {
    HstsEntry hsts;
    PinEntry pins;
    // Also false when there are no pins at all, so VerifyPublicKeyPins() asks HostHasPins() first.
    return (LookupDynamicPins(host, pins) || LookupPreloaded(host, hsts, pins)) && pins.CheckChain(hashes, failure_log);
}

bool TransportSecurityState::VerifyPublicKeyPins(const std::string& host, bool is_issued_by_known_root, const HashValueVector& hashes,
                                                 std::string& failure_log) {
    if (!is_issued_by_known_root || !HostHasPins(host)) return true;
    const bool is_valid = CheckPinsForHost(host, hashes, failure_log);
    if (!is_valid) {
        LogError(failure_log);
        std::string domain;
        // Only domains on the list have a number to count by. This looks at the list itself, even
        // if the pins that failed came from a header.
        if (const auto record = FindPreloaded(host, domain); record && record->has_pins) kPinFailureDomain.Add(record->domain);
    }
    // Chains that passed without a check aren't counted.
    kPinSuccess.Add(is_valid);
    return is_valid;
}

static bool HaveCommonHash(const HashValueVector& a, const HashValueVector& b) {
    // Compares each pair, and is false when either list is empty.
    return std::find_first_of(a.begin(), a.end(), b.begin(), b.end()) != a.end();
}

static std::string HashListText(const HashValueVector& hashes) {
    std::string text;
    for (const HashValue& hash : hashes) text += (text.empty() ? "" : ",") + hash.ToString();
    return text;
}

bool TransportSecurityState::PinEntry::CheckChain(const HashValueVector& chain_hashes, std::string& failure_log) const {
    // Comes first, because an empty chain shares no key with the rejected ones and would pass
    // where only those are given.
    if (chain_hashes.empty()) {
        failure_log += "Rejecting empty public key chain for public-key-pinned domains: " + domain;
        return false;
    }
    const bool is_rejected = HaveCommonHash(chain_hashes, rejected);
    // A rejected key outweighs an accepted one in the same chain. Without accepted keys, whatever
    // isn't rejected passes.
    if (!is_rejected && (accepted.empty() || HaveCommonHash(chain_hashes, accepted))) return true;
    failure_log += "Rejecting public key chain for domain " + domain + ". Validated chain: " + HashListText(chain_hashes);
    failure_log += is_rejected ? ", matches one or more bad hashes: " + HashListText(rejected) : ", expected: " + HashListText(accepted);
    return false;
}

}  // namespace net
