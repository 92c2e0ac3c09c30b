/*
 * Routes the watch's calls to whoever answers them on the phone. The constructor fills a table
 * from action to function with the link's own rows, and features add or replace rows later. An
 * incoming call is looked up under its action as sent, then with a doubled first part removed, and
 * the function found receives the call as one value. Small wrappers build these functions: they
 * forward to a listener, show the user something, or send a confirmation afterwards.
 */
#include "watch_link/rpc/rpc_dispatcher.h"

#include "foundation/config/hosts.h"
#include "foundation/config/preference_keys.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "platform/system/notification_center.h"
#include "watch_link/rpc/link_notifications.h"
#include "watch_link/rpc/proxy.h"
#include "watch_link/settings/settings_rpc_listener.h"
#include "watch_link/wearable_service.h"

namespace dulm {

void BXRRpcCall::passTo(const std::shared_ptr<BXRRPCServiceListener>& listener) const {
    if (!listener) return logError("Nobody answers the watch's call of %@", action);
    listener->handleMessageWithRequestId(requestId, appKey, action, data);
}

// The link's own calls

using Answer = BXRRpcDispatcher::Answer;

static Answer passTo(const std::shared_ptr<BXRRPCServiceListener>& listener) {
    // The closure shares ownership, so a listener created just for its row lives as long as the
    // row does.
    return [listener](const BXRRpcCall& call) { call.passTo(listener); };
}

static void announcePoll(const BXRRpcCall&) { NSNotificationCenter::defaultCenter().post(kJEUTessalineDidReceivePollingRequest); }

static void announceTimeZoneRequest(const BXRRpcCall&) {
    logError("Received request to write time zone settings #settings");
    NSNotificationCenter::defaultCenter().post(kJEUTessalineDidReceiveTimeZoneSettingsRequestNotification);
}

// Having a row keeps the call from being logged as one that nobody answers.
static void ignore(const BXRRpcCall&) {}

// Asks for the provider at each call, so one that is set after the table was built is found too.
// Without one, the call is logged as unanswered.
static void tellLocation(const BXRRpcCall& call) { call.passTo(BXRWearableService::sharedInstance().locationProvider()); }

/// Shows the user something that the call's bundle describes.
template <class F>
static Answer show(F show) {
    return [show](const BXRRpcCall& call) {
        const auto request = dataBundleFromData(call.data);
        // Looked up at each call, so it may be bound after the table was built. Without it, or
        // with an unreadable bundle, nothing is shown.
        const auto user = serviceForProtocol<BXRLinkNotifications>();
        if (request && user) show(*user, *request);
    };
}

static Answer andConfirm(const Answer& answer) {
    return [answer](const BXRRpcCall& call) {
        // The confirmation follows the answer and says true whatever came of it, since an Answer
        // returns nothing. It takes a readable bundle, in which the service looks for the
        // invocation to reply to.
        answer(call);
        if (const auto request = dataBundleFromData(call.data))
            BXRWearableService::sharedInstance().rpcService()->sendRpcResultForRequest(*request, *call.appKey, call.action, true,
                                                                                       BXRRpcService::usualQueueId);
    };
}

static void showWristGestureHelp(BXRLinkNotifications& user, const BFZDataBundle&) {
    user.presentLink(hosts::https(hosts::support, "/tessaline/wrist-gestures"));
}

static void showLink(BXRLinkNotifications& user, const BFZDataBundle& request) {
    user.presentLink(valueInBundle(request, "uri_data")->valueString());
}

static void askForWifiPassword(BXRLinkNotifications& user, const BFZDataBundle& request) {
    // For a hidden network the user isn't asked.
    if (valueInBundle(request, "HIDDEN_NETWORK")->valueBoolean()) return;
    user.presentWifiManualEntry(valueInBundle(request, "SSID")->valueString(), valueInBundle(request, "SECURITY")->valueInt());
}

static void reportWifiSettingResult(const BXRRpcCall& call) {
    const auto request = dataBundleFromData(call.data);
    if (!request) return;
    NSNotificationCenter::defaultCenter().post("kTessalineWifiSettingResultNotification", strong(&BXRRpcDispatcher::sharedInstance()),
                                               {{"ssid", valueInBundle(*request, "SSID")->valueString()},
                                                {"setting_result", valueInBundle(*request, "SETTING_RESULT")->valueInt()},
                                                {"security", valueInBundle(*request, "SECURITY")->valueInt()}});
}

BXRRpcDispatcher::BXRRpcDispatcher()
    : answers_{
          {proxyAction, passTo(make<BXRProxyRpcListener>())},
          {"/settings/rpc", passTo(make<BXRSettingsRpcListener>())},
          {"/alt_companion_polling/polling", announcePoll},
          {"/alt_companion_polling/request_tz", announceTimeZoneRequest},
          {"/hotword/rpc", ignore},
          {"/wristgesturetutorial/wristgesturetutorial/openlink", andConfirm(show(showWristGestureHelp))},
          {"com/quemba/brisken/location/fused/wearable/CAPABILITY_QUERY", tellLocation},
          {"com/quemba/brisken/location/fused/wearable/LOCATION_REQUESTS", tellLocation},
          {"/wifi/wifi_manual_entry", show(askForWifiPassword)},
          {"/wifi/wifi_report_setting_result", reportWifiSettingResult},
          {"/remote_intent/rpc", andConfirm(show(showLink))},
      } {}

// Finding who answers

static std::string withoutRepetition(const std::string& action) {
    // For "/reminders/reminders/open" this is "/reminders", and the result "/reminders/open". The
    // slash in the comparison makes sure that a whole part is repeated: "/a/ab/c" stays as it is.
    // Without a second slash this is the entire action, which can't begin with itself twice and
    // stays unchanged.
    const std::string first = action.substr(0, action.find('/', 1));
    return action.starts_with(first + first + "/") ? action.substr(first.size()) : action;
}

void BXRRpcDispatcher::handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey,
                                                  const std::string& action, const Data& data) {
    auto found = answers_.find(action);
    // The action as sent goes first because a row may itself contain the repetition:
    // "/wristgesturetutorial/wristgesturetutorial/openlink" would not be found once shortened.
    if (found == answers_.end()) found = answers_.find(withoutRepetition(action));
    if (found == answers_.end()) return logError("Nobody answers the watch's call of %@", action);
    const Answer answer = found->second;  // it may change the table
    answer({requestId, appKey, action, data});
}

}  // namespace dulm
