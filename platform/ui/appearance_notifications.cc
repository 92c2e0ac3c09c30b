/*
 * Tells the default notification center that a view controller has appeared or disappeared,
 * passing the controller as sender and the title it has at that moment.
 */
#include "platform/ui/appearance_notifications.h"

#include "platform/system/notification_center.h"
#include "platform/ui/view_controller.h"

namespace dulm {

static void postAppearance(const char* name, UIViewController* controller) {
    NSNotificationCenter::defaultCenter().post(name, strong(controller), {{UIViewControllerTitleKey, controller->title()}});
}

void UIViewController::viewDidAppear(bool) { postAppearance(UIViewControllerDidAppearNotification, this); }
void UIViewController::viewDidDisappear(bool) { postAppearance(UIViewControllerDidDisappearNotification, this); }

}  // namespace dulm
