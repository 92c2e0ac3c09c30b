#pragma once
#include "sign_in_approval/prompts/prompt.h"

namespace dulm {

/// Shows a prompt as a banner while the application is behind others, where the prompt and the user allow it. Main thread.
struct VOBUserNotificationService {
    static void postNotificationForPrompt(VOBPrompt& prompt);
    static void removeNotificationForPrompt(VOBPrompt& prompt);
};

}  // namespace dulm
