// The notifier that watches the phone: the reachability of the network on one thread, the resolver's configuration on another.

#include "net/dns/dns_config_service_posix.h"
#include "net/dns/network_change_notifier.h"
#include "net/runtime/threading/thread.h"
#include "platform/system/network.h"

namespace net {
namespace {

using namespace std::chrono_literals;

constexpr Duration kReachabilityWatchDelay = 1s;

ConnectionType CalculateConnectionType(uint32_t flags) {
    if (!(flags & dulm::kSCNetworkReachabilityFlagsReachable) || (flags & dulm::kSCNetworkReachabilityFlagsConnectionRequired))
        return CONNECTION_NONE;
    return flags & dulm::kSCNetworkReachabilityFlagsIsWWAN ? CONNECTION_3G : CONNECTION_WIFI;
}

class DnsConfigServiceThread : public Thread {
public:
    DnsConfigServiceThread() : Thread("DnsConfigService") {}
    ~DnsConfigServiceThread() override { Stop(); }

private:
    void Init() override {
        service_ = std::make_unique<DnsConfigServicePosix>();
        service_->Start([this](const DnsConfig& config) { PassOn(config); });
    }
    void CleanUp() override { service_.reset(); }

    /// The first readings come while the first lookups run, which a change would fail.
    void PassOn(const DnsConfig& config) const {
        if (service_->has_noticed_change())
            NetworkChangeNotifier::SetDnsConfig(config);
        else
            NetworkChangeNotifier::SetInitialDnsConfig(config);
    }

    std::unique_ptr<DnsConfigService> service_;
};

class NetworkChangeNotifierMac final : public NetworkChangeNotifier {
public:
    NetworkChangeNotifierMac() : NetworkChangeNotifier({500ms, 500ms, 1000ms, 500ms}) {
        if (watcher_thread_.StartWithSettings({MessageLoop::kLoopUI})) {
            watcher_thread_.task_runner()->PostTask([this] { SetInitialConnectionType(); });
            watcher_thread_.task_runner()->PostDelayedTask([this] { StartReachabilityNotifications(); }, kReachabilityWatchDelay);
        } else {
            type_is_known_.Signal();  // nobody will ever know better
        }
        // What a seed does must not depend on this machine's files.
        if (!dulm::Process::current().engine.simulated()) dns_thread_.StartWithSettings({MessageLoop::kLoopIO});
    }
    ~NetworkChangeNotifierMac() override { watcher_thread_.Stop(); }

    ConnectionType GetCurrentConnectionType() const override {
        type_is_known_.Wait();
        return type_;
    }

private:
    struct WatchOwner : dulm::NSObject {};

    // All on the watcher's thread.

    void SetInitialConnectionType() {
        flags_ = dulm::PhoneNetwork::current().flags("");
        if (flags_)
            type_ = CalculateConnectionType(*flags_);
        else
            LogError("Could not get initial network connection type,assuming online.");
        type_is_known_.Signal();
    }

    void StartReachabilityNotifications() {
        const auto pass_on = [this, runner = GetCurrentThreadTaskRunner()](uint32_t flags) {
            runner->PostTask([this, flags] { ReachabilityCallback(flags); });
        };
        if (!dulm::PhoneNetwork::current().watch(watch_owner_, "", pass_on)) LogError("Could not set network reachability callback");
    }

    void ReachabilityCallback(uint32_t flags) {
        const bool is_first = !std::exchange(has_heard_, true);
        if (std::exchange(flags_, flags) == flags && is_first) return;  // the platform begins by telling how things stand
        const ConnectionType type = CalculateConnectionType(flags);
        if (type_.exchange(type) != type) NotifyObserversOfConnectionTypeChange();
        NotifyObserversOfIPAddressChange();  // a phone doesn't tell of addresses, so any change may be one
    }

    std::atomic<ConnectionType> type_ = CONNECTION_UNKNOWN;
    mutable SignalEvent type_is_known_{SignalEvent::kManual};
    std::optional<uint32_t> flags_;
    bool has_heard_ = false;
    const std::shared_ptr<WatchOwner> watch_owner_ = dulm::make<WatchOwner>();
    Thread watcher_thread_{"NetworkConfigWatcher"};
    DnsConfigServiceThread dns_thread_;
};

}  // namespace

std::unique_ptr<NetworkChangeNotifier> NetworkChangeNotifier::Create() { return std::make_unique<NetworkChangeNotifierMac>(); }

}  // namespace net
