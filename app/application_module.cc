/*
 * Binds the services that other code looks up by type, together with small adapters through which
 * lower layers show pages or count events without knowing the application. Some bindings hand over
 * objects that exist already, others name a class or a factory. A few steps do more than bind:
 * network watching starts, keychain groups are joined and the last words of removed accounts are
 * arranged.
 */
#include "app/application_module.h"

#include "accounts/auth_service.h"
#include "accounts/screens/account_alerts.h"
#include "accounts/screens/wk_web_view_auth.h"
#include "analytics/gateway/analytics.h"
#include "analytics/gateway/network_monitor.h"
#include "app/bundle_images.h"
#include "app/feedback_synchronizer.h"
#include "app/screens/browser/help_page.h"
#include "assistant/client/assistant.h"
#include "assistant/client/last_words.h"
#include "assistant/client/tarnwell_client.h"
#include "assistant/location/fused_location_provider.h"
#include "assistant/notifications/permissions_manager.h"
#include "foundation/config/hosts.h"
#include "location_reporting/manager/manager.h"
#include "phone_sources/mail.h"
#include "phone_sources/notifications_controller.h"
#include "platform/location/location_manager.h"
#include "platform/system/device.h"
#include "platform_utils/open_in_app/intents_kit_keychain.h"
#include "platform_utils/time/clock.h"
#include "sign_in_approval/extension.h"
#include "ui/framework/links/external_url_launcher.h"
#include "ui/framework/web/newer_web_view.h"
#include "watch_faces/watch_faces.h"
#include "watch_link/settings/ble_regression.h"

namespace dulm {

namespace {

// Lets the link show its warning without depending on the screens: the page's controller is handed
// over as a plain NSObject.
class OldSystemWarning : public NSObject, public BXEBLERegressionPresenter {
    void showiOSUpdatePromptForBLERegressionOnWatch() override { make<BXEZirpoHandler>()->showiOSUpdatePromptForBLERegressionOnWatch(); }
    std::shared_ptr<NSObject> webViewControllerWithURL(const std::string& url) override {
        return bxe_webViewControllerWithURL(NSURL::fromString(url));
    }
};

struct MapLinkCounter : NSObject, JEUMapLinkListener {
    void happened(Event event) override {
        // The event's number is the index, so the entries must stand in the order of the Event
        // enumeration: 0 counts the Quemba maps application and 2 the maps on the web. A new event
        // needs its entry at the same position, or the lookup would miss or leave the table.
        constexpr JEUAnalytics::Plain events[] = {
            JEUAnalytics::usingQuembaNativeMapsApp,
            JEUAnalytics::usingAppleNativeMapsApp,
            JEUAnalytics::usingWebMaps,
            JEUAnalytics::getQuembaMapsPromoShown,
            JEUAnalytics::getQuembaMapsPromoGetQuembaMapsSelected,
            JEUAnalytics::getQuembaMapsPromoNoThanksSelected,
        };
        events[event]();
    }
};

struct WebViewCounter : NSObject, JEUWebViewListener {
    void wkWebViewDidFinishNavigation() override { JEUAnalytics::wkWebViewDidFinishNavigation(); }
    void wkWebViewDidFailNavigation() override { JEUAnalytics::wkWebViewDidFailNavigation(); }
};

}  // namespace

void JEUApplicationModule::configure() {
    // The phone
    bindNew<CLLocationManager>();
    // Binds the shared objects themselves, so code that gets them by type sees the same state as
    // code that calls the accessors.
    bindObject(strong(&VRNClock::systemClock()));
    bindSingleton<VRNDelayedInvoker>();
    bindObject(strong(&UIApplication::sharedApplication()));
    bindObject(strong(&UIDevice::current()));
    bindObject(strong(&NSNotificationCenter::defaultCenter()));

    // One object is started, bound and given to the monitor, so all of them judge the network
    // alike. reportLaunch() also asks for it by type.
    const auto reachability = make<VRNReachability>(hosts::search);
    reachability->startWithCompletionHandler(nullptr);
    bindObject(reachability);
    bindObject(make<JEUNetworkConnectionMonitor>(reachability, strong(&NSNotificationCenter::defaultCenter())));

    // What the accounts need
    bindProtocol<JEUAccountDialogs, JEUAccountAlerts>();
    // The class gets its own singleton binding and the protocol is then bound to the class.
    // BundleImages, WebViewCounter and MapLinkCounter are bound in the same two steps, which
    // belong together.
    bindSingleton<JEUWKWebViewAuth>();
    bindProtocol<JEUAccountWebViews, JEUWKWebViewAuth>();

    // What shares its sign-in service, which is another module's
    bindSingleton<VOBSSOServiceExtension>(
        [] { return VOBSSOServiceExtension::extensionWithSSOService(serviceInstance<JEUAuthService>()->ssoService); });
    // Joined before the manager is bound, so before one can be made through this binding.
    ULRKeychainAccess::joinSharedAccessGroup();
    // The lambda puts off asking for JEUAuthService until a manager is made, as its module may not
    // have been configured yet. It takes the same sign-in service as the extension above.
    bindSingleton<ULRManagerProtocol>([] { return ULRManager::create("dulmappulr", serviceInstance<JEUAuthService>()->ssoService); });

    // What the link needs
    const auto notifications = strong(&BXEQuembaNotificationsController::sharedController());
    // Both protocols lead to the one shared controller, so whatever it keeps is common to both.
    bindObject<BXRNotificationsController>(notifications);
    bindObject<BXRLinkNotifications>(notifications);
    bindProtocol<BXREmailHandler, BXEZirpoHandler>();
    bindProtocol<BXEBLERegressionPresenter, OldSystemWarning>();
    bindSingleton<BundleImages>();
    bindProtocol<BXRBundleImages, BundleImages>();

    // The assistant
    bindProtocol<JEUAccountAssistant, JEUAssistant>();
    bindProtocol<BXRLocationRequestListener, BXRFusedLocationProvider>();
    bindSingleton<JEUNotificationPermissionsManager>();
    bindSingleton<JEUReminderDateFormatter>();
    bindNew<JEUTarnwellClient>();
    tellLastWordsOfRemovedAccounts();

    // Watch faces
    bindProtocol<BXRWatchReplacementListener, BXEWatchFacesReplacement>();

    // Pages in the application, and links that leave it
    bindSingleton<WebViewCounter>();
    bindProtocol<JEUWebViewListener, WebViewCounter>();
    VRNIntentsKitKeychain::joinSharedAccessGroup();
    bindSingleton<MapLinkCounter>();
    bindProtocol<JEUMapLinkListener, MapLinkCounter>();

    // Feedback
    bindObject<JEUFeedbackReportSource>(strong(&BXEFeedbackSynchronizer::sharedInstance()));
}

}  // namespace dulm
