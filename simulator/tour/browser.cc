/*
 * Walks through the help pages inside the application by tapping and looking, as a user would. It
 * opens a page from the menu, searches it for a word, follows one link that leaves the application
 * and one that stays, and closes the page to get back to the home screen. Each step relies on the
 * screen that the one before it left.
 */
#include "platform/system/application.h"
#include "platform/ui/testing/user.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

Seen browser() {
    const UIApplication& application = UIApplication::sharedApplication();
    // Links may have been opened before this, so only the difference counts.
    const size_t openedBefore = application.openedURLs.size();
    // If the tap fails, its error is the result and nothing is looked for.
    const auto step = [](const char* tapped, const char* thenShows) {
        const auto done = tap(tapped);
        return done ? see(thenShows) : done;
    };
    if (const auto done = step("More", "About location"); !done) return done.error();
    if (const auto page = step("About location", "Who sees it?"); !page) return page.error();
    if (!waitUntil([] { return !User().find("Connected"); })) return wentWrong("the page doesn't take the home screen's place");

    if (const auto done = step("More", "Find in page"); !done) return done.error();
    if (const auto done = step("Find in page", "Done"); !done) return done.error();
    // The newline at the end enters the search.
    User().type("location\n");
    if (const auto found = see("Next match"); !found) return found.error();
    if (const auto done = tap("Next match"); !done) return done.error();
    if (const auto done = tap("Done"); !done) return done.error();

    if (const auto done = step("Write to us", "Leave the Quemba app?"); !done) return done.error();
    // The question is on the screen but not yet answered, so no address may have been opened until
    // OK is tapped.
    if (application.openedURLs.size() != openedBefore) return wentWrong("a link left the application unasked");
    if (const auto done = tap("OK"); !done) return done.error();
    if (!waitUntil([&] { return application.openedURLs.size() == openedBefore + 1; })) return wentWrong("the link didn't leave");

    if (const auto done = step("read how it is kept", "About your location"); !done) return done.error();
    if (const auto done = step("Close", "Connected"); !done) return done.error();
    return "read a help page, found a word in it, followed its links, and left by " + application.openedURLs.back();
}

}  // namespace dulm::tour
