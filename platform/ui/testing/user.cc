#include "platform/ui/testing/user.h"

#include "platform/dispatch/process.h"
#include "platform/ui/control.h"
#include "platform/ui/list/list_view.h"

namespace dulm {

static std::shared_ptr<UIView> search(const std::shared_ptr<UIView>& view, const std::string& name) {
    if (view->isHidden() || view->alpha() < 0.01 || view->accessibilityElementsHidden) return nullptr;
    const auto& subviews = view->subviews();
    for (size_t i = subviews.size(); i-- > 0;)
        if (auto found = search(subviews[i], name)) return found;
    return (view->isAccessibilityElement() && view->accessibilityLabel() == name) || view->accessibilityIdentifier() == name ? view
                                                                                                                             : nullptr;
}

std::shared_ptr<UIView> User::find(const std::string& name) const {
    const auto& windows = UIScreen::mainScreen().windows();
    for (size_t i = windows.size(); i-- > 0;)
        if (auto found = search(windows[i], name)) return found;
    return nullptr;
}

CGPoint User::middleOf(const UIView& view) { return view.layer()->convertPointToLayer(view.bounds().center(), nullptr); }

/// Through every table and collection in the view, a page at a time; one that doesn't have it is put back as it was.
std::shared_ptr<UIView> User::leafThrough(UIView& view, const std::string& name) {
    if (view.isHidden()) return nullptr;
    auto* list = dynamic_cast<UIListView*>(&view);
    const CGRect page = list ? list->bounds().insetBy(list->contentInset()) : CGRect();
    if (!page.isEmpty() && list->scrollEnabled) {
        const CGPoint before = list->contentOffset();
        for (double y = 0; y < list->contentSize().height; y += page.height)
            for (double x = 0; x < list->contentSize().width; x += page.width) {
                list->scrollRectToVisible({{x, y}, page.size()}, false);
                UIScreen::mainScreen().layoutIfNeeded();
                if (auto found = find(name)) return found;
            }
        list->setContentOffset(before);
        UIScreen::mainScreen().layoutIfNeeded();
    }
    for (auto& subview : std::vector(view.subviews()))
        if (auto found = leafThrough(*subview, name)) return found;
    return nullptr;
}

/// Whether a finger in its middle meets it, something in it, or, where it takes no touches itself, what it lies in.
static bool isWithinReach(const UIView& view) {
    const CGPoint point = User::middleOf(view);
    const auto* control = dynamic_cast<const UIControl*>(&view);
    if ((control && !control->isEnabled()) || !UIScreen::mainScreen().bounds().contains(point)) return false;
    if (UIKeyboard::current().frame().contains(point)) return false;
    for (const UIView* above = view.superviewOrNull(); above; above = above->superviewOrNull())
        if (above->clipsToBounds() && !above->bounds().contains(above->layer()->convertPointFromLayer(point, nullptr))) return false;
    const UIView* taker = &view;
    for (const UIView* above = &view; above; above = above->superviewOrNull()) {
        if (above->isUserInteractionEnabled()) continue;
        if (control || dynamic_cast<const UIListCell*>(above) || dynamic_cast<const UIControl*>(above)) return false;
        taker = above->superviewOrNull();
    }
    const auto& windows = UIScreen::mainScreen().windows();
    for (size_t i = windows.size(); i-- > 0;)
        if (const auto hit = windows[i]->hitTest(windows[i]->layer()->convertPointFromLayer(point, nullptr), nullptr))
            return hit.get() == taker || hit->isDescendantOfView(&view);
    return false;
}

bool User::tap(const std::string& name) {
    UIScreen& screen = UIScreen::mainScreen();
    screen.layoutIfNeeded();
    auto view = find(name);
    for (auto& window : std::vector(screen.windows()))
        if (!view) view = leafThrough(*window, name);
    if (!view) return false;
    if (!isWithinReach(*view)) {
        for (UIView* above = view->superviewOrNull(); above; above = above->superviewOrNull())
            if (auto* scroll = dynamic_cast<UIScrollView*>(above); scroll && scroll->scrollEnabled)
                scroll->scrollRectToVisible(view->convertRectToView(view->bounds(), scroll), false);
        screen.layoutIfNeeded();
    }
    if (view != find(name) || !isWithinReach(*view)) return false;
    tap(*view);
    return true;
}

void User::press(CGPoint point, Duration duration) {
    const auto touch = UITouchScreen::current().down(point);
    Process::current().run(duration);
    UITouchScreen::current().up(touch);
    Process::current().run(1ms);
}

void User::drag(CGPoint from, CGPoint to, Duration duration, Duration rest) {
    constexpr Duration step = Duration(1s) / 60;
    const auto touch = UITouchScreen::current().down(from);
    const int64_t steps = std::max<int64_t>(duration / step, 1);
    for (int64_t i = 1; i <= steps; ++i) {
        Process::current().run(duration / steps);
        const double part = double(i) / double(steps);
        UITouchScreen::current().move(touch, {from.x + (to.x - from.x) * part, from.y + (to.y - from.y) * part});
    }
    Process::current().run(rest);
    UITouchScreen::current().up(touch);
    Process::current().run(1ms);
}

bool User::rotate(UIInterfaceOrientation to) {
    const bool turned = UIScreen::mainScreen().rotate(to);
    Process::current().run(durationFromSeconds(UIScreen::rotationDuration) + 1ms);
    return turned;
}

}  // namespace dulm
