#include "app/application_module.h"

#include "analytics/gateway/network_monitor.h"
#include "app/accounts.h"
#include "app/bundle_images.h"
#include "foundation/config/hosts.h"

namespace dulm {

void JEUApplicationModule::configure() {
    bindProtocol<BXRUserIdentity, BXEQuembaUserIdentity>();
    bindSingleton<BundleImages>();
    bindProtocol<BXRBundleImages, BundleImages>();

    const auto reachability = make<VRNReachability>(hosts::search);
    reachability->startWithCompletionHandler(nullptr);
    bindObject(reachability);
    bindObject(make<JEUNetworkConnectionMonitor>(reachability, strong(&NSNotificationCenter::defaultCenter())));
}

}  // namespace dulm
