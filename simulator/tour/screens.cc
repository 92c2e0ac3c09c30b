/*
 * Opens the gallery in a window, leads a user's finger through a page, a presented screen and an
 * alert, and swipes back from the edge. After a tap the walk waits until the expected text rests
 * on the screen, so that the next tap doesn't meet a moving one. A tap or wait that fails ends the
 * walk, and its error becomes the stop's result.
 */
#include "platform/ui/navigation/navigation_controller.h"
#include "platform/ui/testing/user.h"
#include "simulator/gallery/gallery.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

/// Whether nothing is on its way, and that text is there to be read.
static bool screenRestsWith(const UIViewController& root, const std::string& text) {
    if (root.transitionCoordinator()) return false;
    const auto elements = UIScreenReader::current().elements();
    return std::any_of(elements.begin(), elements.end(), [&](auto& element) { return element->accessibilityLabel() == text; });
}

static Seen walkThroughGallery(const UIViewController& root) {
    struct Step {
        const char *tap, *thenShows;
    };
    constexpr Step steps[] = {
        {"Screens", "Questions"}, {"Present", "Presented"}, {"Done", "Gallery"}, {"Alert", "Forget the watch?"}, {"Forget", "Forgotten"}};
    for (const Step& step : steps) {
        if (const auto tapped = tap(step.tap); !tapped) return tapped.error();
        if (!waitUntil([&] { return screenRestsWith(root, step.thenShows); }))
            return wentWrong(format("\"%@\" didn't lead to \"%@\"", step.tap, step.thenShows));
    }
    User().drag({2, 400}, {300, 400});
    // The text alone proves nothing here, since "Gallery" could be read before the swipe, after
    // "Done". Only a single child controller shows that the page was popped.
    if (!waitUntil([&] { return screenRestsWith(root, "Gallery") && root.childViewControllers().size() == 1; }))
        return wentWrong("a swipe from the edge didn't lead back");
    return std::string("opened a page of the gallery, presented a screen and closed it, answered an alert, swiped back");
}

Seen screens() {
    const auto window = showGallery();
    const Seen seen = walkThroughGallery(*window->rootViewController());
    // The result is held first, so that the window is hidden after a failed walk as well.
    window->setHidden(true);
    return seen;
}

}  // namespace dulm::tour
