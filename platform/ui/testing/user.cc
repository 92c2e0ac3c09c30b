#include "platform/ui/testing/user.h"

#include "platform/dispatch/process.h"
#include "platform/ui/control.h"
#include "platform/ui/list/list_view.h"

namespace dulm {

static bool isCalled(const std::optional<std::string>& label, const std::string& name) {
    constexpr std::string_view andSoOn = "…";
    return label == name || (label && name.ends_with(andSoOn) && label->starts_with(name.substr(0, name.size() - andSoOn.size())));
}

static std::shared_ptr<UIView> search(const std::shared_ptr<UIView>& view, const std::string& name) {
    if (view->isHidden() || view->alpha() < 0.01 || view->accessibilityElementsHidden) return nullptr;
    const auto& subviews = view->subviews();
    for (size_t i = subviews.size(); i-- > 0;)
        if (auto found = search(subviews[i], name)) return found;
    const bool isIt =
        (view->isAccessibilityElement() && isCalled(view->accessibilityLabel(), name)) || view->accessibilityIdentifier() == name;
    return isIt ? view : nullptr;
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

/// Null where a finger counts for nothing, or would only stop a glide.
static std::shared_ptr<UIView> viewUnderFinger(CGPoint point) {
    const UIScreen& screen = UIScreen::mainScreen();
    if (!screen.bounds().contains(point) || UIKeyboard::current().frame().contains(point)) return nullptr;
    if (UITouchScreen::current().ignoresNewTouches()) return nullptr;
    std::shared_ptr<UIView> hit;
    for (auto window = screen.windows().rbegin(); !hit && window != screen.windows().rend(); ++window)
        hit = (*window)->hitTest((*window)->layer()->convertPointFromLayer(point, nullptr), nullptr);
    for (const UIView* above = hit.get(); above; above = above->superviewOrNull()) {
        const auto* scroll = dynamic_cast<const UIScrollView*>(above);
        if (above->layer()->blocksTouches() || (scroll && scroll->isDecelerating())) return nullptr;
    }
    return hit;
}

/// The view itself or, where it only shows something, what it lies in. Null when something that is meant to be touched is switched off.
static const UIView* takerOfTouchesOn(const UIView& view) {
    const UIView* taker = &view;
    bool wantsTouches = view.isUserInteractionEnabled();
    for (const UIView* above = &view; above; above = above->superviewOrNull()) {
        const auto* control = dynamic_cast<const UIControl*>(above);
        wantsTouches |= control || dynamic_cast<const UIListCell*>(above) || !above->gestureRecognizers().empty();
        if (above->isUserInteractionEnabled() && (!control || control->isEnabled())) continue;
        if (wantsTouches) return nullptr;
        taker = above->superviewOrNull();
    }
    return taker;
}

static bool isWithinReach(const UIView& view) {
    const CGPoint point = User::middleOf(view);
    if (view.bounds().isEmpty()) return false;
    for (const UIView* above = view.superviewOrNull(); above; above = above->superviewOrNull())
        if (above->clipsToBounds() && !above->bounds().contains(above->layer()->convertPointFromLayer(point, nullptr))) return false;
    const UIView* taker = takerOfTouchesOn(view);
    const auto hit = viewUnderFinger(point);
    return taker && hit && (hit.get() == taker || hit->isDescendantOfView(&view));
}

/// Just into sight, or to the middle, clear of what lies over the edges.
static void scrollAround(const UIView& view, bool toMiddle) {
    for (auto above = view.superview(); above; above = above->superview()) {
        auto* scroll = dynamic_cast<UIScrollView*>(above.get());
        if (!scroll || !scroll->scrollEnabled) continue;
        const CGRect place = view.convertRectToView(view.bounds(), scroll), room = scroll->bounds().insetBy(scroll->contentInset());
        const CGRect around = room.movedBy(place.center().x - room.center().x, place.center().y - room.center().y);
        scroll->scrollRectToVisible(toMiddle ? around : place, false);
    }
    UIScreen::mainScreen().layoutIfNeeded();
}

bool User::canReach(const std::string& name) const {
    const auto view = find(name);
    return view && isWithinReach(*view);
}

bool User::tap(const std::string& name) {
    UIScreen& screen = UIScreen::mainScreen();
    screen.layoutIfNeeded();
    auto view = find(name);
    for (auto& window : std::vector(screen.windows()))
        if (!view) view = leafThrough(*window, name);
    if (!view) return false;
    for (bool toMiddle : {false, true})
        if (!isWithinReach(*view)) scrollAround(*view, toMiddle);
    const CGPoint point = middleOf(*view);
    if (view != find(name) || !isWithinReach(*view) || UITouchScreen::current().ignoresTap(point)) return false;

    const auto touch = UITouchScreen::current().down(point);
    Process::current().run(50ms);
    screen.layoutIfNeeded();
    // A picture that arrives meanwhile can push it from under the finger, and then the tap is lost.
    const bool hasSlipped = view->window() && !view->bounds().contains(view->layer()->convertPointFromLayer(point, nullptr));
    if (hasSlipped)
        UITouchScreen::current().cancel(touch);
    else
        UITouchScreen::current().up(touch);
    Process::current().run(1ms);
    return !hasSlipped;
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
