#include "platform/system/network.h"

#include <arpa/inet.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>

#include "platform/system/network_settings.h"

namespace dulm {

constexpr uint16_t portOfServices = 443;
constexpr Duration untilNamesAreFound = 300ms;  // a new network's name server is known a moment after the way there
constexpr Duration untilOlderAddressCame = 4s;  // mostly one to three seconds after the newer, and only then the name server

PhoneNetwork::PhoneNetwork() : isScripted_(Process::current().engine.simulated()), scripted_{kSCNetworkReachabilityFlagsReachable, "0"} {}

PhoneNetwork::~PhoneNetwork() {
    if (changes_) changes_->invalidate();
    if (socket_ >= 0) ::close(socket_);
}

static std::string networkOf(const sockaddr_in& own) { return {reinterpret_cast<const char*>(&own.sin_addr), sizeof own.sin_addr}; }
/// Without the half that a machine chooses anew from time to time. Empty for its addresses on the link or in the house alone, which it
/// shows for a moment, until it knows that it is the only one with the other.
static std::string networkOf(const sockaddr_in6& own) {
    const bool isOfThisHouse = (own.sin6_addr.s6_addr[0] & 0xfe) == 0xfc;
    const bool isOnlyHere = isOfThisHouse || IN6_IS_ADDR_LINKLOCAL(&own.sin6_addr) || IN6_IS_ADDR_LOOPBACK(&own.sin6_addr);
    return isOnlyHere ? "" : std::string(reinterpret_cast<const char*>(&own.sin6_addr), 8);
}

/// Empty without a route there: a datagram socket looks for one when it is connected, and sends nothing.
template <class Address>
static std::string ownNetworkTowards(Address address) {
    const int socket = ::socket(reinterpret_cast<sockaddr&>(address).sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (socket < 0) return "";
    socklen_t size = sizeof address;
    const bool connected = ::connect(socket, reinterpret_cast<sockaddr*>(&address), size) == 0 &&
                           ::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size) == 0;
    ::close(socket);
    return connected ? networkOf(address) : "";
}

template <class Address>
static bool goesFromElsewhereNow(int socket, bool isGoneForGood) {
    Address own{}, other{};
    socklen_t ownSize = sizeof own, otherSize = sizeof other;
    if (::getsockname(socket, reinterpret_cast<sockaddr*>(&own), &ownSize) != 0 ||
        ::getsockopt(socket, SOL_SOCKET, SO_PEERNAME, &other, &otherSize) != 0)  // it knows also whom a socket is still connecting to
        return false;
    const std::string before = networkOf(own), now = ownNetworkTowards(other);
    return now.empty() ? isGoneForGood && !before.empty() : now != before;
}

/// While there is no way with one version of addresses, the old one may come back; but not in a network where the other's are new.
bool PhoneNetwork::hasLeftNetworkOf(int socket) {
    int family = 0;
    socklen_t size = sizeof family;
    ::getsockopt(socket, SOL_SOCKET, SO_DOMAIN, &family, &size);
    std::unique_lock guard(current().lock_);
    const Way last = current().lastNetwork_;
    guard.unlock();
    if (family == AF_INET) return goesFromElsewhereNow<sockaddr_in>(socket, last.v4.empty() && !last.v6.empty());
    return family == AF_INET6 && goesFromElsewhereNow<sockaddr_in6>(socket, last.v6.empty() && !last.v4.empty());
}

PhoneNetwork::Way PhoneNetwork::Way::ofThisMachine(const std::string& host) {
    if (NetworkSettings::current().destination(host, portOfServices)) return {kSCNetworkReachabilityFlagsReachable};
    sockaddr_in v4{.sin_family = AF_INET, .sin_port = htons(80)};
    sockaddr_in6 v6{.sin6_family = AF_INET6, .sin6_port = htons(80)};
    const bool isV4 = inet_pton(AF_INET, host.c_str(), &v4.sin_addr) == 1, isV6 = inet_pton(AF_INET6, host.c_str(), &v6.sin6_addr) == 1;
    if (host == "localhost" || (isV4 && (ntohl(v4.sin_addr.s_addr) >> 24) == 127) || (isV6 && IN6_IS_ADDR_LOOPBACK(&v6.sin6_addr)))
        return {kSCNetworkReachabilityFlagsReachable | kSCNetworkReachabilityFlagsIsDirect};
    if (!isV4 && !isV6) {  // any address far away will do
        inet_pton(AF_INET, "192.0.2.1", &v4.sin_addr);
        inet_pton(AF_INET6, "2001:db8::1", &v6.sin6_addr);
    }
    Way way{0, isV6 ? "" : ownNetworkTowards(v4), isV4 ? "" : ownNetworkTowards(v6)};
    if (!way.v4.empty() || !way.v6.empty()) way.flags = kSCNetworkReachabilityFlagsReachable;
    return way;
}

PhoneNetwork::Way PhoneNetwork::way(const std::string& host) {
    std::lock_guard guard(lock_);
    return isScripted_ ? scripted_ : Way::ofThisMachine(host);
}

std::optional<uint32_t> PhoneNetwork::flags(const std::string& host) { return way(host).flags; }

void PhoneNetwork::setFlags(std::optional<uint32_t> flags) {
    {
        std::lock_guard guard(lock_);
        isScripted_ = true;
        scripted_ = {flags, std::to_string(++scriptedNetworks_)};
    }
    mainQueue()->async([this] { tellOfChanges(); });
}

bool PhoneNetwork::watch(const std::shared_ptr<NSObject>& owner, std::string host, Watcher watcher) {
    return add({owner, std::move(host), std::make_shared<Watcher>(std::move(watcher))});
}

void PhoneNetwork::whenNetworkChanges(const std::shared_ptr<NSObject>& owner, const Job& changed) {
    const auto watcher = std::make_shared<Watcher>([changed, isKnown = false](uint32_t) mutable {
        if (std::exchange(isKnown, true)) changed();  // the first call tells of the present network
    });
    add({owner, "", watcher, true});
}

bool PhoneNetwork::add(Watch watch) {
    std::lock_guard guard(lock_);
    if (!isScripted_ && !listen()) return false;
    watches_.push_back(std::make_shared<Watch>(std::move(watch)));
    mainQueue()->async([this] { tellOfChanges(); });
    return true;
}

void PhoneNetwork::unwatch(const NSObject* owner) {
    std::lock_guard guard(lock_);
    std::erase_if(watches_, [&](auto& one) { return one->owner.expired() || one->owner.lock().get() == owner; });
}

bool PhoneNetwork::listen() {
    if (socket_ >= 0) return true;
    socket_ = ::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);
    sockaddr_nl address{.nl_family = AF_NETLINK};
    address.nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_IFADDR | RTMGRP_IPV6_ROUTE;
    if (socket_ < 0 || ::bind(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
        if (socket_ >= 0) ::close(std::exchange(socket_, -1));
        return false;
    }
    changes_ = mainQueue()->whenReadable(socket_, [this] {
        char news[8192];
        while (::recv(socket_, news, sizeof news, 0) > 0) {}  // that something has changed says enough
        tellWhenCalm();
    });
    return true;
}

/// Once the way out has stood for a moment, however often others, such as this machine's virtual ones, come and go beside it.
void PhoneNetwork::tellWhenCalm() {
    const Way now = way("");
    if (soon_ && now == lastSeen_) return;
    if (soon_) soon_->invalidate();
    lastSeen_ = now;
    const bool mayBeHalf = now.v4.empty() && !now.v6.empty();
    soon_ = mainQueue()->after(mayBeHalf ? untilOlderAddressCame : untilNamesAreFound, weakly(this, [this] {
                                   soon_ = nullptr;
                                   way("") == lastSeen_ ? tellOfChanges() : tellWhenCalm();
                               }));
}

void PhoneNetwork::tellOfChanges() {
    const Way network = way("");
    std::vector<std::shared_ptr<Watch>> watches;
    {
        std::lock_guard guard(lock_);
        if (network.hasMoreThan(lastNetwork_)) lastNetwork_ = network;
        std::erase_if(watches_, [](auto& one) { return one->owner.expired(); });
        watches = watches_;
    }
    for (auto& watch : watches) {
        const Way now = way(watch->host);
        const auto owner = watch->owner.lock();
        if (!owner || !now.flags) continue;
        const Way before = std::exchange(watch->told, now);
        if (watch->hearsOfArrivals ? now == before : !now.hasLeft(before)) continue;
        {
            std::lock_guard guard(lock_);
            if (std::find(watches_.begin(), watches_.end(), watch) == watches_.end()) continue;  // stopped meanwhile
        }
        (*watch->watcher)(*now.flags);
    }
}

}  // namespace dulm
