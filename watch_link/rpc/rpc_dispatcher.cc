#include "watch_link/rpc/rpc_dispatcher.h"

#include "foundation/config/hosts.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "platform/system/notification_center.h"
#include "watch_link/rpc/phone_user.h"
#include "watch_link/rpc/proxy.h"
#include "watch_link/settings/settings_rpc_listener.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr const char *wristGesturePath = "/wristgesturetutorial/wristgesturetutorial/openlink", *remoteIntentPath = "/remote_intent/rpc";

BXRRpcDispatcher::BXRRpcDispatcher() : proxyListener_(make<BXRProxyRpcListener>()), settingsListener_(make<BXRSettingsRpcListener>()) {}

void BXRRpcDispatcher::handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey,
                                                  const std::string& action, const Data& data) {
    dataReceived_ = data;
    auto& services = BXRServiceLocator::sharedInstance();
    auto pass = [&](const std::shared_ptr<BXRRPCServiceListener>& listener) {
        if (listener)
            listener->handleMessageWithRequestId(requestId, appKey, action, data);
        else
            logError("Nobody answers the watch's call of %@", action);
    };
    auto post = [](const char* name) { NSNotificationCenter::defaultCenter().post(name); };
    auto withBundle = [&](auto handle) {
        if (const auto request = dataBundleFromData(data)) handle(*request);
    };

    if (action == proxyAction) {
        pass(proxyListener_);
    } else if (action == "/settings/rpc") {
        pass(settingsListener_);
    } else if (action == "/alt_companion_polling/polling") {
        post(kJEUTessalineDidReceivePollingRequest);
    } else if (action == "/alt_companion_polling/request_tz") {
        logError("Received request to write time zone settings #settings");
        post("kJEUTessalineDidReceiveTimeZoneSettingsRequestNotification");
    } else if (action == "/hotword/rpc") {
        return;
    } else if (action == wristGesturePath) {
        withBundle([&](auto& request) { handleWristGestureHelp(request, *appKey); });
    } else if (action == "com/quemba/brisken/location/fused/wearable/CAPABILITY_QUERY" ||
               action == "com/quemba/brisken/location/fused/wearable/LOCATION_REQUESTS") {
        pass(BXRWearableService::sharedInstance().locationProvider());
    } else if (action == "/wifi/wifi_manual_entry") {
        withBundle([&](auto& request) { handleWifiManualEntryQuery(request); });
    } else if (action == "/wifi/wifi_report_setting_result") {
        withBundle([&](auto& request) { handleWifiSettingResult(request); });
    } else if (action == remoteIntentPath) {
        withBundle([&](auto& request) { handleRemoteIntentAction(request, *appKey); });
    } else if (!action.empty()) {
        pass(services.serviceForProtocol<BXRRPCServiceListener>());
    }
}

template <class F>
static void showUser(F show) {
    if (const auto user = serviceForProtocol<BXRLinkNotifications>()) show(*user);
}

static void confirm(const BFZDataBundle& request, const BFZAppKeyProto& appKey, const char* action) {
    BXRWearableService::sharedInstance().rpcService()->sendRpcResultForRequest(request, appKey, action, true, BXRRpcService::usualQueueId);
}

void BXRRpcDispatcher::handleWristGestureHelp(const BFZDataBundle& request, const BFZAppKeyProto& appKey) {
    showUser([](auto& user) { user.presentLink(hosts::https(hosts::support, "/tessaline/wrist-gestures")); });
    confirm(request, appKey, wristGesturePath);
}

void BXRRpcDispatcher::handleRemoteIntentAction(const BFZDataBundle& request, const BFZAppKeyProto& appKey) {
    showUser([&](auto& user) { user.presentLink(valueInBundle(request, "uri_data")->valueString()); });
    confirm(request, appKey, remoteIntentPath);
}

void BXRRpcDispatcher::handleWifiManualEntryQuery(const BFZDataBundle& request) {
    if (valueInBundle(request, "HIDDEN_NETWORK")->valueBoolean()) return;
    showUser([&](auto& user) {
        user.presentWifiManualEntry(valueInBundle(request, "SSID")->valueString(), valueInBundle(request, "SECURITY")->valueInt());
    });
}

void BXRRpcDispatcher::handleWifiSettingResult(const BFZDataBundle& request) {
    NSNotificationCenter::defaultCenter().post("kTessalineWifiSettingResultNotification", strong(this),
                                               {{"ssid", valueInBundle(request, "SSID")->valueString()},
                                                {"setting_result", valueInBundle(request, "SETTING_RESULT")->valueInt()},
                                                {"security", valueInBundle(request, "SECURITY")->valueInt()}});
}

}  // namespace dulm
