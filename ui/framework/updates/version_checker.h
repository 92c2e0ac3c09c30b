#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

class VRNDogfoodVersionChecker;

class VRNDogfoodVersionCheckerDelegate {
public:
    virtual ~VRNDogfoodVersionCheckerDelegate() = default;
    virtual void dogfoodVersionCheckerFoundNewVersion(VRNDogfoodVersionChecker&, bool found, const std::string& downloadURLString) = 0;
    virtual void dogfoodVersionCheckerFailed(VRNDogfoodVersionChecker&, const NSError&) = 0;
};

/// Asks the maker's server for internal builds whether there is a newer one of this application. Main thread.
class VRNDogfoodVersionChecker : public NSObject {
public:
    VRNDogfoodVersionChecker(std::string appIdentifier, std::string currentVersion)
        : privateUpdateIdentifier_(std::move(appIdentifier)), currentVersion_(std::move(currentVersion)) {}
    void checkForNewVersion();  // the delegate hears one answer
    std::weak_ptr<VRNDogfoodVersionCheckerDelegate> delegate;

private:
    const std::string privateUpdateIdentifier_, currentVersion_;
};

}  // namespace dulm
