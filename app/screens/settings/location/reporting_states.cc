/*
 * Turns the state numbers of the location-reporting library into what a settings screen shows, by
 * looking them up in two constant tables. The entries hold functions instead of strings, so a text
 * is fetched when a screen asks for it. The settings have separate tables because the same number
 * can differ between them: 40 shows reporting with an unknown failure, but hides history for lack
 * of a network and offers another try.
 */
#include "app/screens/settings/location/reporting_states.h"

#include "location_reporting/rules/texts.h"

namespace dulm {

// Makes a plain function for a text, as the tables' Text pointers need. The text is a template
// argument because a function pointer can't carry an object with it.
template <const ULRText& text>
static std::string say() {
    return text();
}

// clang-format off
#define WARNING(name) say<ULRTexts::name##WarningTitle>, say<ULRTexts::name##WarningMessage>
constexpr LocationSettingLook::Text noNetwork = say<ULRTexts::networkUnavailableWarningTitle>;
constexpr LocationSettingLook::Text reportingNeedsNetwork = say<ULRTexts::networkUnavailableLocationReportingWarningMessage>;
constexpr LocationSettingLook::Text historyNeedsNetwork = say<ULRTexts::networkUnavailableLocationHistoryWarningMessage>;
constexpr LocationSettingLook::Text noServices = ULRTexts::locationServicesUnavailableWarningTitle;
constexpr LocationSettingLook::Text needsServices = ULRTexts::locationServicesUnavailableWarningMessage;

// Members left out keep their defaults, so {30, true} means a decision without a warning, a retry
// or a link.
constexpr LocationSettingLook looksOfReporting[] = {
    // state, visible, warning, try again, learn more
    { 0, false, WARNING(unknownFailure), true},
    {10, false, WARNING(restrictedUser), false, ulrRestrictionHelpURL},
    {20, false, noNetwork, reportingNeedsNetwork, true},
    {21, false, noServices, needsServices, false, ulrLocationServicesHelpURL},
    {22, false, WARNING(backgroundAppRefreshDenied), false, ulrLocationServicesHelpURL},
    {30, true},
    {40, true, WARNING(unknownFailure)},
    {41, true, noNetwork, reportingNeedsNetwork},
    {42, true, noServices, needsServices, false, ulrLocationServicesHelpURL},
    {43, true, WARNING(backgroundAppRefreshDenied), false, ulrLocationServicesHelpURL},
    {44, true, WARNING(locationHistoryDisabled)},
    {50, true},
};
constexpr LocationSettingLook looksOfHistory[] = {
    { 0, false, WARNING(unknownFailure), true},
    {10, false, WARNING(restrictedUser), false, ulrRestrictionHelpURL},
    {20, false, noNetwork, historyNeedsNetwork, true},
    {30, true},
    {40, false, noNetwork, historyNeedsNetwork, true},
    {41, true, WARNING(locationReportingDisabled)},
    {50, true},
};
#undef WARNING
// clang-format on

template <class Looks>
static LocationSettingLook lookOfState(const Looks& looks, int64_t state) {
    const auto look = std::ranges::find(looks, state, &LocationSettingLook::state);
    // An unlisted number, say 35, gives a look with nothing to decide and no warning, so callers
    // needn't handle a missing entry.
    return look == std::end(looks) ? LocationSettingLook{state, false} : *look;
}

LocationSettingLook lookOfReportingState(int64_t state) { return lookOfState(looksOfReporting, state); }
LocationSettingLook lookOfHistoryState(int64_t state) { return lookOfState(looksOfHistory, state); }

}  // namespace dulm
