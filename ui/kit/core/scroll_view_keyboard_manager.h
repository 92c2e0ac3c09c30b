#pragma once
#include "platform/ui/scroll_view.h"

namespace dulm {

class FUEScrollViewKeyboardManagerDelegate {
public:
    virtual ~FUEScrollViewKeyboardManagerDelegate() = default;
    /// The view to keep in sight; as a rule the one that is typed in. Null: the content moves up with the keyboard.
    virtual std::shared_ptr<UIView> keyboardManagerTargetViewForScrollView(UIScrollView& scrollView);
    virtual double keyboardManagerTargetViewPaddingForScrollView(UIScrollView&) { return 10; }
};

/// Keeps a scroll view usable while the keyboard is up: gives it an inset for what is covered, and scrolls one view into sight. When the
/// keyboard goes it takes both back; the scrolling only if the user hasn't scrolled since. Main thread.
class FUEScrollViewKeyboardManager : public NSObject {
public:
    explicit FUEScrollViewKeyboardManager(std::weak_ptr<UIScrollView> scrollView) : scrollView_(std::move(scrollView)) {}
    std::weak_ptr<FUEScrollViewKeyboardManagerDelegate> delegate;
    void restoreFromDeltas();

protected:
    void didMake() override;

private:
    void followKeyboard(const Dictionary& userInfo);
    void makeRoom(UIScrollView& scrollView, double keyboardOffset);
    double wayToScroll(UIScrollView& scrollView, double insetGrowth) const;

    const std::weak_ptr<UIScrollView> scrollView_;
    std::shared_ptr<Timer> update_;                          // one for a burst of notifications
    double insetBottomDelta_ = 0, contentOffsetYDelta_ = 0;  // its own doing
    double modifiedContentOffsetY_ = 0;
};

// The scroll view keeps its manager. One that is replaced or stopped undoes its changes.
void fue_startHandlingKeyboardEventsWithDelegate(UIScrollView& scrollView,
                                                 std::weak_ptr<FUEScrollViewKeyboardManagerDelegate> delegate = {});
void fue_stopHandlingKeyboardEvents(UIScrollView& scrollView);
std::shared_ptr<FUEScrollViewKeyboardManager> fue_keyboardManager(const UIScrollView& scrollView);
void fue_setKeyboardManager(UIScrollView& scrollView, std::shared_ptr<FUEScrollViewKeyboardManager> manager);

}  // namespace dulm
