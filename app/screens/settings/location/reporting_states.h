#pragma once
#include "platform/base/value.h"

namespace dulm {

/// What a settings screen shows beside the user's decision for a state of the location-reporting library, with the library's texts.
struct LocationSettingLook {
    using Text = std::string (*)();
    int64_t state;
    bool isVisible;  // whether there is anything to decide
    Text warningTitle = nullptr, warningMessage = nullptr;
    bool canTryAgain = false;
    Text learnMoreURL = nullptr;
};

LocationSettingLook lookOfReportingState(int64_t state);
LocationSettingLook lookOfHistoryState(int64_t state);

}  // namespace dulm
