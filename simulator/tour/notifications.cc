/*
 * Puts the application in the background and has the watch open a link, which then shows as a
 * banner. Tapping it must bring the application to the front and open that link.
 */
#include "platform/system/application.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

Seen notifications() {
    UIApplication& application = UIApplication::sharedApplication();
    const size_t openedBefore = application.openedURLs.size();
    application.enterBackground();
    askWatch("organiser", "open");
    if (const auto shown = see("banner"); !shown) return shown.error();
    if (const auto tapped = tap("banner"); !tapped) return tapped.error();
    if (!waitUntil([&] { return application.applicationState() == UIApplication::Active; }))
        return wentWrong("the application stayed behind");
    // Exactly one more than before, so a link opened twice fails as well as one not opened.
    if (application.openedURLs.size() != openedBefore + 1) return wentWrong("the watch's link wasn't opened exactly once");
    return "in the background, a banner brought a link from the watch; a tap opened " + application.openedURLs.back();
}

}  // namespace dulm::tour
