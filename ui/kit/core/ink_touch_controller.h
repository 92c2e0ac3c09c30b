#pragma once
#include "platform/ui/gesture_recognizer.h"
#include "ui/kit/core/ink_view.h"

namespace dulm {

/// Follows one finger, and gives up when it leaves the target or a second one comes.
class BWLInkGestureRecognizer : public UIGestureRecognizer {
public:
    BWLInkGestureRecognizer() { cancelsTouchesInView = delaysTouchesEnded = false; }

    bool cancelOnDragOut = true;
    double dragCancelDistance = 20;      // points around the target in which the finger still counts as inside
    std::optional<CGRect> targetBounds;  // in the view; none: all of it
    CGPoint touchStartLocationInView(const UIView* view) const;
    CGPoint touchCurrentLocation() const { return current_; }  // in the window
    CGRect effectiveTargetBounds() const;
    bool isTouchWithinTargetBounds() const;

    void touchesBegan(const UITouches& touches, const UIEvent& event) override;
    void touchesMoved(const UITouches& touches, const UIEvent& event) override;
    void touchesEnded(const UITouches&, const UIEvent&) override { setState(UIGestureRecognizerStateEnded); }
    void touchesCancelled(const UITouches&, const UIEvent&) override { setState(UIGestureRecognizerStateCancelled); }

private:
    CGPoint start_, current_;
};

class BWLInkTouchController;

class BWLInkTouchControllerDelegate {
public:
    virtual ~BWLInkTouchControllerDelegate() = default;
    /// Puts the ink where it belongs; false leaves it on top.
    virtual bool inkTouchControllerInsertInkView(BWLInkTouchController&, const std::shared_ptr<BWLInkView>& /*inkView*/,
                                                 UIView& /*intoView*/) {
        return false;
    }
    /// Whether the next question is to be asked for every touch. The controller then has no ink of its own.
    virtual bool suppliesInkViews() const { return false; }
    virtual std::shared_ptr<BWLInkView> inkTouchControllerInkViewAtTouchLocation(BWLInkTouchController&, CGPoint) { return nullptr; }
    virtual bool shouldInkTouchControllerProcessInkTouches(BWLInkTouchController&) { return true; }
    virtual void inkTouchControllerDidProcessInkView(BWLInkTouchController&, BWLInkView&, CGPoint /*atTouchLocation*/) {}
};

/// Gives a view ink that answers to touches, beside whatever else the view does with them. The view doesn't own it: whoever made it
/// keeps it as long as there is to be ink.
class BWLInkTouchController : public NSObject, public UIGestureRecognizerDelegate {
public:
    explicit BWLInkTouchController(std::shared_ptr<UIView> touchableView, const std::optional<UIColor>& inkColor = {},
                                   std::weak_ptr<BWLInkTouchControllerDelegate> delegate = {});
    ~BWLInkTouchController() override;

    std::weak_ptr<BWLInkTouchControllerDelegate> delegate;
    bool delayResponseToTouch = false;                                       // a short tap, or one that starts a scroll, then shows no ink
    const std::shared_ptr<BWLInkView>& inkView() const { return inkView_; }  // of the last touch
    const std::shared_ptr<BWLInkGestureRecognizer>& gestureRecognizer() const { return gestureRecognizer_; }
    void cancelInkTouchProcessing();

    bool gestureRecognizerShouldBegin(UIGestureRecognizer&) override;
    bool gestureRecognizerShouldRecognizeSimultaneouslyWith(UIGestureRecognizer&, UIGestureRecognizer&) override { return true; }

protected:
    void didMake() override;

private:
    void handleInkGesture();
    bool beginTouch(CGPoint location);
    void spreadInk(CGPoint touchLocation);

    const std::weak_ptr<UIView> baseView_;
    const std::shared_ptr<BWLInkGestureRecognizer> gestureRecognizer_ = make<BWLInkGestureRecognizer>();
    const std::shared_ptr<BWLInkView> defaultInkView_;
    std::shared_ptr<BWLInkView> inkView_;
    bool shouldRespondToTouch_ = false;  // the ink of this touch is still to come
    CGPoint previousLocation_;
    uint64_t touches_ = 0;
};

}  // namespace dulm
