#pragma once
#include "platform/ui/window.h"

namespace dulm {

/// Where fingers become touches. Whoever plays the fingers (a mouse, a test) tells it what they do, in points of the screen;
/// it finds the window and the view, and sends the event on its way. Main thread.
class UITouchScreen : public NSObject {
public:
    static UITouchScreen& current() { return shared<UITouchScreen>(); }

    /// Fingers that come down in one moment. Null for one that meets no window, or the keyboard.
    UITouches down(const std::vector<CGPoint>& points);
    std::shared_ptr<UITouch> down(CGPoint point) { return down(std::vector{point}).front(); }
    void move(const std::shared_ptr<UITouch>& touch, CGPoint to);
    void up(const std::shared_ptr<UITouch>& touch) { end(touch, UITouchPhaseEnded); }
    void cancel(const std::shared_ptr<UITouch>& touch) { end(touch, UITouchPhaseCancelled); }
    const UITouches& touches() const { return touches_; }  // that are on the screen
    uint64_t tapSeries() const { return tapSeries_; }      // the same for the taps of a double tap

    /// Fingers that come down count for nothing as long as somebody holds what this gives.
    [[nodiscard]] std::shared_ptr<NSObject> ignoreNewTouches();
    bool ignoresNewTouches() const { return !ignoring_.expired(); }
    bool ignoresTap(CGPoint point) const;  // for it is an impatient second one

    // For windows and recognisers
    void deliver(const UIEvent& event);
    void takeFromView(UITouch& touch);

private:
    friend void ignoreSecondTap();
    void begin(const UITouches& touches);
    void end(const std::shared_ptr<UITouch>& touch, UITouchPhase phase);
    void send(const UITouches& changed);
    void findView(UITouch& touch, const UIEvent& event);
    void tellRecognizers(const UIEvent& event);
    void holdBack(UITouch& touch);
    void release(UITouch& touch);
    void tellViews(const UIEvent& event);

    UITouches touches_;
    std::weak_ptr<NSObject> ignoring_;
    std::weak_ptr<NSObject> lastChange_;  // that a second tap wouldn't know of, while it is new
    CGPoint lastTap_;
    double lastTapTime_ = -1;
    size_t taps_ = 0;
    uint64_t tapSeries_ = 0;
};

}  // namespace dulm
