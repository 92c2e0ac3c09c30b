/*
 * Carries news of the network to the observers of four kinds of event. Changes of address,
 * connection type and DNS configuration go straight to their own lists. The calculator listens to
 * the first two and turns a burst of them into one announcement for the fourth list, once its
 * timer has run out undisturbed. The static functions look up the notifier of the process and do
 * without if there is none.
 */
#include "net/dns/network_change_notifier.h"

#include <limits>

#include "net/runtime/timer.h"

namespace net {

template <class Observer>
static auto MakeChangeObserverList() {
    return std::make_shared<ThreadSafeObserverList<Observer>>(ObserverList<Observer>::kExistingOnly);
}

/// Makes one announcement of a burst of changes. Lives on the thread that made the notifier.
class NetworkChangeNotifier::NetworkChangeCalculator : private IPAddressObserver, private ConnectionTypeObserver {
public:
    NetworkChangeCalculator(NetworkChangeNotifier& notifier, const NetworkChangeCalculatorParams& params)
        : notifier_(notifier), params_(params) {
        notifier_.connection_type_observers_->AddObserver(this);
        notifier_.ip_address_observers_->AddObserver(this);
    }
    ~NetworkChangeCalculator() override {
        notifier_.connection_type_observers_->RemoveObserver(this);
        notifier_.ip_address_observers_->RemoveObserver(this);
    }

private:
    void OnIPAddressChanged() override { NotifyAfter(params_.ip_address_offline_delay, params_.ip_address_online_delay); }

    void OnConnectionTypeChanged(ConnectionType type) override {
        // Kept after the announcement too, so a later change of address alone announces the last
        // type told.
        pending_type_ = type;
        NotifyAfter(params_.connection_type_offline_delay, params_.connection_type_online_delay);
    }

    void NotifyAfter(Duration offline_delay, Duration online_delay) {
        // Each change starts the timer afresh, with the delay that belongs to the latest one.
        // Before the first announcement the state counts as offline.
        timer_.Start(announced_type_.value_or(CONNECTION_NONE) == CONNECTION_NONE ? offline_delay : online_delay, [this] { Notify(); });
    }

    void Notify() {
        // Where only the address has changed since the start, nobody has told the type.
        const ConnectionType type = pending_type_ ? *pending_type_ : notifier_.GetCurrentConnectionType();
        // Offline twice in a row is told once. An empty announced_type_ doesn't equal
        // CONNECTION_NONE, so starting offline is still announced.
        if (announced_type_ == CONNECTION_NONE && type == CONNECTION_NONE) return;
        announced_type_ = type;
        // A move from Wi-Fi to 4G gives CONNECTION_NONE, then CONNECTION_4G. A new address on the
        // same Wi-Fi gives CONNECTION_NONE, then CONNECTION_WIFI.
        if (type != CONNECTION_NONE) notifier_.NotifyObserversOfNetworkChange(CONNECTION_NONE);
        notifier_.NotifyObserversOfNetworkChange(type);
    }

    NetworkChangeNotifier& notifier_;
    const NetworkChangeCalculatorParams params_;
    std::optional<ConnectionType> announced_type_, pending_type_;
    OneShotTimer timer_;
};

// The calculator registers with two of the lists as it is made. It is the last member of the
// class, so they exist by then and outlive it, which its destructor needs to unregister.
NetworkChangeNotifier::NetworkChangeNotifier(const NetworkChangeCalculatorParams& params)
    : ip_address_observers_(MakeChangeObserverList<IPAddressObserver>()),
      connection_type_observers_(MakeChangeObserverList<ConnectionTypeObserver>()),
      dns_observers_(MakeChangeObserverList<DNSObserver>()),
      network_change_observers_(MakeChangeObserverList<NetworkChangeObserver>()),
      calculator_(std::make_unique<NetworkChangeCalculator>(*this, params)) {}

// Defined here because destroying the calculator takes its complete type, which the header doesn't
// have.
NetworkChangeNotifier::~NetworkChangeNotifier() = default;

double NetworkChangeNotifier::GetCurrentMaxBandwidth() const {
    return GetCurrentConnectionType() == CONNECTION_NONE ? 0.0 : std::numeric_limits<double>::infinity();
}

ConnectionType NetworkChangeNotifier::GetConnectionType() {
    const NetworkChangeNotifier* notifier = Get();
    return notifier ? notifier->GetCurrentConnectionType() : CONNECTION_UNKNOWN;
}

const char* NetworkChangeNotifier::ConnectionTypeToString(ConnectionType type) {
    // The position is the enumerator's value, so both lists have to change together. A negative
    // value becomes huge as a size_t and is caught with those too large.
    constexpr const char* names[] = {"CONNECTION_UNKNOWN", "CONNECTION_ETHERNET", "CONNECTION_WIFI", "CONNECTION_2G",
                                     "CONNECTION_3G",      "CONNECTION_4G",       "CONNECTION_NONE", "CONNECTION_BLUETOOTH"};
    return size_t(type) < std::size(names) ? names[type] : "CONNECTION_INVALID";
}

DnsConfig NetworkChangeNotifier::GetDnsConfig() {
    NetworkChangeNotifier* notifier = Get();
    if (!notifier) return {};
    AutoLock guard(notifier->dns_config_lock_);
    return notifier->dns_config_;
}

void NetworkChangeNotifier::SetDnsConfig(const DnsConfig& config) { StoreDnsConfig(config, &DNSObserver::OnDNSChanged); }
void NetworkChangeNotifier::SetInitialDnsConfig(const DnsConfig& config) { StoreDnsConfig(config, &DNSObserver::OnInitialDNSConfigRead); }

void NetworkChangeNotifier::StoreDnsConfig(const DnsConfig& config, void (DNSObserver::*tell)()) {
    NetworkChangeNotifier* notifier = Get();
    if (!notifier) return;
    {
        // Stored before anyone is told, so an observer that then calls GetDnsConfig finds this
        // configuration or a later one.
        AutoLock guard(notifier->dns_config_lock_);
        notifier->dns_config_ = config;
    }
    notifier->dns_observers_->NotifyObservers(tell);
}

void NetworkChangeNotifier::WatchIPAddressChanges(IPAddressObserver* observer) {
    // Without a notifier the wish to watch is lost; one made afterwards knows nothing of the
    // observer.
    if (auto* notifier = Get()) notifier->ip_address_observers_->AddObserver(observer);
}
void NetworkChangeNotifier::UnwatchIPAddressChanges(IPAddressObserver* observer) {
    if (auto* notifier = Get()) notifier->ip_address_observers_->RemoveObserver(observer);
}
void NetworkChangeNotifier::WatchDNSChanges(DNSObserver* observer) {
    if (auto* notifier = Get()) notifier->dns_observers_->AddObserver(observer);
}
void NetworkChangeNotifier::UnwatchDNSChanges(DNSObserver* observer) {
    if (auto* notifier = Get()) notifier->dns_observers_->RemoveObserver(observer);
}
void NetworkChangeNotifier::WatchNetworkChanges(NetworkChangeObserver* observer) {
    if (auto* notifier = Get()) notifier->network_change_observers_->AddObserver(observer);
}
void NetworkChangeNotifier::UnwatchNetworkChanges(NetworkChangeObserver* observer) {
    if (auto* notifier = Get()) notifier->network_change_observers_->RemoveObserver(observer);
}

void NetworkChangeNotifier::NotifyObserversOfIPAddressChange() {
    ip_address_observers_->NotifyObservers(&IPAddressObserver::OnIPAddressChanged);
}

void NetworkChangeNotifier::NotifyObserversOfConnectionTypeChange() {
    // The type is read now and travels with the notice, so an observer called later gets the type
    // of this moment even if it has changed again.
    connection_type_observers_->NotifyObservers(&ConnectionTypeObserver::OnConnectionTypeChanged, GetCurrentConnectionType());
}

void NetworkChangeNotifier::NotifyObserversOfNetworkChange(ConnectionType type) {
    network_change_observers_->NotifyObservers(&NetworkChangeObserver::OnNetworkChanged, type);
}

}  // namespace net
