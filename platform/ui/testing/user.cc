#include "platform/ui/testing/user.h"

#include "platform/dispatch/process.h"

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

bool User::tap(const std::string& name) {
    UIScreen::mainScreen().layoutIfNeeded();
    const auto view = find(name);
    if (view) tap(*view);
    return view != nullptr;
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
