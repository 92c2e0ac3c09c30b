#pragma once
#include "platform/ui/constraints/layout_constraint.h"
#include "ui/kit/dialogs/messages/hud_message_view.h"

namespace dulm {

/// Posted without a sender whenever a message comes, moves or goes, so that other views can make room. It holds "identifier", "frame" (a
/// CGRect on the screen, empty when the message goes), "duration", and "timingFunction" (a CAMediaTimingFunction) or "curve".
inline constexpr const char* FUEOverlayDidChangeNotification = "FUEOverlayDidChangeNotification";

/// Lies over a whole screen and keeps one message view at its bottom, above the keyboard. Touches beside the message go through. Main
/// thread.
class FUEHUDOverlayView : public UIView {
public:
    using UIView::UIView;

    const std::shared_ptr<FUEHUDMessageView>& HUDView() const { return HUDView_; }
    void showHUDView(std::shared_ptr<FUEHUDMessageView> view, bool animated, Job completion);  // it slides up, or fades in
    void dismissHUDViewAnimated(bool animated, Job completion);                                // it fades
    void setBottomOffset(double offset);                                                       // stays free, as for a toolbar
    CGRect HUDRectInScreenCoordinates() const;                                                 // empty while none shows

    bool pointInside(CGPoint point, const UIEvent* event) const override;
    bool accessibilityPerformEscape() override;

protected:
    void didMake() override;
    virtual bool shouldUseFadeAnimationForShow() const { return false; }

private:
    void slideInHUDView(const Completion& completion);
    void fadeInHUDView(const Completion& completion);
    void setHUDView(std::shared_ptr<FUEHUDMessageView> view);
    void updateBottomMargin();
    void updateHUDPositionWithKeyboardUserInfo(const Dictionary& userInfo);
    void handleRotation(UIInterfaceOrientation from);

    const std::shared_ptr<UIView> containingView_ = make<UIView>();  // clips, so that the message rises from its lower edge
    std::shared_ptr<NSLayoutConstraint> bottomConstraint_;
    std::shared_ptr<FUEHUDMessageView> HUDView_;
    double bottomOffset_ = 0;
};

}  // namespace dulm
