#pragma once
#include "analytics/gateway/facts.h"

namespace dulm {

/// Keeps the gateway's dimensions about phone and user true, from the main queue's next turn on. Once a week it also looks which of the
/// maker's other applications are installed. Lives on the main thread.
class JEUAnalyticsDimensions : public NSObject {
private:
    void didMake() override;
    static void start();
    static void determineSignInStatus();
    static void determineBackgroundFetchStatus();
    static void determineLogicalScreenSize();
    static void determineOrientation();
    static void interfaceOrientationDidChange();
    static void determineOtherQuembaApps();
    static void appIsInstalled(bool installed, const JEUAnalyticsFacts::OtherApp& app);
};

}  // namespace dulm
