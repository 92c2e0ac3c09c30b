/*
 * Decides whether a prompt is a good moment to ask for notifications, and records the outcome.
 * tryToAskNotificationPermission runs the decision and then writes either a question or a passed
 * prompt. The date and both counts live in the user defaults, so the limits outlast the process.
 */
#include "sign_in_approval/prompts/notification_permission_manager.h"

#include "platform/storage/user_defaults.h"

namespace dulm {

constexpr const char* questionCountKey = "VOBNotificationPermissionCount";
constexpr const char* lastQuestionKey = "VOBNotificationPermissionLastAskedDate";
constexpr const char* promptsSinceQuestionKey = "VOBNumberOfPromptSinceNotificationPermissionLastAsked";
constexpr uint64_t mostQuestions = 3;
constexpr int64_t promptsBetweenQuestions = 4;
// 30 days of 86400 seconds.
constexpr double secondsBetweenQuestions = 2592000;

bool VOBNotificationPermissionManager::tryToAskNotificationPermission() {
    const bool asks = shouldAskNotificationPermission();
    if (asks)
        notificationPermissionAsked();
    else
        notificationPermissionNotAsked();
    return asks;
}

// The delegate comes last because it may put the question at once, so the limits must have been
// checked by then. Nothing is recorded here.
bool VOBNotificationPermissionManager::shouldAskNotificationPermission() {
    const auto asker = delegate.lock();
    if (!asker || permissionsCount() >= mostQuestions) return false;
    const bool wasLately = !isTimeAgain(notificationPermissionLastAskedDate(), secondsBetweenQuestions);
    // After a question, the next four prompts find counts of 0 to 3 and are passed over; the fifth
    // finds 4. If the delegate declines, the count keeps growing and the next prompt tries again.
    if (wasLately && numberOfPromptSinceNotificationPermissionLastAsked() < promptsBetweenQuestions) return false;
    return asker->notificationPermissionManagerShouldAsk(*this);
}

void VOBNotificationPermissionManager::notificationPermissionAsked() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    defaults.setObject(Date::now(), lastQuestionKey);
    defaults.setObject(0, promptsSinceQuestionKey);
    defaults.setObject(permissionsCount() + 1, questionCountKey);
}

void VOBNotificationPermissionManager::notificationPermissionNotAsked() {
    // The cap keeps the addition from overflowing.
    const int64_t before = std::min(numberOfPromptSinceNotificationPermissionLastAsked(), INT64_MAX - 1);
    NSUserDefaults::standardUserDefaults().setObject(before + 1, promptsSinceQuestionKey);
}

Date VOBNotificationPermissionManager::notificationPermissionLastAskedDate() const {
    // With no date stored the last question counts as long past, so the very first prompt may ask.
    return NSUserDefaults::standardUserDefaults().dateForKey(lastQuestionKey).value_or(Date::distantPast());
}

int64_t VOBNotificationPermissionManager::numberOfPromptSinceNotificationPermissionLastAsked() const {
    return NSUserDefaults::standardUserDefaults().integerForKey(promptsSinceQuestionKey);
}

uint64_t VOBNotificationPermissionManager::permissionsCount() const {
    // A negative stored number turns into a huge one, which ends the questions.
    return uint64_t(NSUserDefaults::standardUserDefaults().integerForKey(questionCountKey));
}

}  // namespace dulm
