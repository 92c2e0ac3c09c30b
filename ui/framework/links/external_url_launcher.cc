/*
 * Finds the address under which another application can take a link, then opens it at once or
 * passes it to the prompter for the user's consent. launchURLExternally drives this:
 * jeuExternalURLWithURL first tries the map address from jeuNativeMapURL, then the other native
 * addresses, and a map link that has neither goes out as a web address. A stored preference
 * chooses between the maker's maps and the phone's, and a stored flag keeps the offer of the
 * maker's application to a single showing.
 */
#include "ui/framework/links/external_url_launcher.h"

#include "foundation/config/hosts.h"
#include "foundation/config/preference_keys.h"
#include "foundation/config/service_locator.h"
#include "foundation/config/user_preferences.h"
#include "foundation/drawing/web_colors.h"
#include "foundation/web/url_manipulation.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "platform/system/device.h"
#include "platform/text/strings_table.h"
#include "platform_utils/open_in_app/x_callback_url.h"
#include "ui/framework/base/pictures.h"
#include "ui/framework/links/external_application_launcher.h"
#include "ui/framework/links/external_url_prompter.h"

namespace dulm {

constexpr const char* kJEUPromptedToInstallQuembaMapsKey = "kJEUPromptedToInstallQuembaMapsKey";
constexpr uint32_t colorOfMapsOffer = 0x448AFF;

// Without a bound listener the event is dropped, so nothing here depends on the counting.
static void tellOfMaps(JEUMapLinkListener::Event event) {
    if (const auto listener = serviceForProtocol<JEUMapLinkListener>()) listener->happened(event);
}

// Which address

static bool prefersMakersMaps() { return BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefQuembaMapsEnabled).boolean(); }

NSURL mapsURLWithWayBack(const NSURL& mapsURL) {
    if (!mapsURL) return {};
    const bool isFineScreen = UIDevice::current().screenScale > 1;
    const char* icon = isFineScreen ? "/xcallback-logos%2Ftlm-icon-52X52.png" : "/xcallback-logos%2Ftlm-icon-26X26.png";
    // The map's address travels whole as the value of "mapsurl", its own query included, and can
    // be read back from there unchanged.
    return bxr_URLByAppendingQueryParameterDictionary(NSURL::fromString("comquembamaps-x-callback://x-callback-url/open"),
                                                      {{"x-source", "Quemba"},
                                                       {"x-source-icon", hosts::https(hosts::staticFiles, icon)},
                                                       {"x-success", "dulmapp://"},
                                                       {"mapsurl", mapsURL.absoluteString()}});
}

NSURL jeuNativeMapURL(const NSURL& url) {
    const NSURL forThePhone = VRNNativeURL::mapsURL(url);
    const bool isSharedMap = url.host().find("quemba.") != std::string_view::npos && url.path() == "/maps/i";
    if (!forThePhone && !isSharedMap) return {};
    // This is empty for a shared map that mapsURL doesn't recognise; the caller then goes on as
    // for a link that is no map.
    if (!prefersMakersMaps()) return forThePhone;
    if (UIApplication::sharedApplication().canOpenURL("comquembamaps-x-callback://x-callback-url/open")) return mapsURLWithWayBack(url);
    return NSURL::fromString("comquembamaps://?mapsurl=" + urlEncode(url.absoluteString()));
}

// Finding a map address also reports an event, so canLaunchURLExternally and isExternalURL add to
// the counts just as a launch does.
std::optional<VRNNativeURL> jeuExternalURLWithURL(const NSURL& url) {
    if (const auto map = VRNNativeURL::nativeURL(jeuNativeMapURL(url))) {
        if (map->hasRegisteredHandler) {
            tellOfMaps(prefersMakersMaps() ? JEUMapLinkListener::usingQuembaNativeMapsApp : JEUMapLinkListener::usingAppleNativeMapsApp);
            return map;
        }
        tellOfMaps(JEUMapLinkListener::usingWebMaps);
    }
    return VRNNativeURL::nativeURL(url, VRNNativeURL::StoreURLs);
}

bool JEUExternalURLLauncher::canLaunchURLExternally(const NSURL& url) const {
    const auto external = jeuExternalURLWithURL(url);
    return external && external->hasRegisteredHandler;
}
bool JEUExternalURLLauncher::isExternalURL(const NSURL& url) const { return jeuExternalURLWithURL(url).has_value(); }
bool JEUExternalURLLauncher::shouldLaunchURLExternally(const NSURL& url) const { return !VRNNativeURL::mapsURL(url); }

// Only "daddr" is required. A link with "daddr=Bern" and no start gives
// "/?daddr=Bern&saddr=current%20location" on the host of the phone's maps.
NSURL JEUExternalURLLauncher::appleDirectionsURLFromURL(const NSURL& url) {
    const auto destination = queryValueWithKey(url, "daddr");
    if (!destination) return {};
    const NSURL directions = bxr_URLByAppendingQueryValue(NSURL::fromString(hosts::https(hosts::phoneMaps, "/")), *destination, "daddr");
    return bxr_URLByAppendingQueryValue(directions, queryValueWithKey(url, "saddr").value_or("current location"), "saddr");
}

// Opening it

bool JEUExternalURLLauncher::launchURLExternally(const NSURL& url, bool showWarning) {
    if (const auto external = jeuExternalURLWithURL(url)) {
        if (external->hasRegisteredHandler) openURL(external->url, showWarning);
        return true;
    }
    if (!VRNNativeURL::mapsURL(url)) return false;
    NSURL map = url;
    if (preferAppleMapsOverSafariForNavigation) {
        auto& defaults = NSUserDefaults::standardUserDefaults();
        if (!defaults.boolForKey(kJEUPromptedToInstallQuembaMapsKey)) {
            // The flag is stored before the alert appears, not after an answer, so an alert that
            // is never answered still counts as the one offer.
            defaults.setObject(true, kJEUPromptedToInstallQuembaMapsKey);
            showDownloadQuembaMapsAlertForUrl(url);
            return true;
        }
        // A map link without a destination keeps its own address.
        if (const NSURL directions = appleDirectionsURLFromURL(url)) map = directions;
    }
    openURL(map, showWarning);
    return true;
}

void JEUExternalURLLauncher::openURL(const NSURL& url, bool showWarning) {
    // With a warning the link may go nowhere even if the user would agree: the prompter drops it
    // while another question stands.
    if (showWarning)
        JEUExternalURLPrompter::sharedPrompter().promptForExternalURL(url);
    else
        UIApplication::sharedApplication().openURL(url.absoluteString());
}

void JEUExternalURLLauncher::showDownloadQuembaMapsAlertForUrl(const NSURL& url) {
    const auto alert = FUEAlertView::dialog();
    alert->setTitleBackgroundImage(searchImage("quemba-maps-icon.png"));
    alert->setHeaderBackgroundColor(bxr_colorFromRGB(colorOfMapsOffer, 1));
    alert->titleLabel()->setTextColor(UIColor::whiteColor());
    alert->titleLabel()->setTextAlignment(NSTextAlignmentCenter);
    alert->setTitle(localizedStringForKey("OPEN_DIRECTIONS_ALERT_TITLE", "Try Quemba Maps?"));
    alert->setSubtitle(localizedStringForKey("OPEN_DIRECTIONS_ALERT_SUBTITLE",
                                             "Turn-by-turn directions, live traffic conditions, and real-time transit info"));
    alert->addTitle(localizedStringForKey("GET_QUEMBA_MAPS_TITLE", "GET THE APP"), [] {
        tellOfMaps(JEUMapLinkListener::getQuembaMapsPromoGetQuembaMapsSelected);
        launcher()->openURL(JEUExternalApplicationLauncher::sharedLauncher().appStoreURL("Quemba Maps"), false);
    });
    // launcher() makes a new object on each call, so the caller may be the only owner; the strong
    // reference keeps this one, with its settings, until the answer.
    alert->addTitleWithCancelAction(localizedStringForKey("USE_APPLE_MAPS_TITLE", "NO THANKS"), [self = strong(this), url] {
        tellOfMaps(JEUMapLinkListener::getQuembaMapsPromoNoThanksSelected);
        // The second pass finds the flag set, skips the offer and goes on to the directions.
        self->launchURLExternally(url, false);
    });
    tellOfMaps(JEUMapLinkListener::getQuembaMapsPromoShown);
    alert->show();
}

}  // namespace dulm
