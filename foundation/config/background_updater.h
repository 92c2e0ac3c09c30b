#pragma once
#include "foundation/config/reachability.h"
#include "foundation/config/signature_store.h"

namespace dulm {

/// Keeps the configuration files up to date: fetches the manifest when it is started, every two hours and when the network comes
/// back, then each file that has a newer version. What isn't signed by the maker is dropped. Lives on the main thread, and keeps
/// itself alive while it runs.
class XNConfigBackgroundUpdater : public NSObject {
public:
    /// Fetches what an address holds; calls back once, on the main thread. An answer that isn't a success is an error of the
    /// domain "com.quemba.HTTPStatus" with the status as its code.
    using Fetch = std::function<void(const std::string& url, std::function<void(const Result<Data>&)> completion)>;

    XNConfigBackgroundUpdater(std::shared_ptr<XNResourceSignatureStoreDescriptor> manifest,
                              std::shared_ptr<VRNReachability> reachabilityMonitor, Fetch fetch)
        : manifestDescriptor_(std::move(manifest)), reachabilityMonitor_(std::move(reachabilityMonitor)), fetch_(std::move(fetch)) {}

    void start();
    void stop();
    void setUpdateCheckPeriod(Duration period);
    void checkForResourceManifestUpdate();
    const std::shared_ptr<XNResourceSignatureStore>& resourceManifest() const { return resourceManifest_; }

private:
    using Descriptor = std::shared_ptr<XNUpdatableResourceDescriptor>;
    void didMake() override;
    void checkForConfiguredResourceUpdates();
    void checkForUpdateOnResource(const Descriptor& file);
    bool install(const Descriptor& file, const Data& fetched);
    bool descriptorIsManifestDescriptor(const Descriptor& file) const;

    const std::shared_ptr<XNResourceSignatureStoreDescriptor> manifestDescriptor_;
    const std::shared_ptr<VRNReachability> reachabilityMonitor_;
    const Fetch fetch_;
    std::shared_ptr<XNResourceSignatureStore> resourceManifest_;
    Duration updateCheckPeriod_ = 7200s;
    std::shared_ptr<Timer> recurringTaskTimer_;  // while it runs
    std::set<std::string> beingFetched_;         // by identifier: two reasons to check are no reason to fetch twice
};

}  // namespace dulm
