/*
 * Checks whether the host application is set up for the library, and logs what is amiss for its
 * maker. Each check goes through require(), which writes the line and passes the result on. Those
 * that depend only on the bundle and the environment go through once() too, so they are worked out
 * at the first call and remembered. The check of the manager and that of the scheme depend on
 * their argument and run each time. The two warnFor methods only log and refuse nothing.
 */
#include "location_reporting/rules/host_requirements.h"

#include "foundation/config/hosts.h"
#include "location_reporting/rules/country.h"
#include "location_reporting/rules/environment.h"
#include "location_reporting/rules/identifying_url_scheme.h"
#include "location_reporting/runtime/description.h"
#include "location_reporting/runtime/logger.h"
#include "location_reporting/shared_keychain/access.h"
#include "platform/system/bundle.h"
#include "platform/text/strings_table.h"

namespace dulm {

/// The host's maker finds these lines under the name of what is refused.
template <class... A>
static bool require(bool holds, std::string_view pattern, const A&... arguments) {
    // The first %@ of each pattern is filled with "ULRManager"; further arguments fill the rest.
    if (!holds) ULRLog(ULRLogLevel::Misuse, pattern, "ULRManager", arguments...);
    return holds;
}

// A refusal is remembered like a success, so its message is logged once and a later change of the
// environment has no effect. The check runs with the lock held, and other threads wait for its
// answer. As a plain function pointer it can't capture anything.
bool ULRHostRequirements::once(std::optional<bool>& answer, bool (*check)()) {
    std::lock_guard guard(lock_);
    if (!answer) answer = check();
    return *answer;
}

// Remembers the first manager it is given and from then on accepts only that one, however often it
// asks, until resetFirstAppInstance() is called. Two pointers count as the same when neither is
// ordered before the other by owner.
bool ULRHostRequirements::isFirstAppInstance(const std::shared_ptr<const NSObject>& manager) {
    std::lock_guard guard(lock_);
    if (!firstAppInstance_) firstAppInstance_ = manager;
    // Not by address: a second one may come to lie where the first was.
    const bool isThatOne = !firstAppInstance_->owner_before(manager) && !manager.owner_before(*firstAppInstance_);
    return require(isThatOne, "%@ should only be instantiated once per application.");
}

// Forgets the manager only; the answers kept by once() stay.
void ULRHostRequirements::resetFirstAppInstance() {
    std::lock_guard guard(lock_);
    firstAppInstance_.reset();
}

// Runs all four checks before it returns, so that one call logs everything that is wrong with the
// scheme.
bool ULRHostRequirements::identifyingURLSchemeMeetsRequirements(const std::string& scheme) const {
    const auto& environment = ULREnvironment::environment();
    const bool isValid = require(ulrIsValidAppIdentifyingURLScheme(scheme), "%@ requires a valid identifying URL scheme.");
    const bool declared = require(NSBundle::mainBundle().urlSchemes().contains(scheme),
                                  "%@ requires identifying URL scheme to be declared in main bundle CFBundleURLTypes.");
    // Only a warning: the result is left out of the return value, so a scheme that lacks just this
    // is still accepted.
    require(environment.queryableURLSchemes.contains(scheme),
            "%@ requires identifying URL scheme to be declared in LSApplicationQueriesSchemes.");
    const bool isKnown = environment.requiredURLSchemes.contains(scheme) || environment.optionalURLSchemes.contains(scheme);
    require(isKnown, "%@ doesn't know the identifying URL scheme \"%@\". To have it added, write to %@.", scheme,
            hosts::https(hosts::support));
    return isValid && declared && isKnown;
}

bool ULRHostRequirements::appCanQueryRequiredURLSchemes() {
    return once(canQuery_, [] {
        const auto& environment = ULREnvironment::environment();
        const auto& required = environment.requiredURLSchemes;
        const auto& queryable = environment.queryableURLSchemes;
        // Both sets are sorted, as std::includes demands. An empty queryable set is refused on its
        // own account, since it would pass if nothing were required.
        const bool holds = !queryable.empty() && std::includes(queryable.begin(), queryable.end(), required.begin(), required.end());
        return require(holds, "%@ requires LSApplicationQueriesSchemes: %@", ulrSetDescription(Array(required.begin(), required.end())));
    });
}

bool ULRHostRequirements::appMeetsLocalizedResourceRequirements() {
    return once(hasTexts_, [] {
        const bool hasFolder = require(!ULREnvironment::environment().textFolder.empty(), "%@ requires the ULR resource bundle.");
        // The languages are checked before hasFolder is looked at; the other way round, a missing
        // folder would keep the second message from being logged.
        return require(!ULREnvironment::environment().textLocalizations.empty(), "%@ requires ULR localizations.") && hasFolder;
    });
}

static bool explainsBackgroundLocation() {
    constexpr const char* key = "NSLocationAlwaysUsageDescription";
    const std::string localized = localizedStringForKey(key, "", "InfoPlist");
    // An empty text or the key itself counts as not localized; then the entry in the info
    // dictionary decides.
    return (!localized.empty() && localized != key) || !NSBundle::mainBundle().objectForInfoDictionaryKey(key).string().empty();
}

bool ULRHostRequirements::appMeetsBackgroundLocationRequirements() {
    return once(mayReportInBackground_, [] {
        // Comes first because it holds for exempt bundles too: the list below only stands in for
        // the "location" mode, not for the explanation.
        if (!require(explainsBackgroundLocation(),
                     "%@ requires your application to explain its background location usage with "
                     "NSLocationAlwaysUsageDescription."))
            return false;
        const auto& bundle = NSBundle::mainBundle();
        if (bundle.backgroundModes.contains("location")) return true;
        const bool isExempt = ULREnvironment::environment().bundlesWithoutLocationMode.contains(bundle.bundleIdentifier);
        if (isExempt)
            ULRLog(ULRLogLevel::Trace, "%@ allowing bundle \"%@\" without \"location\" UIBackgroundMode.", "ULRManager",
                   bundle.bundleIdentifier);
        return isExempt;
    });
}

void ULRHostRequirements::warnForAppKeychainRequirements() {
    // The answer is dropped here; once() serves to keep the warning from being repeated.
    once(hasKeychain_, [] { return require(ULRKeychainAccess::appHasULRKeychainGroupAccess(), "%@ requires ULR Keychain group access."); });
}

void ULRHostRequirements::warnForLanguageRequirements() {
    once(hasLanguages_, [] {
        const auto& required = ULRCountry::whitelistRequiredLocalizationLanguages();
        const auto& available = ULREnvironment::environment().textLocalizations;
        Array missing;
        // What is required but not available, so {de, en, fr} against {en} leaves de and fr.
        // Whether a single country suffers from it is for ULRCountry::restriction() to tell.
        std::set_difference(required.begin(), required.end(), available.begin(), available.end(), std::back_inserter(missing));
        return require(missing.empty(), "%@ missing some required languages: %@", ulrSetDescription(missing));
    });
}

}  // namespace dulm
