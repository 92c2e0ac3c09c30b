#pragma once
#include "platform/base/value.h"

namespace dulm {

/// What a settings screen shows for a state of the location-reporting library. The texts are keys of the library's.
struct LocationSettingLook {
    int64_t state;
    bool isVisible, isOn;
    const char *warningTitle = nullptr, *warningMessage = nullptr;
    bool canTryAgain = false;
    std::string (*learnMoreURL)() = nullptr;
};

LocationSettingLook lookOfReportingState(int64_t state);
LocationSettingLook lookOfHistoryState(int64_t state);

}  // namespace dulm
