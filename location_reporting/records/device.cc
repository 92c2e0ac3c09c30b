#include "location_reporting/records/device.h"

#include "location_reporting/runtime/logger.h"

namespace dulm {

std::shared_ptr<ULRDevice> ULRDevice::newDevice() {
    int32_t deviceID = 0;
    while (deviceID == 0) deviceID = int32_t(randomBits());
    return make<ULRDevice>(deviceID);
}

std::shared_ptr<ULRDevice> ULRDevice::create(int32_t deviceID) {
    ULRRequirements require(typeid(ULRDevice));
    require(deviceID != 0, "%@ invalid device ID.");
    return require.met() ? make<ULRDevice>(deviceID) : nullptr;
}

bool ULRDevice::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRDevice*>(&other);
    return that && deviceID == that->deviceID;
}

std::string ULRDevice::description() const { return format("<%@:%p deviceID=%d>", isa(), this, deviceID); }

}  // namespace dulm
