#pragma once
#include "analytics/tracker.h"
#include "platform/ui/view_controller.h"

namespace dulm {

/// Sends a screen view whenever it comes into view; the tracker keeps the screen's name for its later hits. Lives on the main thread.
class DZWTrackedViewController : public UIViewController {
public:
    std::weak_ptr<DZWTracker> tracker;  // none: the default one
    DZWText screenName;

    void viewDidAppear(bool animated) override;
};

}  // namespace dulm
