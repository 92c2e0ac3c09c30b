/*
 * Translates state numbers of the location-reporting library into what a settings screen shows:
 * whether the switch is visible and on, which warning goes with it, and whether to offer another
 * try or a help page. Reporting and history have a table each, as the same number can mean
 * different looks; both go through one search.
 */
#include "ui/screens/settings/location/reporting_states.h"

#include "location_reporting/rules/texts.h"

namespace dulm {

// clang-format off
#define WARNING(key) "ULR" key "WarningTitle", "ULR" key "WarningMessage"
constexpr const char* noNetwork = "ULRNetworkUnavailableWarningTitle";
constexpr const char* reportingNeedsNetwork = "ULRNetworkUnavailableLocationReportingWarningMessage";
constexpr const char* historyNeedsNetwork = "ULRNetworkUnavailableLocationHistoryWarningMessage";

// WARNING("RestrictedUser") stands for two fields, the keys "ULRRestrictedUserWarningTitle" and
// "ULRRestrictedUserWarningMessage". Fields are filled by position, so a row with a help page must
// spell out the false before it.
constexpr LocationSettingLook looksOfReporting[] = {
    // state, visible, on, warning, try again, learn more
    { 0, false, false, WARNING("UnknownFailure"), true},
    {10, false, false, WARNING("RestrictedUser"), false, ulrRestrictionHelpURL},
    {20, false, false, noNetwork, reportingNeedsNetwork, true},
    {21, false, false, WARNING("LocationServicesNotAlways"), false, ulrLocationServicesHelpURL},
    {22, false, false, WARNING("BackgroundAppRefreshUnavailable"), false, ulrLocationServicesHelpURL},
    {30, true, false},
    {40, true, true, WARNING("UnknownFailure")},
    {41, true, true, noNetwork, reportingNeedsNetwork},
    {42, true, true, WARNING("LocationServicesNotAlways"), false, ulrLocationServicesHelpURL},
    {43, true, true, WARNING("BackgroundAppRefreshUnavailable"), false, ulrLocationServicesHelpURL},
    {44, true, true, WARNING("LocationHistoryDisabled")},
    {50, true, true},
};
constexpr LocationSettingLook looksOfHistory[] = {
    { 0, false, false, WARNING("UnknownFailure"), true},
    {10, false, false, WARNING("RestrictedUser"), false, ulrRestrictionHelpURL},
    {20, false, false, noNetwork, historyNeedsNetwork, true},
    {30, true, false},
    {40, false, true, noNetwork, historyNeedsNetwork, true},
    {41, true, true, WARNING("LocationReportingDisabled")},
    {50, true, true},
};
#undef WARNING
// clang-format on

template <class Looks>
static LocationSettingLook lookOfState(const Looks& looks, int64_t state) {
    // A state without a row is hidden and off, with no warning: 21 has a warning for reporting,
    // but for history it gives {21, false, false}. The result is a copy, and its texts are
    // literals that outlive it.
    const auto look = std::ranges::find(looks, state, &LocationSettingLook::state);
    return look == std::end(looks) ? LocationSettingLook{state, false, false} : *look;
}

LocationSettingLook lookOfReportingState(int64_t state) { return lookOfState(looksOfReporting, state); }
LocationSettingLook lookOfHistoryState(int64_t state) { return lookOfState(looksOfHistory, state); }

}  // namespace dulm
