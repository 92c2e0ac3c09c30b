#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "net/base/host_port_pair.h"
#include "net/base/ordered_containers.h"
#include "net/http/alternative_service.h"
#include "net/runtime/timer.h"
#include "net/runtime/values.h"
#include "net/spdy/spdy_protocol.h"
#include "net/ssl/ssl_settings.h"

namespace net {

struct AlternativeServiceEntry {
    AlternativeService service;
    double probability = 1;  // with which clients are to use it

    std::string Text() const;
    friend bool operator==(const AlternativeServiceEntry&, const AlternativeServiceEntry&) = default;
};

struct ServerNetworkStats {
    Duration smoothed_round_trip_time;
    int64_t bandwidth_estimate = 0;
    friend bool operator==(const ServerNetworkStats&, const ServerNetworkStats&) = default;
};

/// What a server asked to be told when it is next connected to. All of it goes out marked as persisted.
using SpdySettingsForServer = std::map<SpdySettingsId, uint32_t>;

/// What is remembered of servers while the process lives: what they speak, by which other ways they can be reached and which of those are
/// broken. Lives on the network thread; others hold it weakly.
class HttpServerProperties {
public:
    /// Hosts with the same canonical suffix (".cdn.example") are one family: what one of them offers, all do.
    explicit HttpServerProperties(std::vector<std::string> canonical_suffixes = {}) : canonical_suffixes_(std::move(canonical_suffixes)) {}

    /// Broken marks stay, and which servers need HTTP/1.1.
    void ClearAll();

    // What a server speaks. Pairs without a host are passed over.
    bool IsSpdyServer(const HostPortPair& server);
    void SetSpdyServer(const HostPortPair& server, bool is_spdy_server);
    bool CanPrioritizeRequests(const HostPortPair& server);
    bool NeedsHttp11(const HostPortPair& server) const { return !server.host.empty() && http11_servers_.contains(server); }
    void MarkNeedsHttp11(const HostPortPair& server);
    void RestrictToHttp11IfNeeded(const HostPortPair& server, SSLSettings& settings) const;

    // Other ways to an origin.
    using AlternativeServices = std::vector<AlternativeServiceEntry>;
    using AlternativeServicesByOrigin = RecentlyUsedCache<HostPortPair, AlternativeServices>;
    /// Those that are probable enough, with their hosts. The origin's own may be broken, those of its family aren't.
    std::vector<AlternativeService> FindAlternativeServices(const HostPortPair& origin);
    // True when that changes something.
    bool SetOneAlternativeService(const HostPortPair& origin, const AlternativeService& service, double probability) {
        return ReplaceAlternativeServices(origin, {{service, probability}});
    }
    bool ReplaceAlternativeServices(const HostPortPair& origin, AlternativeServices services);
    void ClearAlternativeServicesOf(const HostPortPair& origin);
    const AlternativeServicesByOrigin& AlternativeServiceTable() const { return alternative_services_; }
    ArrayValue DescribeAlternativeServices() const;
    void SetProbabilityThreshold(double threshold) { probability_threshold_ = threshold; }

    // A service that failed isn't used for five minutes, and twice as long each time until it is confirmed. Their hosts are named.
    void MarkAlternativeBroken(const AlternativeService& service);
    void MarkAlternativeRecentlyBroken(const AlternativeService& service) { recently_broken_.emplace(service, 1); }
    bool IsAlternativeBroken(const AlternativeService& service) const { return broken_.Find(service) != broken_.end(); }
    bool WasAlternativeRecentlyBroken(const AlternativeService& service) const;
    void ConfirmAlternative(const AlternativeService& service);

    const SpdySettingsForServer& FindSpdySettings(const HostPortPair& server);
    /// False, and nothing is stored, unless the server has asked for it.
    bool RememberSpdySetting(const HostPortPair& server, SpdySettingsId id, SpdySettingsFlags flags, uint32_t value);
    void ForgetSpdySettings(const HostPortPair& server) { spdy_settings_.EraseKey(server); }
    void ForgetAllSpdySettings() { spdy_settings_.Clear(); }
    const RecentlyUsedCache<HostPortPair, SpdySettingsForServer>& SpdySettingsTable() const { return spdy_settings_; }

    /// The phone's own address when QUIC was last used; false when it wasn't, or didn't work.
    bool LastQuicAddress(IPAddressNumber& address) const;
    void RecordQuicUse(bool is_used, const IPAddressNumber& address) { last_quic_address_ = is_used ? address : IPAddressNumber(); }

    void StoreNetworkStats(const HostPortPair& server, const ServerNetworkStats& stats) { network_stats_.Put(server, stats); }
    const ServerNetworkStats* FindNetworkStats(const HostPortPair& server);  // or null
    const RecentlyUsedCache<HostPortPair, ServerNetworkStats>& NetworkStatsTable() const { return network_stats_; }

private:
    struct ServiceHash {
        size_t operator()(const AlternativeService& service) const {
            return TextHash()(service.host) * 31 + size_t(service.port) * 7 + size_t(service.protocol);
        }
    };
    using CanonicalKey = HostPortPair;  // of a suffix and a port

    std::optional<CanonicalKey> CanonicalKeyOf(const HostPortPair& origin) const;
    const HostPortPair* FindCanonicalOrigin(const HostPortPair& origin) const;  // or null
    void DropCanonicalOrigin(const HostPortPair& origin);
    bool HasUsableAlternatives(const HostPortPair& origin);
    void ScheduleBrokenAlternateProtocolMappingsExpiration();
    void ExpireBrokenAlternatives();

    template <class Value>
    using ByServer = RecentlyUsedCache<HostPortPair, Value>;
    ByServer<bool> spdy_servers_{0};
    std::set<HostPortPair> http11_servers_;
    AlternativeServicesByOrigin alternative_services_{0};
    LinkedHashMap<AlternativeService, TimeTicks, ServiceHash> broken_;  // until then
    std::map<AlternativeService, int32_t> recently_broken_;             // how often
    IPAddressNumber last_quic_address_;
    ByServer<SpdySettingsForServer> spdy_settings_{0};
    ByServer<ServerNetworkStats> network_stats_{0};
    std::map<CanonicalKey, HostPortPair> canonical_origins_;  // whose services stand for their family
    const std::vector<std::string> canonical_suffixes_;
    double probability_threshold_ = 1;
    OneShotTimer expiry_timer_;
};

}  // namespace net
