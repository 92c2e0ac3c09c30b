#pragma once
#include "platform/system/device.h"

namespace dulm {

/// The user's health data. Nothing is written to it yet, so all there is to know is whether this device keeps any: a tablet doesn't.
class HKHealthStore : public NSObject {
public:
    static bool isHealthDataAvailable() {
        return UIDevice::current().idiom == UIDevice::Phone && UIDevice::current().systemVersionIsAtLeast("8.0");
    }
};

}  // namespace dulm
