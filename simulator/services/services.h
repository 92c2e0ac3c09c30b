#pragma once
#include "platform/dispatch/lock.h"
#include "simulator/services/service.h"

namespace dulm {
class NSUserDefaults;
}

namespace dulm::services {

/// Where the stage asks for a service's report: "https://reports.test/files". The phone knows nothing of it.
inline constexpr const char* reportsHost = "reports.test";

/// All services, behind one door. May be used on any thread, and by several processes of a world.
class Services {
public:
    /// With a memory, they know what accounts have told the last ones that had it, and whatever they are told is on the disk before they
    /// answer.
    explicit Services(NSUserDefaults* memory = nullptr);
    Services(const Services&) = delete;

    /// By the first service that serves it; 404 when there is none.
    ServerAnswer answer(const ServerRequest& heard);

    /// One service, kept from answering for as long as this lives: don't let the world run meanwhile.
    template <class S>
    struct Held {
        std::unique_lock<Lock> guard;
        S& service;
        S* operator->() const { return &service; }
    };
    template <class S>
    Held<S> get() {
        for (const auto& service : services_)
            if (auto* found = dynamic_cast<S*>(service.get())) return {std::unique_lock(lock_), *found};
        fail("a service that isn't in the table");
    }

    /// So many requests in a hundred meet a fault of any kind but Mislead.
    void setFaultsInHundred(uint32_t count) { faultsInHundred_ = count; }
    /// So many, beside those, meet one of that kind.
    void setFaultsInHundred(uint32_t count, Fault::Kind kind) { faultsOfKindInHundred_[kind] = count; }

    std::function<void(const std::string&)> onEvent;  // in plain words; set it before the first request

private:
    ServerAnswer report(const Request& request) const;
    void keep(const Service& service) const;
    std::optional<Fault> faultByChance() const;

    Lock lock_;
    NSUserDefaults* const memory_;
    const std::vector<std::shared_ptr<Service>> services_;
    std::atomic<uint32_t> faultsInHundred_ = 0;
    std::array<std::atomic<uint32_t>, Fault::Mislead + 1> faultsOfKindInHundred_{};
};

}  // namespace dulm::services
