#pragma once
#include <memory>

#include "net/dns/dns_config.h"
#include "net/runtime/process_instance.h"
#include "net/runtime/threading/thread_safe_observer_list.h"

namespace net {

class URLRequest;

enum ConnectionType : int32_t {
    CONNECTION_UNKNOWN,  // counts as online
    CONNECTION_ETHERNET,
    CONNECTION_WIFI,
    CONNECTION_2G,
    CONNECTION_3G,
    CONNECTION_4G,
    CONNECTION_NONE,
    CONNECTION_BLUETOOTH,
};

class IPAddressObserver {
public:
    virtual ~IPAddressObserver() = default;
    virtual void OnIPAddressChanged() = 0;  // or may have: connections and cached answers are of no more use
};

class ConnectionTypeObserver {
public:
    virtual ~ConnectionTypeObserver() = default;
    virtual void OnConnectionTypeChanged(ConnectionType type) = 0;
};

class DNSObserver {
public:
    virtual ~DNSObserver() = default;
    virtual void OnDNSChanged() = 0;
    virtual void OnInitialDNSConfigRead() {}  // no change: what was looked up still holds
};

class NetworkChangeObserver {
public:
    virtual ~NetworkChangeObserver() = default;
    /// Once a burst of changes has calmed down. CONNECTION_NONE always comes first, so that one tears down before one builds up.
    virtual void OnNetworkChanged(ConnectionType type) = 0;
};

/// Tells the stack when the network changes. A process has one, made on a thread with a message loop, and it outlives the threads that
/// ask it. The static operations are for any thread, and do without one. An observer is called later, on the thread where it began to
/// watch, which needs a message loop; it stops watching there, too.
class NetworkChangeNotifier {
public:
    /// The one that watches the phone. Tests have testing/scripted_network_change_notifier.h.
    static std::unique_ptr<NetworkChangeNotifier> Create();
    virtual ~NetworkChangeNotifier();

    virtual ConnectionType GetCurrentConnectionType() const = 0;
    virtual double GetCurrentMaxBandwidth() const;  // none, or without a known limit

    /// Right after the start, it waits until the type is known.
    static ConnectionType GetConnectionType();
    static bool IsOffline() { return GetConnectionType() == CONNECTION_NONE; }
    static const char* ConnectionTypeToString(ConnectionType type);

    static DnsConfig GetDnsConfig();
    static void SetDnsConfig(const DnsConfig& config);
    static void SetInitialDnsConfig(const DnsConfig& config);

    /// Requests tell of each read from the network. Nothing in this application listens.
    static void NotifyDataReceived(const URLRequest&, int /* byte_count */) {}

    static void WatchIPAddressChanges(IPAddressObserver* observer);
    static void UnwatchIPAddressChanges(IPAddressObserver* observer);
    static void WatchDNSChanges(DNSObserver* observer);
    static void UnwatchDNSChanges(DNSObserver* observer);
    static void WatchNetworkChanges(NetworkChangeObserver* observer);
    static void UnwatchNetworkChanges(NetworkChangeObserver* observer);

protected:
    /// How long it has to be calm before NetworkChangeObservers hear of a change; "offline" is what they were told last.
    struct NetworkChangeCalculatorParams {
        Duration ip_address_offline_delay, ip_address_online_delay, connection_type_offline_delay, connection_type_online_delay;
    };
    explicit NetworkChangeNotifier(const NetworkChangeCalculatorParams& params = {});

    // From any thread.
    void NotifyObserversOfIPAddressChange();
    void NotifyObserversOfConnectionTypeChange();

private:
    class NetworkChangeCalculator;
    template <class Observer>
    using Observers = std::shared_ptr<ThreadSafeObserverList<Observer>>;
    static NetworkChangeNotifier* Get() { return ProcessInstance<NetworkChangeNotifier>::Get(); }
    static void StoreDnsConfig(const DnsConfig& config, void (DNSObserver::*tell)());
    void NotifyObserversOfNetworkChange(ConnectionType type);

    const Observers<IPAddressObserver> ip_address_observers_;
    const Observers<ConnectionTypeObserver> connection_type_observers_;
    const Observers<DNSObserver> dns_observers_;
    const Observers<NetworkChangeObserver> network_change_observers_;
    Lock dns_config_lock_;
    DnsConfig dns_config_;
    const ProcessInstance<NetworkChangeNotifier> instance_{this};
    const std::unique_ptr<NetworkChangeCalculator> calculator_;
};

}  // namespace net
