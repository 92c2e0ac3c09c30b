/*
 * Asks the user about one link and opens it through the application's delegate if they agree.
 * promptForExternalURL words the question by the kind of link, keeps the link in lastPromptedURL
 * and sets isPromptOnScreen, which turns further links away until the user agrees or the alert
 * disappears.
 */
#include "ui/framework/links/external_url_prompter.h"

#include "platform/base/text.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "platform_utils/open_in_app/native_url.h"
#include "platform_utils/open_in_app/x_callback_url.h"
#include "ui/framework/links/external_application_launcher.h"

namespace dulm {

namespace {
struct Question {
    std::string title, subtitle, action;
};
}  // namespace

static std::string numberOfCall(const NSURL& url) {
    // The caller must have checked the scheme, in either case, because four characters are cut off
    // unseen. "TEL:%2B41%2031" is shown as "+41 31"; a number that can't be decoded is shown as it
    // stands.
    const std::string number = url.absoluteString().substr(std::string_view("tel:").size());
    return urlDecode(number).value_or(number);
}

static Question questionForURL(const NSURL& url) {
    const auto text = [](const char* key, const char* english) { return localizedStringForKey(key, english); };
    const std::string leave = text("LAUNCH_EXTERNAL_APP_TITLE", "Leave the Quemba app?");
    if (VRNNativeURL::mapsURL(url))
        return {leave, text("LAUNCH_MAPS_APP_MESSAGE", "This action opens the Maps application. To return, double-click the Home button."),
                text("LAUNCH_MAPS_APP", "Go to Maps")};
    if (equalIgnoringAsciiCase(url.scheme(), "tel"))  // else "TEL:" would dial behind a question that doesn't speak of a call
        return {format(text("LAUNCH_EXTERNAL_CALL_MESSAGE", "Call %@?"), numberOfCall(url)),
                text("LAUNCH_EXTERNAL_CALL_EXIT_APP", "Doing this will exit the app"), text("Call", "Call")};
    return {leave,
            text("LAUNCH_EXTERNAL_APP_MESSAGE", "This action opens an external application. To return, double-click the Home button."),
            text("LAUNCH", "OK")};
}

void JEUExternalURLPrompter::promptForExternalURL(const NSURL& url) {
    if (isPromptOnScreen) return;
    NSNotificationCenter::defaultCenter().post(kJEUExternalURLLauncherWillPrompt, nullptr, {{"url", url.absoluteString()}});
    isPromptOnScreen = true;
    lastPromptedURL = url;
    const Question question = questionForURL(url);
    const auto agreed = [this] {
        // Cleared before the link opens, so that a question raised by the opening itself isn't
        // dropped.
        isPromptOnScreen = false;
        if (const auto opener = applicationThatOpensURLs()) opener->openURL(lastPromptedURL);
    };
    const auto prompt = FUEAlertView::confirmationDialogWithAction(weakly(this, agreed), question.action);
    // Through alertViewDidDisappear this also clears the flag after a refusal; otherwise one
    // "Cancel" would block later questions.
    prompt->delegate = weak(this);
    prompt->setTitle(question.title);
    prompt->setSubtitle(question.subtitle);
    prompt->setAccessibilityIdentifier("External URL Launcher prompt");
    prompt->show();
}

}  // namespace dulm
