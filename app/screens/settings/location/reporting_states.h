#pragma once
#include "platform/base/value.h"

namespace dulm {

/// What a settings screen shows for a state of the location-reporting library, with the library's texts.
struct LocationSettingLook {
    using Text = std::string (*)();
    int64_t state;
    bool isVisible, isOn;
    Text warningTitle = nullptr, warningMessage = nullptr;
    bool canTryAgain = false;
    Text learnMoreURL = nullptr;
};

LocationSettingLook lookOfReportingState(int64_t state);
LocationSettingLook lookOfHistoryState(int64_t state);

}  // namespace dulm
