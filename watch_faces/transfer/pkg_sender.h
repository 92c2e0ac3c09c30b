#pragma once
#include <vector>

#include "platform/base/result.h"

namespace dulm {

enum BXRPkgStatus : int32_t { BXRPkgStatusInstall = 0, BXRPkgStatusUninstall = 1 };

/// What the phone's item of one package tells the watch.
struct BXRPkgInfo {
    std::string packageName;
    std::optional<std::string> fingerprint;  // the digest of the bytes
    BXRPkgStatus status = BXRPkgStatusInstall;
    int64_t forceInstallTimestamp = 0;  // milliseconds since 1970; a new one makes the watch install what it has already
    std::vector<std::string> hostGrantedPermissions, hostUngrantedPermissions;
    Data pkgData;
};

/// Asks the watch to install or remove a package, by a data item whose asset is the package. Success means that the item is stored: it
/// goes when the watch is there, and what the watch makes of it is seen in the watch's own items. What the disk has refused follows later.
/// Lives on the main thread.
class BXRPkgSender : public NSObject {
public:
    static bool watchSupportsCompressedPkgs();
    static std::string buildPkgPathWithPackageName(const std::string& packageName);

    /// With `forceSend` the bytes travel even when they have before.
    Result<> sendPkgWithPermissions(const std::vector<std::string>& permissions, const std::string& packageName, const Data& pkgData,
                                    bool forceInstall, bool forceSend = false);
    Result<> uninstallPkg(const std::string& packageName);
    /// What the package's item asks the watch to install: the digest of the bytes, and the time stamp. Neither, when it asks for nothing.
    struct Ordered {
        std::string fingerprint;
        int64_t forceInstallTimestamp = 0;
    };
    static Ordered orderedForPackageName(const std::string& packageName);

private:
    int64_t getForceInstallTimestampForPackageName(const std::string& packageName, bool forceInstall) const;
    Result<> sendPkgInfo(const BXRPkgInfo& info, bool forceSend);
};

}  // namespace dulm
