#pragma once
#include <functional>
#include <optional>
#include <string>

#include "platform/dispatch/process.h"

namespace dulm {

enum SCNetworkReachabilityFlags : uint32_t {
    kSCNetworkReachabilityFlagsReachable = 2,
    kSCNetworkReachabilityFlagsConnectionRequired = 4,
    kSCNetworkReachabilityFlagsConnectionOnTraffic = 8,
    kSCNetworkReachabilityFlagsInterventionRequired = 16,
    kSCNetworkReachabilityFlagsConnectionOnDemand = 32,
    kSCNetworkReachabilityFlagsIsDirect = 0x20000,
    kSCNetworkReachabilityFlagsIsWWAN = 0x40000,
};

/// What lies between the phone and others: this machine's routes, or whatever a test says. A simulated phone reaches everybody
/// until somebody says otherwise. May be asked on any thread.
class PhoneNetwork : public NSObject {
public:
    static PhoneNetwork& current() { return shared<PhoneNetwork>(); }
    PhoneNetwork();
    ~PhoneNetwork() override;

    /// The flags of the way to a host, none when they can't be told. An empty host is the network in general, and so is every
    /// name: it isn't looked up. But one that `NetworkSettings` leads elsewhere, to this machine, needs no network.
    std::optional<uint32_t> flags(const std::string& host);
    /// In place of the machine's routes, from now on; whoever watches hears of it. The same flags again are another network.
    void setFlags(std::optional<uint32_t> flags);

    /// Calls the watcher on the main thread, soon for a first time and then whenever the flags have changed or the phone has left a
    /// network, which ends its connections there, until the owner is gone or stops watching. False when the machine doesn't tell of
    /// changes.
    using Watcher = std::function<void(uint32_t flags)>;
    bool watch(const std::shared_ptr<NSObject>& owner, std::string host, Watcher watcher);
    void unwatch(const NSObject* owner);
    /// Calls on the main thread each time that the phone comes into another network or leaves one, until the owner is gone.
    void whenNetworkChanges(const std::shared_ptr<NSObject>& owner, const Job& changed);
    /// Whether a connected or connecting socket belongs to a network that the phone has left: no answer finds its way back any more.
    static bool hasLeftNetworkOf(int socket);

private:
    struct Way {
        std::optional<uint32_t> flags;
        std::string v4, v6;  // this machine's own networks on it

        static Way ofThisMachine(const std::string& host);
        bool operator==(const Way&) const = default;
        bool hasMoreThan(const Way& other) const { return (!v4.empty() && v4 != other.v4) || (!v6.empty() && v6 != other.v6); }
        bool hasLeft(const Way& before) const { return flags != before.flags || before.hasMoreThan(*this); }
    };
    struct Watch {
        std::weak_ptr<NSObject> owner;
        std::string host;
        std::shared_ptr<Watcher> watcher;
        bool hearsOfArrivals = false;  // of a new network's two versions of addresses, one comes later
        Way told{};
    };
    bool add(Watch watch);
    Way way(const std::string& host);
    void tellWhenCalm();
    void tellOfChanges();
    bool listen();

    Lock lock_;
    bool isScripted_;
    Way scripted_;
    int scriptedNetworks_ = 0;
    std::vector<std::shared_ptr<Watch>> watches_;
    int socket_ = -1;  // on which the machine tells that routes have changed
    std::shared_ptr<DescriptorWatch> changes_;
    Way lastSeen_;
    std::shared_ptr<Timer> soon_;  // when it tells of that
    Way lastNetwork_;              // stays when a part of it is gone, which may come back
};

}  // namespace dulm
