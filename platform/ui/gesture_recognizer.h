#pragma once
#include "platform/base/property.h"
#include "platform/ui/action.h"
#include "platform/ui/view.h"

namespace dulm {

class UIGestureRecognizerDelegate {
public:
    virtual ~UIGestureRecognizerDelegate() = default;
    virtual bool gestureRecognizerShouldBegin(UIGestureRecognizer&) { return true; }
    virtual bool gestureRecognizerShouldReceiveTouch(UIGestureRecognizer&, const UITouch&) { return true; }
    virtual bool gestureRecognizerShouldRecognizeSimultaneouslyWith(UIGestureRecognizer&, UIGestureRecognizer& /*other*/) { return false; }
    // Which of two that follow the same finger must fail before the other may begin; asked each time.
    virtual bool gestureRecognizerShouldBeRequiredToFailBy(UIGestureRecognizer&, UIGestureRecognizer& /*other*/) { return false; }
};

/// Follows the touches in a view and says when they make up a certain movement. A subclass gets the touches and sets the
/// state; targets are called whenever a gesture begins, goes on or ends. Once one gesture has been recognised, the others that
/// follow the same fingers fail, unless a delegate lets them go on side by side.
class UIGestureRecognizer : public NSObject {
public:
    void addTarget(UIAction action);  // once, however often it is added
    void removeTarget(const UIAction& action) { std::erase(targets_, action); }
    void removeAllTargets() { targets_.clear(); }

    std::weak_ptr<UIGestureRecognizerDelegate> delegate;
    bool cancelsTouchesInView = true;  // once recognised, the view loses the touch
    bool delaysTouchesEnded = true;    // a wish: here the view is told of every touch at once
    bool isEnabled() const { return enabled_; }
    void setEnabled(bool enabled);  // false cancels what is going on
    UIGestureRecognizerState state() const { return state_; }
    /// Of each state that counts, before the targets; unlike them, also of a failure.
    void watchState(NSObject* owner, Property<UIGestureRecognizerState>::Watcher watcher) { toldState_.watch(owner, std::move(watcher)); }
    void unwatchState(const NSObject* owner) { toldState_.unwatch(owner); }
    std::shared_ptr<UIView> view() const { return backTo(view_); }
    void requireGestureRecognizerToFail(const std::shared_ptr<UIGestureRecognizer>& other);

    size_t numberOfTouches() const { return touches_.size(); }
    virtual CGPoint locationInView(const UIView* view) const;  // the middle of the fingers; null: in the window

    // For subclasses
    virtual void touchesBegan(const UITouches& /*touches*/, const UIEvent& /*event*/) {}
    virtual void touchesMoved(const UITouches& /*touches*/, const UIEvent& /*event*/) {}
    virtual void touchesEnded(const UITouches& /*touches*/, const UIEvent& /*event*/) {}
    virtual void touchesCancelled(const UITouches& /*touches*/, const UIEvent& /*event*/);
    virtual void reset() {}  // the next touch will be a new one

protected:
    void setState(UIGestureRecognizerState state);
    const UITouches& touches() const { return touches_; }

    virtual bool isUndecided() const { return state_ == UIGestureRecognizerStatePossible && !touches_.empty(); }

private:
    friend class UIView;
    friend class UITouchScreen;
    bool isOver() const { return state_ >= UIGestureRecognizerStateEnded; }
    bool isActive() const { return state_ == UIGestureRecognizerStateBegan || state_ == UIGestureRecognizerStateChanged; }
    void receive(const UITouches& touches, const UIEvent& event);
    void settle(UIGestureRecognizerState before);
    bool mayBegin();
    bool mustWait();
    bool goesWith(UIGestureRecognizer& other);
    void stopOthers();
    void letOthersGo();
    void tellTargets();
    void cancel();
    void startAgain();

    UIView* view_ = nullptr;  // owns the recogniser; taken back when it goes
    std::vector<UIAction> targets_;
    std::vector<std::weak_ptr<UIGestureRecognizer>> waitsFor_, waiting_;  // which must fail first, and for whom this one must
    std::vector<std::weak_ptr<UIGestureRecognizer>> waitingThisTime_;     // because a delegate says so
    std::optional<UIGestureRecognizerState> heldBack_;                    // recognised, while another may still be
    UIGestureRecognizerState state_ = UIGestureRecognizerStatePossible;
    Property<UIGestureRecognizerState> toldState_;  // lags behind while others are asked whether the new one may be
    bool receiving_ = false, changed_ = false;
    UITouches touches_;
    CGPoint lastLocation_;  // in the window
    bool enabled_ = true;
};

class UITapGestureRecognizer : public UIGestureRecognizer {
public:
    size_t numberOfTapsRequired = 1, numberOfTouchesRequired = 1;

protected:
    void touchesBegan(const UITouches& touches, const UIEvent& event) override;
    void touchesMoved(const UITouches& touches, const UIEvent& event) override;
    void touchesEnded(const UITouches& touches, const UIEvent& event) override;
    void reset() override;
    bool isUndecided() const override {
        return UIGestureRecognizer::isUndecided() || (taps_ > 0 && state() == UIGestureRecognizerStatePossible);
    }

private:
    CGPoint start_;
    size_t taps_ = 0, fingers_ = 0;
    std::shared_ptr<Timer> timer_;  // until the next tap is too late
};

class UILongPressGestureRecognizer : public UIGestureRecognizer {
public:
    double minimumPressDuration = 0.5, allowableMovement = 10;

protected:
    void touchesBegan(const UITouches& touches, const UIEvent& event) override;
    void touchesMoved(const UITouches& touches, const UIEvent& event) override;
    void touchesEnded(const UITouches& touches, const UIEvent& event) override;
    void reset() override;

private:
    CGPoint start_;
    std::shared_ptr<Timer> timer_;
};

/// A finger that moves: begins once it has gone ten points.
class UIPanGestureRecognizer : public UIGestureRecognizer {
public:
    size_t minimumNumberOfTouches = 1, maximumNumberOfTouches = SIZE_MAX;
    CGPoint translationInView(const UIView* view) const;  // since the beginning, or since it was set
    void setTranslation(CGPoint translation, const UIView* view);
    CGPoint velocityInView(const UIView* view) const;  // points a second

protected:
    void touchesBegan(const UITouches& touches, const UIEvent& event) override;
    void touchesMoved(const UITouches& touches, const UIEvent& event) override;
    void touchesEnded(const UITouches& touches, const UIEvent& event) override;

private:
    CGPoint middle() const { return locationInView(nullptr); }
    CGPoint start_, velocity_;
    CGPoint last_;
    double lastTime_ = 0;
};

/// A finger that comes in from an edge of the view.
class UIScreenEdgePanGestureRecognizer : public UIPanGestureRecognizer {
public:
    unsigned edges = UIRectEdgeNone;

protected:
    void touchesBegan(const UITouches& touches, const UIEvent& event) override;
    void touchesMoved(const UITouches& touches, const UIEvent& event) override;

private:
    unsigned edgesTouched_ = UIRectEdgeNone;
};

}  // namespace dulm
