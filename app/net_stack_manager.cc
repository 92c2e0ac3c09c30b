#include "app/net_stack_manager.h"

#include "app/neighbours.h"
#include "foundation/config/hosts.h"
#include "foundation/logging/app_version.h"

namespace dulm {

void JEUVastelNetStackManager::install() {
    const auto stack = serviceForProtocol<JEUNetworkStack>();
    if (!stack) return;
    stack->setPartialUserAgent(format("%@/%@", "JXV", BXRAppVersion::appVersionString()));
    stack->install();
    stack->setRequestFilterBlock([mapData = hosts::https(hosts::maps, "/mobile/data")](const NSURLRequest& request) {
        return !request.URL.absoluteString().starts_with(mapData);
    });
}

}  // namespace dulm
