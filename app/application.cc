/*
 * Puts the application's own rules in front of the system's handling of links.
 */
#include "app/application.h"

#include "analytics/gateway/analytics.h"
#include "assistant/card_rules/links.h"
#include "foundation/categories/device_metrics.h"

namespace dulm {

bool BXEApplication::canOpenURL(const std::string& url) const {
    // All three conditions must hold; otherwise the system decides.
    if (isCallURL(NSURL::fromString(url)) && DeviceIsTablet() && SystemVersionAbove7()) return false;
    return UIApplication::canOpenURL(url);
}

bool BXEApplication::openURL(const std::string& url) {
    // Counted before the attempt, whatever its result.
    JEUAnalytics::applicationDidExitFromURL(NSURL::fromString(url));
    return UIApplication::openURL(url);
}

}  // namespace dulm
