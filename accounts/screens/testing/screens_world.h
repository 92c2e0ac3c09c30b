#pragma once
#include "accounts/screens/wk_web_view_auth.h"
#include "accounts/testing/accounts_world.h"
#include "analytics/gateway/network_monitor.h"
#include "sso/screens/testing/screens_world.h"

namespace dulm {

/// Accounts, and web views that follow them.
struct AccountsWithWebViews : AccountsWorld {
    struct Module : ServiceModule {
        void configure() override {
            bindObject(
                make<JEUNetworkConnectionMonitor>(make<VRNReachability>(hosts::search), strong(&NSNotificationCenter::defaultCenter())));
            bindSingleton<JEUWKWebViewAuth>();
            bindProtocol<JEUAccountWebViews, JEUWKWebViewAuth>();
        }
    };
    AccountsWithWebViews() : AccountsWorld(Simulation::usualSeed, {make<Module>()}) {}
};

/// A phone with accounts, an empty screen and a user before it.
using AccountScreensWorld = WithScreens<AccountsWithWebViews>;

}  // namespace dulm
