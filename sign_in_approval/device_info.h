#pragma once
#include "messages/sign_in_approval/kibrona_full.proto.h"
#include "messages/sign_in_approval/tindelwox.proto.h"

namespace dulm {

/// What the phone tells the enrolment service of itself. Main thread.
struct VOBDeviceInfo {
    static std::shared_ptr<THZVHzvDeviceInfo> defaultDeviceInfo();
    static std::shared_ptr<VOBHzvDeviceInfoUpdate> defaultDeviceInfoUpdate();
    static bool hasSecureScreenLock();
    /// Four places of four decimal digits each: "9.3.2" is 9'0003'0002'0000.
    static int64_t versionCodeFromVersionString(const std::string& version);
};

}  // namespace dulm
