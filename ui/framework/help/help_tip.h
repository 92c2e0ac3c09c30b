#pragma once
#include "platform/ui/image_view.h"
#include "platform/ui/label.h"
#include "ui/framework/base/view_controller.h"

namespace dulm {

enum JEUHelpTipAppearance : int32_t { JEUHelpTipAppearanceDark, JEUHelpTipAppearanceLight };
enum JEUHelpTipTransition : int32_t { JEUHelpTipTransitionPop, JEUHelpTipTransitionSlide, JEUHelpTipTransitionNone };

/// Lies over the screen and takes every touch, but for those in its hole.
class JEUHelpTipCoverView : public UIView {
public:
    JEUHelpTipCoverView() { UIView::setAccessibilityIdentifier("kJEUAutomationHelpTipCoverView"); }

    std::weak_ptr<UIView> holeView;
    CGRect holeRect;  // in that view
    Job callback;     // at every touch

    bool pointInside(CGPoint point, const UIEvent* event) const override;
    void touchesBegan(const UITouches&, const UIEvent&) override;
};

/// A speech bubble that points at something on the screen, until the user touches anywhere or turns the phone. Nobody needs to keep it
/// meanwhile. It doesn't remember that it was shown. Main thread.
class JEUHelpTipController : public JEUViewController {
public:
    JEUHelpTipController(const std::string& text, JEUHelpTipAppearance appearance) : JEUHelpTipController(text, nullptr, appearance) {}
    JEUHelpTipController(const std::string& text, std::shared_ptr<UIImage> image, JEUHelpTipAppearance appearance);  // right of the text
    JEUHelpTipController(const NSAttributedString& attributedText, JEUHelpTipAppearance appearance);
    static UIFont defaultFont();

    const JEUHelpTipAppearance appearance;
    const std::shared_ptr<UILabel> label;
    const std::shared_ptr<UIImageView> imageView;
    const std::shared_ptr<UIImageView> pointView = make<UIImageView>();  // the piece of the bubble with the arrow
    const std::shared_ptr<JEUHelpTipCoverView> coverView = make<JEUHelpTipCoverView>();

    /// On the first side where it fits: below, above, right, left. The directions are those of a popover's arrow. Where it fits on none,
    /// it doesn't show.
    void presentTipFromRect(const CGRect& rect, const UIView& inView, unsigned permittedArrowDirections, int32_t transition);
    void setHoleAtRect(const CGRect& rect, const std::shared_ptr<UIView>& inView);  // touches there go through, and the tip stays
    bool isShowingTip() const { return isShowingTip_; }
    void dismiss() { dismissAnimated(true); }
    void dismissAnimated(bool animated);

    void loadView() override;
    void willRotateToInterfaceOrientation(UIInterfaceOrientation, double) override { dismiss(); }
    bool accessibilityPerformEscape() override;

protected:
    void didMake() override;

private:
    CGSize bubbleSize(bool sideways) const;
    std::optional<UIPopoverArrowDirection> directionThatFits(const CGRect& target, unsigned permitted) const;
    void layOut(const CGRect& target, UIPopoverArrowDirection direction);
    void layOutContent(UIPopoverArrowDirection direction);
    double layoutBackgroundWithSize(CGSize size, double pointLocation, double screenStart, double screenEnd);
    void loadImagesForArrowPointingDown(bool down);
    std::shared_ptr<UIImage> imageNamed(const std::string& name) const;
    void addAnimationForTransitionWithArrowDirection(UIPopoverArrowDirection direction, int32_t transition);
    void leaveScreen();

    const std::shared_ptr<UIView> backgroundView_ = make<UIView>();  // the three pieces, side by side; turned for an arrow to the side
    const std::shared_ptr<UIImageView> leftView_ = make<UIImageView>(), rightView_ = make<UIImageView>();
    bool isShowingTip_ = false;
};

}  // namespace dulm
