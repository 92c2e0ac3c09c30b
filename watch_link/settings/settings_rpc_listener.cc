/*
 * Reads the command in a message from the watch: its time is answered with the phone's through
 * BXRSettingsManager, and a wish for help with call forwarding opens a page.
 */
#include "watch_link/settings/settings_rpc_listener.h"

#include "foundation/config/hosts.h"
#include "foundation/config/service_locator.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/rpc/link_notifications.h"
#include "watch_link/settings/settings_manager.h"

namespace dulm {

enum WatchCommand : int32_t { ThisIsTheWatchsTime = 1, ShowCallForwardingHelp = 3 };

void BXRSettingsRpcListener::handleMessageWithRequestId(int32_t, const std::shared_ptr<BFZAppKeyProto>&, const std::string&,
                                                        const Data& data) {
    const auto request = dataBundleFromData(data);
    // Data that is no bundle gets no answer.
    if (!request) return;
    const int32_t command = valueInBundle(*request, "settings.COMMAND")->valueInt();
    if (command == ThisIsTheWatchsTime)
        return BXRSettingsManager::sharedInstance().sendTimeToWatchWithHomeTime(valueInBundle(*request, "settings.HOME_TIME")->valueLong());
    // The service may be absent; the request for help then passes without effect.
    const auto user = serviceForProtocol<BXRLinkNotifications>();
    if (command == ShowCallForwardingHelp && user) user->presentLink(hosts::https(hosts::support, "/tessaline/call-forwarding"));
}

}  // namespace dulm
