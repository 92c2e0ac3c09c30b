#pragma once
#include "fetcher/session/fetcher_service.h"
#include "watch_faces/transfer/pkg_sender.h"

namespace dulm {

enum BXRHVQCoreArchitecture : int64_t { BXRHVQCoreArchitectureArm = 1, BXRHVQCoreArchitectureX86 = 2 };

/// What is known of a watch for which a check is due.
struct BXRHVQCoreUpdateInfo {
    std::string HVQCoreMetadataURLSpec;
    int32_t HVQCoreVersionCodeOnWatch;
    bool isSignedBuild;
    BXRHVQCoreArchitecture architectureType;
};

/// Keeps the watch's platform services package up to date. When the watch polls, at most once a night, it reads what the maker hosts; if
/// that is newer and this phone is among those that it is rolled out to, the package goes to the watch. All that it remembers stands in
/// the preferences. Lives on the main thread.
class BXRHVQCoreUpdater : public NSObject {
public:
    void updateHVQCoreIfNecessary() { updateHVQCoreIfNecessaryWithTimeChecks(true, false, false, Date::now()); }
    void updateHVQCoreIfNecessaryWithTimeChecks(bool timeChecks, bool ignoreRolloutPercentage, bool useTestVersion, Date requestTime);

private:
    void didMake() override;
    void updateHVQCoreIfNecessaryForMetadata(const Data& json, const BXRHVQCoreUpdateInfo& watch, bool ignoreRolloutPercentage);
    void fetchDataAtURLSpec(const std::string& urlSpec, std::function<void(const Data&)> fetched);
    void sendHVQCorePkg(const Data& pkgData, const std::vector<std::string>& permissions, const std::string& packageName);

    const std::shared_ptr<BVKSessionFetcherService> fetcherService_ = make<BVKSessionFetcherService>();
    const std::shared_ptr<BXRPkgSender> PKGSender_ = make<BXRPkgSender>();
};

}  // namespace dulm
