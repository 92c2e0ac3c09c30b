/*
 * Resolves a host name and opens a TCP connection to one of its addresses, racing a second socket
 * against the first when IPv6 is slow. ConnectInternal starts the resolver, DoResolveHostComplete
 * takes its answer, and DoTransportConnect begins to connect. A step that finishes at once gives
 * its result by return value, while one that was pending reports through
 * NotifyDelegateOfCompletion. Both sockets of a race end in EndRace, which hands on the winner.
 * The steps fill connect_timing_ as they go, and RecordDurations relies on it once a socket is
 * connected.
 */
#include "net/socket/tcp/transport_connect_job.h"

#include <algorithm>

#include "net/runtime/metrics/histogram_site.h"
#include "net/socket/pool/client_socket_handle.h"
#include "platform/dispatch/process.h"

namespace net {

namespace {

HistogramSite ConnectLatencySite(const char* name) {
    return HistogramSite::Times(name, std::chrono::milliseconds(1), std::chrono::minutes(10), 100);
}

const HistogramSite kResolveAndConnectLatency = ConnectLatencySite("Net.DNS_Resolution_And_TCP_Connection_Latency2");
const HistogramSite kConnectLatency = ConnectLatencySite("Net.TCP_Connection_Latency");
const HistogramSite kLatencyIPv4WinsRace = ConnectLatencySite("Net.TCP_Connection_Latency_IPv4_Wins_Race");
const HistogramSite kLatencyIPv4NoRace = ConnectLatencySite("Net.TCP_Connection_Latency_IPv4_No_Race");
const HistogramSite kLatencyIPv6Raceable = ConnectLatencySite("Net.TCP_Connection_Latency_IPv6_Raceable");
const HistogramSite kLatencyIPv6Solo = ConnectLatencySite("Net.TCP_Connection_Latency_IPv6_Solo");
const HistogramSite kLatencyWithin10ms = ConnectLatencySite("Net.TCP_Connection_Latency_Interval_LessThanOrEqual_10ms");
const HistogramSite kLatencyWithin20ms = ConnectLatencySite("Net.TCP_Connection_Latency_Interval_LessThanOrEqual_20ms");
const HistogramSite kLatencyAfter20ms = ConnectLatencySite("Net.TCP_Connection_Latency_Interval_GreaterThan_20ms");

// Both bounds belong to the lower group: 10 ms counts as within 10, 11 and 20 as within 20, and 21
// as after. The Duration::Max() of a first connect lands in the last group.
const HistogramSite& LatencySiteForInterval(Duration since_last_connect) {
    if (since_last_connect.InMilliseconds() <= 10) return kLatencyWithin10ms;
    return since_last_connect.InMilliseconds() <= 20 ? kLatencyWithin20ms : kLatencyAfter20ms;
}

/// Of all threads.
class LastTransportConnect : public dulm::NSObject {
public:
    /// Gives the time since the one before.
    Duration IsNow() {
        const TimeTicks now = TimeTicks::Now();
        // One atomic exchange reads the old time and stores the new one, so two threads that
        // connect together can't both measure from the same predecessor.
        const TimeTicks before = time_.exchange(now);
        return before.IsNull() ? Duration::Max() : now - before;
    }

private:
    std::atomic<TimeTicks> time_{TimeTicks()};
};

}  // namespace

TransportConnectJobCore::TransportConnectJobCore(Order order, std::shared_ptr<const TransportSocketParams> params,
                                                 const TransportServices& services)
    : ConnectJob(std::move(order), services.net_log),
      params_(std::move(params)),
      client_socket_factory_(services.client_socket_factory),
      resolver_(services.host_resolver) {}

int TransportConnectJobCore::ConnectInternal() {
    connect_timing_.dns_start = TimeTicks::Now();
    // Runs only if the resolver was pending. A result that is known by then must be announced
    // here, as ConnectInternal has long returned; if the connect is pending in turn, its own
    // callback announces it.
    const auto resolved = [this](int result) {
        result = DoResolveHostComplete(result);
        if (result != ERR_IO_PENDING) NotifyDelegateOfCompletion(result);
    };
    resolve_result_ = resolver_.Resolve(params_->destination, priority(), &addresses_, resolved, net_log());
    return resolve_result_ == ERR_IO_PENDING ? ERR_IO_PENDING : DoResolveHostComplete(resolve_result_);
}

int TransportConnectJobCore::DoResolveHostComplete(int result) {
    // Kept before the callback can change `result`, so that GetAdditionalErrorState lists a
    // failure of the resolver but not a refusal by host_resolution_callback.
    resolve_result_ = result;
    connect_timing_.dns_end = TimeTicks::Now();
    // Connecting is timed from the end of the lookup, so the time spent in
    // host_resolution_callback counts towards it.
    connect_timing_.connect_start = connect_timing_.dns_end;
    if (result == OK && params_->host_resolution_callback) result = params_->host_resolution_callback(addresses_, net_log());
    return result == OK ? DoTransportConnect() : result;
}

std::unique_ptr<ByteStreamSocket> TransportConnectJobCore::CreateSocket(const AddressList& addresses) const {
    return client_socket_factory_->CreateTransportClientSocket(addresses, net_log().net_log(), net_log().source());
}

bool TransportConnectJobCore::HasAddressOf(AddressFamily family) const {
    return std::any_of(addresses_.begin(), addresses_.end(), [family](const IPAndPort& one) { return one.Family() == family; });
}

// Needs dns_start and connect_start to be set. `after_ipv6` matters for an IPv4 winner alone; an
// IPv6 winner is sorted by whether the list had an IPv4 address that could have raced it.
Duration TransportConnectJobCore::RecordDurations(AddressFamily winner, bool after_ipv6) const {
    const TimeTicks now = TimeTicks::Now();
    const Duration connect_time = now - connect_timing_.connect_start;
    kResolveAndConnectLatency.AddTime(now - connect_timing_.dns_start);
    kConnectLatency.AddTime(connect_time);
    if (winner == FAMILY_IPV4)
        (after_ipv6 ? kLatencyIPv4WinsRace : kLatencyIPv4NoRace).AddTime(connect_time);
    else
        (HasAddressOf(FAMILY_IPV4) ? kLatencyIPv6Raceable : kLatencyIPv6Solo).AddTime(connect_time);
    return connect_time;
}

// The race

int TransportConnectJob::DoTransportConnect() {
    // Taken when the connect starts, not when it ends, because the histogram groups connects by
    // the gap between their starts.
    since_last_connect_ = dulm::shared<LastTransportConnect>().IsNow();
    transport_socket_ = CreateSocket(addresses());
    // HasAddressOf comes first, so front() isn't reached with an empty list. A list that begins
    // with IPv4 gets no second socket.
    const bool may_race = HasAddressOf(FAMILY_IPV4) && addresses().front().Family() == FAMILY_IPV6;
    // With fast open a connect is done at once, and would win every race.
    if (!may_race && params().combine_connect_and_write) transport_socket_->EnableTCPFastOpenIfSupported();

    const int result = transport_socket_->Connect([this](int result) { NotifyDelegateOfCompletion(DoTransportConnectComplete(result)); });
    if (result != ERR_IO_PENDING) return DoTransportConnectComplete(result);
    // Started only while the first connect is pending. DoIPv6FallbackTransportConnect relies on
    // `may_race` for finding an IPv4 address.
    if (may_race) fallback_timer_.Start(kIPv6FallbackDelay, [this] { DoIPv6FallbackTransportConnect(); });
    return ERR_IO_PENDING;
}

int TransportConnectJob::DoTransportConnectComplete(int result) {
    // Must come before EndRace, where connection_attempts_ and the sockets are settled. `false`
    // says that the first socket won, without the fallback.
    if (result == OK) LatencySiteForInterval(since_last_connect_).AddTime(RecordDurations(addresses().front().Family(), false));
    EndRace(result, transport_socket_);
    return result;
}

void TransportConnectJob::DoIPv6FallbackTransportConnect() {
    AddressList rotated = addresses();
    const auto first_ipv4 = std::find_if(rotated.begin(), rotated.end(), [](const IPAndPort& one) { return one.Family() == FAMILY_IPV4; });
    // Moves the first IPv4 address to the front and keeps the cyclic order: [v6a, v6b, v4a, v4b]
    // becomes [v4a, v4b, v6a, v6b]. The IPv6 addresses stay in the list as later choices.
    std::rotate(rotated.begin(), first_ipv4, rotated.end());
    fallback_socket_ = CreateSocket(rotated);
    fallback_connect_start_ = TimeTicks::Now();
    const int result = fallback_socket_->Connect([this](int result) { DoIPv6FallbackTransportConnectComplete(result); });
    // DoTransportConnect has already returned ERR_IO_PENDING, so even a result that is known at
    // once goes out through the delegate.
    if (result != ERR_IO_PENDING) DoIPv6FallbackTransportConnectComplete(result);
}

void TransportConnectJob::DoIPv6FallbackTransportConnectComplete(int result) {
    if (result == OK) {
        // Measures the winner from its own start. If the lookup ended at 0 ms, the fallback began
        // at 300 and connected at 340, the connect time is 40 ms, not 340; the time that includes
        // the lookup still runs from dns_start.
        connect_timing_.connect_start = fallback_connect_start_;
        RecordDurations(FAMILY_IPV4, true);
    }
    // Before the delegate is told, since EndRace is what sets the socket.
    EndRace(result, fallback_socket_);
    NotifyDelegateOfCompletion(result);
}

/// What both sockets have tried in vain goes with the winner, or stays for the handle.
void TransportConnectJob::EndRace(int result, std::unique_ptr<ByteStreamSocket>& first) {
    // Otherwise a first socket that is done within the delay would still be followed by a
    // fallback.
    fallback_timer_.Stop();
    // Moved out before the loop, which leaves its place null, so the loop finds just the losers.
    // On failure nothing is moved and both sockets count as losers.
    auto winner = result == OK ? std::move(first) : nullptr;
    // Each loser is destroyed at the end of its turn, even if it is still connecting, so its
    // attempts are copied out first.
    for (auto* place : {&fallback_socket_, &transport_socket_})
        if (const auto loser = std::move(*place))
            for (const ConnectionAttempt& attempt : loser->GetConnectionAttempts()) connection_attempts_.push_back(attempt);
    if (!winner) return;
    winner->AddConnectionAttempts(connection_attempts_);
    SetSocket(std::move(winner));
}

LoadState TransportConnectJob::GetLoadState() const {
    // The lookup is checked first, as there is no socket during it. Once EndRace has emptied both
    // places the state is IDLE again.
    if (resolve_result() == ERR_IO_PENDING) return LoadState::RESOLVING_HOST;
    return transport_socket_ ? LoadState::CONNECTING : LoadState::IDLE;
}

void TransportConnectJob::GetAdditionalErrorState(ClientSocketHandle& handle) {
    // Works on a copy, so that asking twice doesn't add the resolver's error twice. That error has
    // no address to go with it and gets an empty one.
    ConnectionAttempts attempts = connection_attempts_;
    if (resolve_result() != OK && resolve_result() != ERR_IO_PENDING) attempts.push_back({IPAndPort(), resolve_result()});
    handle.set_connection_attempts(std::move(attempts));
}

}  // namespace net
