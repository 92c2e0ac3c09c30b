#pragma once
#include <optional>
#include <string>

#include "platform/base/index.h"
#include "platform/text/unicode.h"

namespace dulm {

class SSOIdentity;

// The library's own words, the same in every application that carries it, and the pages that they point to. They come in the first of the
// user's languages that the library has, whatever the application speaks. For any thread.

/// The key itself when there is no such text.
std::string localizedULRStringForKey(const std::string& key);

/// With that text in the place of "%@".
struct ULRFilledText {
    std::string text;
    std::optional<NSRange> filled;  // where it stands now
};
ULRFilledText localizedULRStringForKey(const std::string& key, const std::string& filling);

// Kinds of texts: `ULRTexts::tryAgainLabel()`

struct ULRText {
    const char* key;
    std::string operator()() const { return localizedULRStringForKey(key); }
};
struct ULRCapitals {
    const char* key;
    std::string operator()() const { return uppercase(localizedULRStringForKey(key)); }
};
struct ULRFillableText {
    const char* key;
    ULRFilledText operator()(const std::string& filling) const { return localizedULRStringForKey(key, filling); }
};

struct ULRTexts {
    static constexpr ULRText locationSettingTitle{"ULRLocationSettingTitle"};
    static constexpr ULRText tryAgainLabel{"ULRTryAgainLabel"};

    // What the user agrees to. The first two are filled with the page of the location history, the third with the help page.
    static constexpr ULRFillableText onboardingFlowConsentText{"ULROnboardingFlowConsentTextFormat"};
    static constexpr ULRFillableText locationHistoryConsentText{"ULRLocationHistoryConsentTextFormat"};
    static constexpr ULRFillableText locationReportingConsentText{"ULRLocationReportingConsentTextFormat"};
    static constexpr ULRText onboardingFlowLearnMoreLinkLabel{"ULRLearnMoreLabel"};

    // Location history
    static constexpr ULRText locationHistorySettingTitle{"ULRLocationHistorySettingTitle"};
    static constexpr ULRText locationHistoryEnableSettingTitle{"ULRLocationHistoryEnableSettingTitle"};
    static constexpr ULRText locationHistoryDisableSettingTitle{"ULRLocationHistoryDisableSettingTitle"};
    static std::string disableHistoryDialogTitleForSSOIdentity(const SSOIdentity& identity);
    static constexpr ULRText disableHistoryDialogMessage{"ULRDisableHistoryDialogMessage"};
    static constexpr ULRText disableHistoryDialogOKButtonLabel{"ULRDisableHistoryDialogOKButtonLabel"};
    static constexpr ULRText disableHistoryDialogCancelButtonLabel{"ULRCancelLabel"};

    // Location reporting
    static constexpr ULRText locationReportingSettingTitle{"ULRLocationReportingSettingTitle"};
    static constexpr ULRText locationReportingEnableSettingTitle{"ULRLocationReportingEnableSettingTitle"};
    static constexpr ULRText locationReportingDisableSettingTitle{"ULRLocationReportingDisableSettingTitle"};
    static std::string disableReportingDialogTitleForSSOIdentity(const SSOIdentity& identity);
    static std::string disableReportingDialogMessage();
    static constexpr ULRText disableReportingDialogOKButtonLabel{"ULRDisableReportingDialogOKButtonLabel"};
    static constexpr ULRText disableReportingDialogCancelButtonLabel{"ULRCancelLabel"};

    // Why it doesn't work
    static constexpr ULRText unknownFailureWarningTitle{"ULRUnknownFailureWarningTitle"};
    static constexpr ULRText unknownFailureWarningMessage{"ULRUnknownFailureWarningMessage"};
    static std::string locationServicesUnavailableWarningTitle();
    static std::string locationServicesUnavailableWarningMessage();
    static constexpr ULRText locationServicesUnavailableLearnMoreLinkLabel{"ULRLearnMoreLabel"};
    static constexpr ULRText locationHistoryDisabledWarningTitle{"ULRLocationHistoryDisabledWarningTitle"};
    static constexpr ULRText locationHistoryDisabledWarningMessage{"ULRLocationHistoryDisabledWarningMessage"};
    static constexpr ULRText locationReportingDisabledWarningTitle{"ULRLocationReportingDisabledWarningTitle"};
    static constexpr ULRText locationReportingDisabledWarningMessage{"ULRLocationReportingDisabledWarningMessage"};
    static constexpr ULRText networkUnavailableWarningTitle{"ULRNetworkUnavailableWarningTitle"};
    static constexpr ULRText networkUnavailableLocationHistoryWarningMessage{"ULRNetworkUnavailableLocationHistoryWarningMessage"};
    static constexpr ULRText networkUnavailableLocationReportingWarningMessage{"ULRNetworkUnavailableLocationReportingWarningMessage"};
    static constexpr ULRText restrictedUserWarningTitle{"ULRRestrictedUserWarningTitle"};
    static constexpr ULRText restrictedUserWarningMessage{"ULRRestrictedUserWarningMessage"};
    static constexpr ULRText restrictedUserLearnMoreLinkLabel{"ULRLearnMoreLabel"};
    static constexpr ULRText backgroundAppRefreshDeniedWarningTitle{"ULRBackgroundAppRefreshUnavailableWarningTitle"};
    static constexpr ULRText backgroundAppRefreshDeniedWarningMessage{"ULRBackgroundAppRefreshUnavailableWarningMessage"};
    static constexpr ULRText backgroundAppRefreshDeniedLearnMoreLinkLabel{"ULRLearnMoreLabel"};

    // The library's own settings screens
    static constexpr ULRCapitals alertOKButtonLabel{"ULROKLabel"};
    static constexpr ULRText locationHistorySwitchOnLabel{"ULRSettingsOnLabel"};
    static constexpr ULRText locationHistorySwitchOffLabel{"ULRSettingsOffLabel"};
    static constexpr ULRText currentDeviceLabel{"ULRSettingsThisDeviceLabel"};
    static constexpr ULRText currentUserLabel{"ULRSettingsCurrentUserLabel"};
    static constexpr ULRCapitals learnMoreLinkLabel{"ULRSettingsLearnMoreLabel"};
    static constexpr ULRCapitals allDevicesForThisAccountLinkLabel{"ULRSettingsAllDevicesForThisAccountLabel"};
    static constexpr ULRCapitals manageLocationHistoryButtonLabel{"ULRSettingsManageLocationHistoryLabel"};
    static constexpr ULRFillableText deviceLastReported{"ULRSettingsDeviceLastReportedFormat"};  // with the date
    static constexpr ULRText locationHistoryShortConsentText{"ULRSettingsShortConsentText"};
    static constexpr ULRText locationHistoryLongConsentText{"ULRSettingsLongConsentText"};
    static std::string locationHistorySettingsTitleForSSOIdentity(const SSOIdentity& identity);
    static std::string locationReportingTitleForCurrentDevice();
    static std::string currentDeviceName();  // as its user calls it, if possible
};

// The pages. Where somebody is to be signed in on the way, ask for their safe form: `NSURL::fromString(url).withScheme("https")`.

std::string ulrLocationHistoryURL();
std::string ulrLocationReportingHelpURL();
std::string ulrLocationServicesHelpURL();  // and background refresh
std::string ulrRestrictionHelpURL();

}  // namespace dulm
