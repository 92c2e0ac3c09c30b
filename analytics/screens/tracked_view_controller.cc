/*
 * On appearing, sends a screen view through the controller's own tracker, or else the default one.
 * The name is set on the tracker first, because the hit itself carries only its type.
 */
#include "analytics/screens/tracked_view_controller.h"

#include "analytics/dzw.h"
#include "analytics/fields.h"

namespace dulm {

void DZWTrackedViewController::viewDidAppear(bool animated) {
    UIViewController::viewDidAppear(animated);
    if (!screenName) return dzw::info("Tracked view controller missing view name.");
    auto sender = tracker.lock();
    if (!sender) sender = DZW::sharedInstance().defaultTracker();
    if (!sender) return;
    sender->dzw_set(kDZWScreenName, screenName);
    sender->dzw_send({{kDZWHitType, kDZWScreenView}});
}

}  // namespace dulm
