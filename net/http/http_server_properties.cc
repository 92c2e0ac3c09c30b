/*
 * Keeps tables keyed by host and port, and answers from them how a server can be reached. An offer
 * of alternative services is stored for its origin, which then also stands for the hosts that
 * share its suffix and port; a lookup tries the origin's own entry first and that one second.
 * Failed services wait in a queue served by one timer, while a count that outlasts their stay
 * there sets the next delay. The queue knows services by their full host, so an empty one is
 * filled in before it is asked.
 */
#include "net/http/http_server_properties.h"

#include <algorithm>

#include "net/base/hosts_and_ports.h"
#include "net/runtime/logging.h"
#include "net/runtime/strings.h"

using namespace std::chrono_literals;

namespace net {

constexpr Duration kFirstBrokenDelay = 300s;
// The cap keeps the shift within an int however often a service fails: 300 s * 2^20 is 314,572,800
// s.
constexpr int32_t kMostDoublings = 20;  // ten years

std::string AlternativeServiceEntry::Text() const { return service.Text() + ", p=" + std::to_string(probability); }

// An empty host means the origin's own. It is stored empty and filled in on the way out, so that
// one entry can serve a whole family.
static AlternativeService WithHost(AlternativeService service, const std::string& host) {
    if (service.host.empty()) service.host = host;
    return service;
}

void HttpServerProperties::ClearAll() {
    spdy_servers_.Clear();
    alternative_services_.Clear();
    canonical_origins_.clear();
    spdy_settings_.Clear();
    last_quic_address_.clear();
    network_stats_.Clear();
}

// What a server speaks.

bool HttpServerProperties::IsSpdyServer(const HostPortPair& server) {
    const auto found = spdy_servers_.GetAndTouch(server);
    return found != spdy_servers_.end() && found->second;
}

// A first "no" is stored too, though IsSpdyServer answers the same for it as for an unknown
// server. Only a repeated value is skipped.
void HttpServerProperties::SetSpdyServer(const HostPortPair& server, bool is_spdy_server) {
    const auto found = spdy_servers_.Find(server);
    const bool is_known = found != spdy_servers_.end() && found->second == is_spdy_server;
    if (!server.host.empty() && !is_known) spdy_servers_.Put(server, is_spdy_server);
}

// A QUIC service counts only if FindAlternativeServices returns it, so it must be probable enough.
// One of the origin's own counts even while it is broken.
bool HttpServerProperties::CanPrioritizeRequests(const HostPortPair& server) {
    if (server.host.empty()) return false;
    if (IsSpdyServer(server)) return true;
    const auto services = FindAlternativeServices(server);
    return std::any_of(services.begin(), services.end(), [](const auto& service) { return service.protocol == AlternateProtocol::kQUIC; });
}

void HttpServerProperties::MarkNeedsHttp11(const HostPortPair& server) {
    if (!server.host.empty()) http11_servers_.insert(server);
}

void HttpServerProperties::RestrictToHttp11IfNeeded(const HostPortPair& server, SSLSettings& settings) const {
    if (NeedsHttp11(server)) settings.next_protocols = {kProtocolHTTP11};
}

// Families of hosts.

std::optional<HttpServerProperties::CanonicalKey> HttpServerProperties::CanonicalKeyOf(const HostPortPair& origin) const {
    // The first suffix that matches wins, so their order matters where one ends with another. The
    // key holds the suffix as configured, not as the host spells it: "a.CDN.example" and
    // "b.cdn.example" on port 443 both get {".cdn.example", 443}, while port 80 makes another
    // family.
    for (const std::string& suffix : canonical_suffixes_)
        if (EndsWithText(origin.host, suffix, MatchCase::kIgnoreAscii)) return CanonicalKey{suffix, origin.port};
    return std::nullopt;
}

// Points into canonical_origins_, so the result must not be used after that entry is erased.
const HostPortPair* HttpServerProperties::FindCanonicalOrigin(const HostPortPair& origin) const {
    const auto key = CanonicalKeyOf(origin);
    const auto found = key ? canonical_origins_.find(*key) : canonical_origins_.end();
    return found == canonical_origins_.end() ? nullptr : &found->second;
}

// Does nothing unless the origin itself stands for its family; another member can leave without
// taking the shared services away. A non-null result also proves that CanonicalKeyOf has a value
// to dereference.
void HttpServerProperties::DropCanonicalOrigin(const HostPortPair& origin) {
    const HostPortPair* canonical = FindCanonicalOrigin(origin);
    if (canonical && *canonical == origin) canonical_origins_.erase(*CanonicalKeyOf(origin));
}

// Other ways to an origin.

std::vector<AlternativeService> HttpServerProperties::FindAlternativeServices(const HostPortPair& origin) {
    std::vector<AlternativeService> services;
    // An own entry ends the search even if nothing in it is probable enough; the family isn't
    // asked then.
    if (const auto own = alternative_services_.GetAndTouch(origin); own != alternative_services_.end()) {
        for (const auto& [service, probability] : own->second)
            if (probability >= probability_threshold_) services.push_back(WithHost(service, origin.host));
        return services;
    }
    const HostPortPair* canonical = FindCanonicalOrigin(origin);
    const auto of_family = canonical ? alternative_services_.GetAndTouch(*canonical) : alternative_services_.end();
    if (of_family == alternative_services_.end()) return services;
    // Two hosts are in play here: whether a service is broken is looked up under the host that
    // offered it, but the result names the host that asked. If b offers "" and that fails, a loses
    // it as well.
    for (const auto& [service, probability] : of_family->second)
        if (probability >= probability_threshold_ && !IsAlternativeBroken(WithHost(service, canonical->host)))
            services.push_back(WithHost(service, origin.host));
    return services;
}

/// Whatever their probability. A family whose services are all broken has none from now on.
bool HttpServerProperties::HasUsableAlternatives(const HostPortPair& origin) {
    if (alternative_services_.GetAndTouch(origin) != alternative_services_.end()) return true;
    const HostPortPair* found = FindCanonicalOrigin(origin);
    if (!found) return false;
    // A copy, since DropCanonicalOrigin erases the entry that found points to.
    const HostPortPair canonical = *found;
    const auto of_family = alternative_services_.GetAndTouch(canonical);
    if (of_family == alternative_services_.end()) return false;
    for (const AlternativeServiceEntry& entry : of_family->second)
        if (!IsAlternativeBroken(WithHost(entry.service, canonical.host))) return true;
    DropCanonicalOrigin(canonical);
    return false;
}

bool HttpServerProperties::ReplaceAlternativeServices(const HostPortPair& origin, AlternativeServices services) {
    const auto known = alternative_services_.Find(origin);
    const bool was_known = known != alternative_services_.end();
    if (services.empty()) {
        if (was_known) ClearAlternativeServicesOf(origin);
        return was_known;
    }
    // Both answers are about the state before Put, which replaces the old list and takes the new
    // one away from services.
    const bool is_changed = !was_known || known->second != services;
    const bool had_usable = HasUsableAlternatives(origin);
    alternative_services_.Put(origin, std::move(services));
    // Counted only on the step from nothing usable to something probable enough, so an origin that
    // repeats its offer isn't counted again.
    if (!had_usable && !FindAlternativeServices(origin).empty()) RecordAlternateProtocolUsage(AlternateProtocolUsage::kNewlyKnown);
    // The latest member to make an offer stands for the family, in place of the one before.
    if (const auto key = CanonicalKeyOf(origin)) canonical_origins_[*key] = origin;
    return is_changed;
}

// Both go together, or the family would still be sent to an origin that has no services left.
void HttpServerProperties::ClearAlternativeServicesOf(const HostPortPair& origin) {
    DropCanonicalOrigin(origin);
    alternative_services_.EraseKey(origin);
}

ArrayValue HttpServerProperties::DescribeAlternativeServices() const {
    ArrayValue origins;
    for (const auto& [origin, entries] : alternative_services_) {
        ArrayValue services;
        // The text shows the host as stored, possibly empty, but the broken mark is looked up with
        // the host filled in.
        for (const AlternativeServiceEntry& entry : entries)
            services.push_back(entry.Text() + (IsAlternativeBroken(WithHost(entry.service, origin.host)) ? " (broken)" : ""));
        DictValue description;
        description.Set("host_port_pair", origin.Text());
        description.Set("alternative_service", std::move(services));
        origins.push_back(std::move(description));
    }
    return origins;
}

// Broken ones.

void HttpServerProperties::MarkAlternativeBroken(const AlternativeService& service) {
    if (service.protocol == AlternateProtocol::kNone) return LogError("Trying to mark unknown alternate protocol broken.");
    // A service not seen before starts at 0 and waits 300 s; with three failures counted it waits
    // 300 s * 2^3 = 2400 s. The count rises even when the service is already in the queue.
    int32_t& times = recently_broken_[service];
    const Duration delay = kFirstBrokenDelay * (1 << std::min(times, kMostDoublings));
    ++times;
    broken_.Insert(service, TimeTicks::Now() + delay);
    // With more than one in the queue the timer is already set for the front, and a newcomer goes
    // behind it.
    if (broken_.Size() == 1) ScheduleBrokenAlternateProtocolMappingsExpiration();
}

bool HttpServerProperties::WasAlternativeRecentlyBroken(const AlternativeService& service) const {
    return service.protocol != AlternateProtocol::kNone && recently_broken_.contains(service);
}

// The timer is left running. If it fires for a service that is gone, ExpireBrokenAlternatives
// finds nothing due and sets it again for whatever is left.
void HttpServerProperties::ConfirmAlternative(const AlternativeService& service) {
    if (service.protocol == AlternateProtocol::kNone) return;
    broken_.EraseKey(service);
    recently_broken_.erase(service);
}

/// They expire in the order in which they broke, whatever their delays.
void HttpServerProperties::ScheduleBrokenAlternateProtocolMappingsExpiration() {
    if (broken_.empty()) return;
    // The front may be overdue, having waited behind one with a longer delay, so the difference
    // can be negative and is raised to zero.
    const Duration delay = std::max(broken_.begin()->second - TimeTicks::Now(), Duration());
    expiry_timer_.Start(delay, [this] { ExpireBrokenAlternatives(); });
}

void HttpServerProperties::ExpireBrokenAlternatives() {
    const TimeTicks now = TimeTicks::Now();
    while (!broken_.empty() && broken_.begin()->second <= now) {
        // Copied first, because erasing the entry destroys the service it is taken from.
        const HostPortPair origin{broken_.begin()->first.host, broken_.begin()->first.port};
        broken_.EraseAt(broken_.begin());
        ClearAlternativeServicesOf(origin);
    }
    ScheduleBrokenAlternateProtocolMappingsExpiration();
}

// What else a server or the network has told.

const SpdySettingsForServer& HttpServerProperties::FindSpdySettings(const HostPortPair& server) {
    // Lets a reference be returned for unknown servers too. Callers can't tell those from servers
    // without settings.
    static const SpdySettingsForServer none;
    const auto found = spdy_settings_.GetAndTouch(server);
    return found == spdy_settings_.end() ? none : found->second;
}

bool HttpServerProperties::RememberSpdySetting(const HostPortPair& server, SpdySettingsId id, SpdySettingsFlags flags, uint32_t value) {
    if (!(flags & SETTINGS_FLAG_PERSIST_VALUE)) return false;
    auto found = spdy_settings_.GetAndTouch(server);
    // An entry is made only after the flag has been checked, so a refused setting leaves no empty
    // one behind. A later value for the same id replaces the earlier.
    if (found == spdy_settings_.end()) found = spdy_settings_.Put(server, {});
    found->second[id] = value;
    return true;
}

// An empty address stands for "none", which is what RecordQuicUse stores when QUIC wasn't used.
// The caller's address is untouched on false.
bool HttpServerProperties::LastQuicAddress(IPAddressNumber& address) const {
    if (last_quic_address_.empty()) return false;
    address = last_quic_address_;
    return true;
}

const ServerNetworkStats* HttpServerProperties::FindNetworkStats(const HostPortPair& server) {
    const auto found = network_stats_.GetAndTouch(server);
    return found == network_stats_.end() ? nullptr : &found->second;
}

}  // namespace net
