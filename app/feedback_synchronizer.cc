/*
 * Builds feedback reports and gets them to the uploader in one of two ways: through a form that
 * the user sends, or directly and unasked. Both start from newReport, which takes the picture and
 * the address of the moment, and setLogContents then adds the text of the logs and the state of
 * the watch link. A caller with a form of its own gets the filled report and sends it itself. When
 * the object is made, it also ties the uploader to the identities signed in on the phone.
 */
#include "app/feedback_synchronizer.h"

#include "accounts/account.h"
#include "accounts/auth_service.h"
#include "app/application_delegate.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/logger.h"
#include "sso/service.h"
#include "ui/framework/additions/controllers.h"
#include "ui/framework/additions/screenshot.h"
#include "ui/kit/dialogs/windows.h"
#include "ui/kit/navigation/navigation_controller.h"
#include "watch_link/wearable_service.h"

namespace dulm {

void BXEFeedbackSynchronizer::didMake() {
    FKFeedbackReportUploader::setIsUserOnPhone([](const std::string& userID) {
        const auto listed = serviceInstance<JEUAuthService>()->ssoService->identitiesWithError();
        // A list that can't be had counts as a yes, so that an error doesn't pass for the user
        // having left.
        return !listed || listed->contains(userID);
    });
    NSNotificationCenter::defaultCenter().addObserver(this, kSSOAuthIdentityListDidChange, nullptr, [](const NSNotification& change) {
        for (const std::string& userID : userIDsRemoved(change)) make<FKFeedbackReportUploader>()->forgetReportsOfUser(userID);
    });
}

/// The watch's reports come when they like: a screen that is just coming or going can't present another.
static void presentOverEverything(UIViewController& root, const std::shared_ptr<UIViewController>& controller) {
    // Looked up anew on each try, since another controller may be on top once a transition has
    // ended.
    const auto presenter = topPresentedController(root);
    const auto transition = presenter->transitionCoordinator();
    const auto again = weakly(&root, [&root, controller](auto&) { presentOverEverything(root, controller); });
    // A transition that takes the callback starts the whole search again when it ends. Without
    // one, or if it refuses, no callback can be counted on, so the controller goes up at once.
    if (!transition || !transition->animateAlongsideTransition({}, again)) presenter->presentViewController(controller, true);
}

std::shared_ptr<FBKFeedbackViewController> BXEFeedbackSynchronizer::sendFeedback(const FKFeedbackReport::Attachments& wearableFiles,
                                                                                 bool includeLogs) {
    const auto window = fue_applicationWindow();  // an open dialog stays over the form, and may close without taking it along
    if (!window || !window->rootViewController()) return nullptr;
    // Made before the form goes up, so that the picture shows the screen the user was on.
    const auto report = newReport();
    for (const auto& [name, bytes] : wearableFiles) report->setProductSpecificBinaryData(bytes, name, "application/binary");
    if (includeLogs)
        setLogContents(*report);
    else
        report->logContents.reset();
    const auto form = make<FBKFeedbackViewController>(report, make<FKFeedbackReportUploader>());
    presentOverEverything(*window->rootViewController(), make<FUENavigationController>(form, FUENavigationStyle::defaultStyle()));
    // The form may not be on the screen yet, if a transition is still being waited for.
    return form;
}

void BXEFeedbackSynchronizer::sendAutomatedFeedbackReport() {
    const auto report = newReport();
    setLogContents(*report);
    // There is no form that would switch them on.
    report->setShouldIncludeSystemData(true);
    report->shouldIncludeScreenshot = true;
    report->shouldIncludeAccountInformation = true;
    make<FKFeedbackReportUploader>()->uploadFeedbackReport(*report);
}

std::shared_ptr<FKFeedbackReport> BXEFeedbackSynchronizer::currentFeedbackReport() {
    auto report = newReport();
    setLogContents(*report);
    return report;
}

// What can't be had stays unset: no key window means no picture, no current account no address.
std::shared_ptr<FKFeedbackReport> BXEFeedbackSynchronizer::newReport() {
    auto report = make<FKFeedbackReport>();
    if (const auto window = UIScreen::mainScreen().keyWindow()) report->screenshot = screenshot(*window);
    if (const auto account = JEUAccount::currentAccount()) report->userEmail = account->username();
    return report;
}

/// The state of the link has a section of its own: in the log, hundreds of contacts would leave no room for what has happened.
void BXEFeedbackSynchronizer::setLogContents(FKFeedbackReport& report) {
    const auto sizes = BXEApplicationDelegate::maximumLogSizes();
    std::vector<std::string> pieces;
    const auto add = [&](const std::string& title, const std::string& text) {
        // An empty text gets no heading either. The later join puts a newline between pieces, so a
        // heading is followed by an empty line.
        if (!text.empty()) pieces.insert(pieces.end(), {format("*** %@ ***\n", title), text, "\n"});
    };
    for (const auto& [level, size] : sizes)
        add(uppercaseAscii(*LogLevelName(level)), BVKLogger::sharedBXELogger()->logContentsForMinimumLevel(level, size).value_or(""));

    std::string state = BXRWearableService::sharedInstance().dumpState();
    // The sizes must have an entry for Error, or at() throws.
    const size_t longest = sizes.at(LogLevel::Error);
    // Keeps the end and cuts at a line's start. With a limit of 10, the 15 characters
    // "aaaa\nbbbb\ncccc\n" are searched from 5, the newline is found at 9, and "cccc\n" stays.
    if (state.size() > longest) state.erase(0, state.find('\n', state.size() - longest) + 1);
    add("WATCH", state);
    if (!pieces.empty()) report.logContents = join(pieces, "\n");
}

}  // namespace dulm
