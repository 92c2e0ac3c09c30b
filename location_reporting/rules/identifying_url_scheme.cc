/*
 * Checks the form of a scheme and asks the system whether an application answers to it.
 */
#include "location_reporting/rules/identifying_url_scheme.h"

#include "location_reporting/rules/environment.h"
#include "platform/system/application.h"
#include "platform/url/url.h"

namespace dulm {

bool ulrIsValidAppIdentifyingURLScheme(const std::string& scheme) {
    constexpr const char* letters = "abcdefghijklmnopqrstuvwxyz";
    constexpr const char* allowed = "abcdefghijklmnopqrstuvwxyz0123456789+.-";
    // The first letter must stand at 0: "a1" passes, "1a" has it at 1, and an empty scheme has
    // none.
    return scheme.find_first_of(letters) == 0 && scheme.find_first_not_of(allowed) == std::string::npos;
}

ULRAppInstallState ulrAppInstallStateForIdentifyingURLScheme(const std::string& scheme) {
    const std::string probe = scheme.empty() ? "" : NSURL::fromString(scheme + "://isinstalled").absoluteString();
    if (probe.empty()) return ULRAppInstallState::Unknown;
    const auto& environment = ULREnvironment::environment();
    // Without leave to ask, a no from canOpenURL() would not mean that the application is missing,
    // so the answer is Unknown rather than NotInstalled.
    if (environment.onlyQueryableSchemesCanBeAsked && !environment.queryableURLSchemes.contains(scheme)) return ULRAppInstallState::Unknown;
    return UIApplication::sharedApplication().canOpenURL(probe) ? ULRAppInstallState::Installed : ULRAppInstallState::NotInstalled;
}

}  // namespace dulm
