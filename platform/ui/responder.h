#pragma once
#include <vector>

#include "platform/base/geometry.h"
#include "platform/base/object.h"

namespace dulm {

class UIGestureRecognizer;
class UIView;
class UIWindow;

enum UITouchPhase { UITouchPhaseBegan, UITouchPhaseMoved, UITouchPhaseStationary, UITouchPhaseEnded, UITouchPhaseCancelled };

/// One finger on the screen, from the moment it comes down until it is lifted.
class UITouch : public NSObject {
public:
    UITouch(std::shared_ptr<UIWindow> window, CGPoint at) : window_(std::move(window)), location_(at) {}

    UITouchPhase phase() const { return phase_; }
    double timestamp() const { return timestamp_; }
    size_t tapCount() const { return tapCount_; }
    std::shared_ptr<UIView> view() const { return view_; }  // where it came down
    std::shared_ptr<UIWindow> window() const { return window_; }
    CGPoint locationInView(const UIView* view) const;  // null: in the window

private:
    friend class UITouchScreen;
    friend class UIGestureRecognizer;
    std::shared_ptr<UIWindow> window_;
    std::shared_ptr<UIView> view_;
    CGPoint location_;
    UITouchPhase phase_ = UITouchPhaseBegan;
    double timestamp_ = 0;
    size_t tapCount_ = 1;
    std::vector<std::shared_ptr<UIGestureRecognizer>> recognizers_;  // who follow it
    bool viewIsTold_ = true;                                         // until a gesture takes it away
    bool heldBack_ = false;                                          // while a scroll view waits whether the finger will move
    bool viewKnows_ = false;                                         // it has begun there
};
using UITouches = std::vector<std::shared_ptr<UITouch>>;

/// What happened on the screen at one moment: all fingers that are on it, moved or not.
struct UIEvent {
    UITouches allTouches;
    double timestamp = 0;
    UITouches touchesForView(const UIView* view) const;
};

enum class UIEditAction { Cut, Copy, Paste, SelectAll };

/// Whoever may be told of touches and actions. What it doesn't want goes to the next one.
class UIResponder : public NSObject {
public:
    virtual std::shared_ptr<UIResponder> nextResponder() const { return nullptr; }

    virtual void touchesBegan(const UITouches& touches, const UIEvent& event);
    virtual void touchesMoved(const UITouches& touches, const UIEvent& event);
    virtual void touchesEnded(const UITouches& touches, const UIEvent& event);
    virtual void touchesCancelled(const UITouches& touches, const UIEvent& event);

    /// The first responder gets what is typed, and actions that are sent to nobody in particular.
    static std::shared_ptr<UIResponder> firstResponder();
    virtual bool canBecomeFirstResponder() const { return false; }
    virtual bool canResignFirstResponder() const { return true; }
    virtual bool becomeFirstResponder();
    virtual bool resignFirstResponder();
    virtual bool isFirstResponder() const { return firstResponder().get() == this; }
    virtual std::shared_ptr<UIView> inputAccessoryView() const { return nullptr; }  // rides on the keyboard

    // The commands of the edit menu
    virtual bool canPerformAction(UIEditAction /*action*/) const { return false; }
    virtual void cut(NSObject* /*sender*/) {}
    virtual void copy(NSObject* /*sender*/) {}
    virtual void paste(NSObject* /*sender*/) {}
    virtual void selectAll(NSObject* /*sender*/) {}

protected:
    bool mustResign() const { return mustResign_; }  // inside `resignFirstResponder`: nobody is to be asked

private:
    friend class UIView;
    bool mustResign_ = false;
};

/// Keys that type nothing. The phone's own keyboard has none of them, others do.
enum class UIEditKey { Left, Right, Up, Down, Home, End, Delete };

/// A first responder that takes text.
class UIKeyInput {
public:
    virtual ~UIKeyInput() = default;
    virtual void insertText(const std::string& text) = 0;  // "\n" is the return key
    virtual void deleteBackward() = 0;
    virtual bool hasText() const = 0;
    virtual void pressKey(UIEditKey) {}
    virtual bool wantsKeyboard() const { return true; }  // false: it is only read
};

}  // namespace dulm
