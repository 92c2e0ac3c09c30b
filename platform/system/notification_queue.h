#pragma once
#include "platform/system/notification_center.h"

namespace dulm {

/// Posts on the default centre once the calling thread's loop has nothing else to do, and the user drags nothing.
void postNotificationWhenIdle(NSNotification notification);

}  // namespace dulm
