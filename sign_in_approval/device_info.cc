/*
 * Gathers what the phone reports about itself: a full record for an enrolment and a shorter one
 * for an update. Both are built anew at each call from the device, the bundle and the screen lock,
 * and nothing is kept between calls. Version strings also go out as numbers from
 * versionCodeFromVersionString, so that they can be compared by size.
 */
#include "sign_in_approval/device_info.h"

#include "platform/base/encoding.h"
#include "platform/base/text.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/text/strings_table.h"
#include "sign_in_approval/app_info.h"
#include "sso/service.h"

namespace dulm {

constexpr int versionPlaces = 4;
constexpr int64_t versionPlaceBase = 10000;

std::shared_ptr<THZVHzvDeviceInfo> VOBDeviceInfo::defaultDeviceInfo() {
    const UIDevice& device = UIDevice::current();
    const auto info = make<THZVHzvDeviceInfo>();
    // Dashes are dropped because the rest has to be plain hex to become bytes. If it doesn't
    // parse, the id stays unset.
    if (const auto uuid = bytesFromHex(replaceAll(SSOService::deviceIdentifier(), "-", ""))) info->setLongDeviceId(Data(*uuid));
    info->setDeviceType(THZVDeviceType::Ios);
    info->setDeviceManufacturer("Apple");
    info->setDeviceModel(device.machine);
    info->setDeviceOsCodename(device.systemName);
    info->setDeviceOsVersion(device.systemVersion);
    info->setDeviceOsVersionCode(versionCodeFromVersionString(device.systemVersion));
    info->setDeviceSoftwarePackage(VOBAppInfo::currentBundleIdentifier());
    if (const std::string& version = NSBundle::mainBundle().bundleVersion; !version.empty()) {
        info->setDeviceSoftwareVersion(version);
        info->setDeviceSoftwareVersionCode(versionCodeFromVersionString(version));
    }
    const auto diagonal = device.idiom == UIDevice::Pad ? THZVAppleDeviceDiagonalMils::ApplePad : THZVAppleDeviceDiagonalMils::ApplePhone;
    info->setDeviceDisplayDiagonalMils(int32_t(diagonal));
    info->setDeviceKibronaVersion(int32_t(VOBKibronaVersion::CurrentVersion));
    info->setLocale(preferredLocalizations().front());
    info->setUsingSecureScreenlock(hasSecureScreenLock());
    return info;
}

std::shared_ptr<VOBHzvDeviceInfoUpdate> VOBDeviceInfo::defaultDeviceInfoUpdate() {
    const std::string& version = NSBundle::mainBundle().bundleVersion;
    const auto update = make<VOBHzvDeviceInfoUpdate>();
    update->setLocale(preferredLocalizations().front());
    if (!version.empty()) update->setDeviceSoftwareVersion(version);
    // Unlike the text above, the code is set for an empty version too, as 0.
    update->setDeviceSoftwareVersionCode(versionCodeFromVersionString(version));
    update->setUsingSecureScreenlock(hasSecureScreenLock());
    return update;
}

bool VOBDeviceInfo::hasSecureScreenLock() {
    const auto context = VOBAppInfo::authenticationContext();
    // No context counts as no lock.
    return context && context->canEvaluatePolicy(LAPolicyDeviceOwnerAuthenticationWithBiometrics);
}

int64_t VOBDeviceInfo::versionCodeFromVersionString(const std::string& version) {
    int64_t code = 0;
    const char* at = version.c_str();
    for (int place = 0; place < versionPlaces; ++place) {
        char* end = nullptr;
        // The remainder keeps a place within its four digits: 12345 counts as 2345 and can't spill
        // into the place before. For "9.3.2" the code runs through 9, 90003, 900030002 and
        // 9000300020000.
        code = code * versionPlaceBase + std::strtoll(at, &end, 10) % versionPlaceBase;
        // At the end of the text, or at a letter, strtoll takes nothing and the pointer stays, so
        // the places that are left become 0.
        at = *end == '.' ? end + 1 : end;
    }
    return code;
}

}  // namespace dulm
