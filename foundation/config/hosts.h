#pragma once
#include <string>
#include <string_view>

/// Every machine that the phone talks to of its own accord. As shipped the names end in ".test", which is reserved and nobody's: they
/// lead to the simulated services, or nowhere. Whoever has real services changes this file (and the three links in Preferences.plist).
namespace dulm::hosts {

inline constexpr const char* domain = "quemba.test";  // what cookies of all services belong to

inline constexpr const char* accounts = "accounts.quemba.test";
inline constexpr const char* adServices = "ads.quemba.test";
inline constexpr const char* analytics = "analytics.quemba.test";
inline constexpr const char* apis = "apis.quemba.test";
inline constexpr const char* apisTrial = "apis-test.quemba.test";
inline constexpr const char* appStore = "apps.quemba.test";
inline constexpr const char* calendar = "calendar.quemba.test";
inline constexpr const char* content = "content.quemba.test";
inline constexpr const char* crashReports = "crash.quemba.test";
inline constexpr const char* displayAds = "display-ads.quemba.test";
inline constexpr const char* finance = "finance.quemba.test";
inline constexpr const char* internalBuilds = "builds.quemba.test";
inline constexpr const char* mail = "mail.quemba.test";
inline constexpr const char* maps = "maps.quemba.test";
inline constexpr const char* mobileSearch = "m.quemba.test";
inline constexpr const char* phoneMaps = "phone-maps.quemba.test";  // the web page of the phone's own maps
inline constexpr const char* promotion = "promotion.quemba.test";
inline constexpr const char* schemas = "schemas.quemba.test";  // only names XML namespaces
inline constexpr const char* search = "www.quemba.test";
inline constexpr const char* shortLinks = "short.quemba.test";
inline constexpr const char* social = "circles.quemba.test";
inline constexpr const char* socialService = "circles-service.quemba.test";
inline constexpr const char* socialTrial = "circles-test.quemba.test";
inline constexpr const char* speechStream = "speech.quemba.test";
inline constexpr const char* speechWeb = "voice.quemba.test";  // the same service, for networks that let only HTTP through
inline constexpr const char* spreadsheets = "sheets.quemba.test";
inline constexpr const char* staticFiles = "static.quemba.test";
inline constexpr const char* support = "support.quemba.test";
inline constexpr const char* tagManager = "tags.quemba.test";

/// What the addresses of the maker's mail service end in; the first is meant where a user leaves it out.
inline constexpr const char* consumerMailDomains[] = {"zirpo.test", "quembamail.test"};

/// Where the maker's own people try things out.
inline constexpr const char* trialDomains[] = {"corp.quemba.test", "sandbox.quemba.test", "test.quemba.test"};

/// `https(hosts::support, "/help")`
inline std::string https(std::string_view host, std::string_view path = "") { return "https://" + std::string(host) + std::string(path); }
inline std::string http(std::string_view host, std::string_view path = "") { return "http://" + std::string(host) + std::string(path); }

}  // namespace dulm::hosts
