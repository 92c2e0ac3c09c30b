/*
 * Sets up the URL loading stack with the application's hosts, a request filter and its part of the
 * user agent, and installs it last, when the others are in place.
 */
#include "app/net_stack_manager.h"

#include "foundation/config/hosts.h"
#include "foundation/logging/app_version.h"
#include "net/loader/vidud.h"
#include "platform/system/network_settings.h"

namespace dulm {

void JEUVastelNetStackManager::install() {
    NetworkSettings::current().doubtOverHttp(hosts::domain);
    net::ViDud::setFirstPartyHosts(hosts::domain, {std::string(".") + hosts::content, std::string(".") + hosts::staticFiles});
    // The block owns its copy of the address, as it is still called after install() has returned.
    net::ViDud::setRequestFilterBlock([mapData = hosts::https(hosts::maps, "/mobile/data")](const NSURLRequest& request) {
        return !request.URL.absoluteString().starts_with(mapData);
    });
    net::ViDud::installWithPartialUserAgent(format("%@/%@", "JXV", BXRAppVersion::appVersionString()));
}

}  // namespace dulm
