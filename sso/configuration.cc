/*
 * Fills the configuration from the bundle and the client ID, and picks the library's own client at
 * each call, so a later change of useRuvoTestStaging still counts.
 */
#include "sso/configuration.h"

#include "foundation/categories/locale_facts.h"
#include "foundation/config/hosts.h"
#include "platform/system/bundle.h"
#include "platform/text/strings_table.h"

namespace dulm {

// clientID is declared before applicationScheme and so is set first; the scheme must read the
// member, as the parameter has been moved from. A client "12-ab.apps.x" gives
// "com.quemba.sso.12-ab".
SSOConfiguration::SSOConfiguration(std::string client)
    : applicationIdentifier(NSBundle::mainBundle().bundleIdentifier),
      clientID(std::move(client)),
      shortAppName(bundleDisplayName()),
      isAppExtension(NSBundle::mainBundle().resourcePath.find(".appex") != std::string::npos),
      applicationScheme("com.quemba.sso." + clientID.substr(0, clientID.find('.'))),
      languageCode(bxr_preferredLanguage()),
      libraryClients_(NSBundle::mainBundle().propertyList("SSOClients")) {}

std::string SSOConfiguration::libraryClientID() const { return clientIDWithPrefix(libraryClient()["number"].string()); }

std::string SSOConfiguration::libraryClientSecret() const { return libraryClient()["secret"].string(); }

std::string SSOConfiguration::clientIDWithPrefix(const std::string& prefix) { return prefix + ".apps." + hosts::content; }

std::string SSOConfiguration::bundleDisplayName() {
    constexpr const char* key = "CFBundleDisplayName";
    const std::string localized = localizedStringForKey(key, "", "InfoPlist");
    // Getting the key itself back counts as having no localized name.
    return localized != key ? localized : NSBundle::mainBundle().bundleName;
}

}  // namespace dulm
