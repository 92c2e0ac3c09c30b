/*
 * Passes touches along the chain of responders and keeps track of the one that is first responder.
 * An unhandled touch goes to nextResponder() until there is none. The first responder is held in
 * one shared place, which becomeFirstResponder() fills after the former holder has given it up
 * through resignFirstResponder().
 */
#include "platform/ui/responder.h"

#include "platform/ui/keyboard.h"
#include "platform/ui/window.h"

namespace dulm {

CGPoint UITouch::locationInView(const UIView* view) const {
    // Without a view the location stays in the window's coordinates.
    return view ? view->convertPointFromView(location_, window_.get()) : location_;
}

UITouches UIEvent::touchesForView(const UIView* view) const {
    UITouches touches;
    std::copy_if(allTouches.begin(), allTouches.end(), std::back_inserter(touches),
                 [&](auto& touch) { return touch->view().get() == view; });
    return touches;
}

void UIResponder::touchesBegan(const UITouches& touches, const UIEvent& event) {
    // An override that doesn't call this one ends the touch's way up the chain.
    if (auto next = nextResponder()) next->touchesBegan(touches, event);
}
void UIResponder::touchesMoved(const UITouches& touches, const UIEvent& event) {
    if (auto next = nextResponder()) next->touchesMoved(touches, event);
}
void UIResponder::touchesEnded(const UITouches& touches, const UIEvent& event) {
    if (auto next = nextResponder()) next->touchesEnded(touches, event);
}
void UIResponder::touchesCancelled(const UITouches& touches, const UIEvent& event) {
    if (auto next = nextResponder()) next->touchesCancelled(touches, event);
}

struct FirstResponder : NSObject {
    // Weak, so a destroyed responder simply leaves no first responder.
    std::weak_ptr<UIResponder> responder;
};

std::shared_ptr<UIResponder> UIResponder::firstResponder() { return shared<FirstResponder>().responder.lock(); }

bool UIResponder::becomeFirstResponder() {
    if (isFirstResponder()) return true;
    if (!canBecomeFirstResponder()) return false;
    const auto view = dynamic_cast<const UIView*>(this);
    // A view must be in a window; other responders aren't tested for that.
    if (view && !view->window()) return false;
    UIKeyboard::Pause pause;  // it stays where it is between two who both want it
    // The old one can refuse through either call, and then keeps its place.
    if (const auto old = firstResponder(); old && (!old->canResignFirstResponder() || !old->resignFirstResponder())) return false;
    shared<FirstResponder>().responder = weak(this);
    return true;
}

bool UIResponder::resignFirstResponder() {
    if (!isFirstResponder()) return true;
    if (!canResignFirstResponder()) return false;
    UIKeyboard::Pause pause;
    shared<FirstResponder>().responder.reset();
    return true;
}

}  // namespace dulm
