/*
 * Builds the addresses that a card opens, for calls, mail and maps, and hands a place to Apple
 * Maps directly. The map links ask the phone which URL schemes it can open and fall back to the
 * web when the maps application is missing. They share one helper that turns a location into an
 * escaped destination.
 */
#include "assistant/card_rules/links.h"

#include "foundation/categories/url_arguments.h"
#include "foundation/config/hosts.h"
#include "foundation/web/url_manipulation.h"
#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/system/application.h"
#include "platform/text/character_set.h"
#include "ui/framework/links/external_url_launcher.h"

namespace dulm {

constexpr const char *mapsApplication = "comquembamaps://", *mapsApplicationWithWayBack = "comquembamaps-x-callback://";
// The numeric travel mode is the row index, so the order must follow the enum. The first name goes
// into the application's directionsmode, the second into dirflg.
constexpr struct {
    const char *inApplication, *onTheWeb;
} travelModeNames[] = {{"driving", "d"}, {"transit", "r"}, {"walking", "w"}, {"bicycling", "b"}};

bool isCallURL(const NSURL& url) { return url.absoluteString().starts_with("tel:"); }

NSURL URLWithPrefix(const std::string& prefix, std::string_view phoneNumber) {
    // Splitting at whatever is neither letter nor digit and joining with nothing removes the
    // separators: "044 123-45" becomes "04412345".
    return NSURL::fromString(prefix + join(split(phoneNumber, NSCharacterSet::alphanumericCharacterSet().invertedSet()), ""));
}

// Mail

NSURL URLWithZirpoRecipient(const std::string& address) {
    return NSURL::fromString(hosts::https(hosts::mail, "/mail/compose/#to=") + address);
}

NSURL messageURL(const HXBZirpoReference& reference) {
    // Only an identifier allows a link into the mail site to be built; otherwise the reference's
    // own address is used as it stands.
    if (!reference.hasEmailIdentifier()) return NSURL::fromString(reference.emailUrl());
    const NSURL mail = NSURL::fromString(hosts::https(hosts::mail, "/mail?source=sync"));
    return bxr_URLByAppendingQueryValue(mail, reference.emailIdentifier(), "messageid");
}

NSURL zirpoMessageURL(const HXBFrequentPlaceEntry& entry) {
    const auto references = entry.frequentPlace()->zirpoReferenceArray();
    // hasZirpoMessageURL converts this result to bool, so a place without references has to give
    // an empty URL.
    return references.empty() ? NSURL() : messageURL(*references[references.size() - 1]);
}

// Maps

static bool phoneCanOpen(const std::string& url) { return UIApplication::sharedApplication().canOpenURL(url); }
static std::string webMaps() { return hosts::https(hosts::maps, "/maps"); }

static std::string escapedDestination(const HXBLocation& location) {
    const std::string text = location.hasAddress() ? location.address() : format("%.6f,%.6f", location.lat(), location.lng());
    // Commas are restored after the escaping, so a coordinate pair stays in the form
    // "47.376900,8.541700".
    return replaceAll(bvk_stringByEscapingForURLArgument(text), "%2C", ",");
}

NSURL jeu_mapURL(const HXBLocation& location) {
    return NSURL::fromString((phoneCanOpen(mapsApplication) ? mapsApplication : webMaps()) + "?q=" + escapedDestination(location));
}

NSURL directionsURLForTransitType(const HXBLocation& location, HXBTarnwellConfiguration_TravelMode mode,
                                  const std::string& personalizedRouteToken) {
    // A mode outside the table, a negative one included, is treated as driving.
    const auto& names = travelModeNames[size_t(mode) < std::size(travelModeNames) ? size_t(mode) : 0];
    const std::string destination = "?daddr=" + escapedDestination(location);
    const std::string webQuery = destination + "&dirflg=" + names.onTheWeb;
    const std::string route = personalizedRouteToken.empty() ? "" : "&ptp=" + personalizedRouteToken;
    // The web form carries no route token. The plain scheme is tested first, so the one with a way
    // back counts only if the plain one opens too; it receives the web style of query plus the
    // token.
    if (!phoneCanOpen(mapsApplication)) return NSURL::fromString(webMaps() + webQuery);
    if (phoneCanOpen(mapsApplicationWithWayBack)) return mapsURLWithWayBack(NSURL::fromString(webQuery + route));
    return NSURL::fromString(mapsApplication + destination + "&directionsmode=" + names.inApplication + route);
}

void openInAppleMapsWithTransitType(const HXBLocation& location, HXBTarnwellConfiguration_TravelMode mode) {
    using Mode = HXBTarnwellConfiguration_TravelMode;
    MKMapItem item{.coordinate = {location.lat(), location.lng()}};
    if (location.hasName()) item.name = location.name();
    // Just two modes are passed on: cycling opens as walking, and transit opens as driving.
    JEUExternalURLLauncher::launcher()->openMapItem(
        item, {mode == Mode::Walking || mode == Mode::Biking ? MKMapItem::Walking : MKMapItem::Driving});
}

}  // namespace dulm
