#pragma once
#include "platform/base/value.h"

namespace dulm {

// What the manager answers about an account. Host applications get and keep these as numbers.

/// Whether this phone reports the account's locations.
enum ULRLocationReportingState : int64_t {
    ULRLocationReportingStateUnknown = 0,
    ULRLocationReportingStateRestricted = 10,
    // Off, and what else would be in the way
    ULRLocationReportingStateDisabledNetworkUnavailable = 20,
    ULRLocationReportingStateDisabledLocationServicesUnavailable = 21,
    ULRLocationReportingStateDisabledBackgroundAppRefreshUnavailable = 22,
    ULRLocationReportingStateDisabled = 30,
    // On
    ULRLocationReportingStateEnabledUnconfirmed = 40,  // as it was when the server could last be asked
    ULRLocationReportingStateEnabledNetworkUnavailable = 41,
    ULRLocationReportingStateEnabledLocationServicesUnavailable = 42,
    ULRLocationReportingStateEnabledBackgroundAppRefreshUnavailable = 43,
    ULRLocationReportingStateEnabledHistoryDisabled = 44,
    ULRLocationReportingStateActive = 50,
};

/// Whether the server keeps what is reported.
enum ULRLocationHistoryState : int64_t {
    ULRLocationHistoryStateUnknown = 0,
    ULRLocationHistoryStateRestricted = 10,
    ULRLocationHistoryStateDisabledNetworkUnavailable = 20,
    ULRLocationHistoryStateDisabled = 30,
    ULRLocationHistoryStateEnabledNetworkUnavailable = 40,
    ULRLocationHistoryStateEnabledReportingDisabled = 41,  // on this phone
    ULRLocationHistoryStateEnabled = 50,
};

/// Whether the account may use any of it.
enum ULRLocationReportingEligibility : int64_t {
    ULRLocationReportingEligibilityUnknown = -1,
    ULRLocationReportingEligibilityEligible = 0,
    ULRLocationReportingEligibilityIneligibleCountry = 10,
    ULRLocationReportingEligibilityIneligibleAccountPolicy = 20,
    ULRLocationReportingEligibilityIneligibleAge = 30,
    ULRLocationReportingEligibilityIneligibleAccount = 40,
    ULRLocationReportingEligibilityIneligible = 100,
};

/// A state, and as of when it holds.
template <class State>
struct ULRAged {
    State state;
    Date date = Date::distantPast();  // nobody knows

    bool isFresh() const {
        const double age = -date.sinceNow();
        return age >= 0 && age < 10;
    }
};

}  // namespace dulm
