/*
 * Puts up a banner for a prompt and takes it down again. The prompt's `notification` links the
 * two: set once the banner is shown, it prevents a second one and later tells which to cancel.
 */
#include "sign_in_approval/prompts/user_notification_service.h"

#include "sign_in_approval/app_info.h"

namespace dulm {

static bool deservesBanner(const VOBPrompt& prompt) {
    return !prompt.notification && prompt.isSupported() && prompt.isDisplayedImmediately() &&
           UIApplication::sharedApplication().applicationState() == UIApplication::Background &&
           prompt.request()->txParams()->notification()->displayOnIos() && VOBAppInfo::canDisplayNotifications();
}

void VOBUserNotificationService::postNotificationForPrompt(VOBPrompt& prompt) {
    if (!deservesBanner(prompt)) return;
    const auto request = prompt.request();
    const std::string text = request->notification()->contentText();
    const std::string title = request->notification()->contentTitle();
    const auto banner = make<VOBLocalNotification>();
    // A lone title becomes the body, because a banner without a body isn't shown. With title "Sign
    // in?" and no text, the body is "Sign in?" and alertTitle stays unset; with neither, both come
    // from the prompt itself.
    if (text.empty() && !title.empty()) {
        banner->alertBody = title;
    } else {
        banner->alertBody = text.empty() ? request->prompt()->details() : text;
        banner->alertTitle = title.empty() ? request->prompt()->title() : title;
    }
    if (banner->alertBody.empty()) return;

    auto& notifications = UserNotifications::current();
    const bool isSilent = request->txParams()->notification()->soundType() == VOBNotificationDescriptor_SoundType::Silent;
    banner->playsDefaultSound = !isSilent && (notifications.currentUserNotificationSettings() & UIUserNotificationTypeSound);
    notifications.presentLocalNotificationNow(banner);
    prompt.notification = banner;
}

void VOBUserNotificationService::removeNotificationForPrompt(VOBPrompt& prompt) {
    const auto banner = std::exchange(prompt.notification, nullptr);
    if (!banner) return;
    auto& notifications = UserNotifications::current();
    // A copy, as cancelling may change the list during the loop. Banners are compared by value,
    // since a prompt from the store holds an unarchived one.
    const auto presented = notifications.presented.get();
    for (const auto& one : presented)
        if (banner->isEqual(*one)) notifications.cancelLocalNotification(one);
}

}  // namespace dulm
