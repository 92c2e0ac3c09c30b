/*
 * Adds log lines to the host watcher for an empty host, a refused change of network and each
 * update of the flags; the watching itself stays with the base class.
 */
#pragma once
#include "analytics/log.h"
#include "foundation/config/host_watcher.h"

namespace dulm {

/// A HostWatcher that writes to the library's log.
class DZWReachabilityChecker : public HostWatcher {
public:
    using HostWatcher::HostWatcher;

    /// Null for an empty host.
    static std::shared_ptr<DZWReachabilityChecker> checkerWithHost(const std::string& host, StatusChange statusChanged) {
        if (!host.empty()) return make<DZWReachabilityChecker>(host, std::move(statusChanged));
        dzw::error("Invalid host specified.");
        return nullptr;
    }

    void setReachabilityApi(std::shared_ptr<PhoneNetwork> network) {
        if (!setNetwork(std::move(network))) dzw::error("Cannot change reachability API while reachability running; call stop first.");
    }

    // The flags must be handed on after logging, as this override stands in front of the base
    // class's own handling.
    void reachabilityFlagsChanged(uint32_t flags) override {
        dzw::info("Reachability flags update: %#08X", flags);
        HostWatcher::reachabilityFlagsChanged(flags);
    }
};

}  // namespace dulm
