#pragma once
#include "platform/location/map_item.h"
#include "platform_utils/open_in_app/native_url.h"

namespace dulm {

/// The address by which a map application takes over a link to the maker's maps: the maker's own where the user prefers it, else the
/// phone's. Empty for any other link.
NSURL jeuNativeMapURL(const NSURL& url);
/// Opens that address or query in the maker's maps application, which then shows a button that leads back.
NSURL mapsURLWithWayBack(const NSURL& mapsURL);
/// The address under which a link leaves the application; none when it is for a web view.
std::optional<VRNNativeURL> jeuExternalURLWithURL(const NSURL& url);

/// Counts which maps people use. The application binds one in the service locator.
class JEUMapLinkListener {
public:
    enum Event {
        usingQuembaNativeMapsApp,
        usingAppleNativeMapsApp,
        usingWebMaps,
        getQuembaMapsPromoShown,
        getQuembaMapsPromoGetQuembaMapsSelected,
        getQuembaMapsPromoNoThanksSelected,
    };
    virtual ~JEUMapLinkListener() = default;
    virtual void happened(Event event) = 0;
};

/// The one way by which a link leaves the application. Links are strangers': whoever shows a page asks here about each, and one that
/// isn't a map asks the user before another application comes up. Main thread.
class JEUExternalURLLauncher : public NSObject {
public:
    static std::shared_ptr<JEUExternalURLLauncher> launcher() { return make<JEUExternalURLLauncher>(); }

    /// True when the link is not for the web view, whether or not an application takes it.
    bool launchURLExternally(const NSURL& url) { return launchURLExternally(url, !jeuNativeMapURL(url)); }
    bool launchURLExternally(const NSURL& url, bool showWarning);
    bool canLaunchURLExternally(const NSURL& url) const;     // some application takes it
    bool isExternalURL(const NSURL& url) const;              // it is for another application, if there is one
    bool shouldLaunchURLExternally(const NSURL& url) const;  // it leads to no map

    /// At once, or after the user has agreed. It doesn't ask whether the link may leave.
    void openURL(const NSURL& url, bool showWarning);
    void openMapItem(const MKMapItem& item, const MKMapItem::LaunchOptions& options) { item.openInMapsWithLaunchOptions(options); }

    /// The way that a link to the maker's maps describes, on the web page of the phone's maps; empty when it describes none.
    static NSURL appleDirectionsURLFromURL(const NSURL& url);
    void showDownloadQuembaMapsAlertForUrl(const NSURL& url);

    bool preferAppleMapsOverSafariForNavigation = false;
};

}  // namespace dulm
