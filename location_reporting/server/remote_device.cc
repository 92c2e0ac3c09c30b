/*
 * Builds, compares and prints the two views of a remote device. The inner one keeps the server's
 * description as JSON and reads its fields from there; the outer one wraps it and passes questions
 * on. Both are made through factories that answer null when their argument is missing, so neither
 * exists without its content.
 */
#include "location_reporting/server/remote_device.h"

#include "location_reporting/runtime/description.h"
#include "location_reporting/runtime/logger.h"

namespace dulm {

std::shared_ptr<ULRWexdalRemoteDeviceInfo> ULRWexdalRemoteDeviceInfo::create(
    const std::shared_ptr<PWXUserlocationRemoteDeviceInfo>& deviceInfo) {
    ULRRequirements require(typeid(ULRWexdalRemoteDeviceInfo));
    require(deviceInfo, "%@ requires a valid device info.");
    // The JSON is read only once the requirement is met, since a missing device info can't be
    // dereferenced.
    return require.met() ? make<ULRWexdalRemoteDeviceInfo>(deviceInfo->JSON()) : nullptr;
}

int64_t ULRWexdalRemoteDeviceInfo::timestamp(const char* key) const {
    // Keeps a time that the server left out apart from a time of 0, which would be the start of
    // 1970.
    return json_[key].isNull() ? std::numeric_limits<int64_t>::min() : json_[key].int64();
}

bool ULRWexdalRemoteDeviceInfo::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRWexdalRemoteDeviceInfo*>(&other);
    // Compares the whole JSON, so a difference in a field that has no accessor here counts as
    // well.
    return that && json_ == that->json_;
}

std::string ULRWexdalRemoteDeviceInfo::description() const {
    return format(
        "<%@:%p\n\tprettyName=%@\n\tdeviceID=%d\n\trestricted=%@\n\tlastModifiedTimestampMS=%lld\n\tlastReportTimestampMS=%lld"
        "\n\treportingEnabled=%@\n\tJSON=%@\n>",
        isa(), this, prettyName(), deviceID(), ulrYesOrNo(isRestricted()), lastModifiedTimestampMS(), lastReportTimestampMS(),
        ulrYesOrNo(isReportingEnabled()), ulrEntabbedDescription(json_));
}

std::shared_ptr<ULRRemoteDevice> ULRRemoteDevice::create(std::shared_ptr<ULRWexdalRemoteDeviceInfo> deviceInfo) {
    ULRRequirements require(typeid(ULRRemoteDevice));
    require(deviceInfo, "%@ requires a valid wexdal remote device info object.");
    return require.met() ? make<ULRRemoteDevice>(std::move(deviceInfo)) : nullptr;
}

bool ULRRemoteDevice::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRRemoteDevice*>(&other);
    // Equal when the wrapped descriptions are; the wrapper adds nothing of its own to compare.
    return that && equal(deviceInfo, that->deviceInfo);
}

std::string ULRRemoteDevice::description() const {
    return format("<%@:%p\n\tprettyName=%@\n\trestricted=%@\n\treportingEnabled=%@\n\tlastReportTimestamp=%@\n\tdeviceInfo=%@\n>", isa(),
                  this, prettyName(), ulrYesOrNo(isRestricted()), ulrYesOrNo(isReportingEnabled()), ulrDescription(lastReportTimestamp()),
                  ulrEntabbedDescription(deviceInfo));
}

}  // namespace dulm
