#pragma once
#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/text/region.h"
#include "ui/kit/core/kit_functions.h"

namespace dulm {

/// Gives the phone a user who reads from the right, and lets the kit mirror its views. Before anything has asked about the device.
inline void readFromRightToLeft() {
    KitSwitches::shared().supportsRightToLeft = true;
    NSBundle::mainBundle().localizations = {"en", "ar"};
    currentRegion() = Region{.languages = {"ar"}};
    UIDevice::current().systemVersion = "9.0";
}

}  // namespace dulm
