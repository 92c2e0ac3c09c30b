#pragma once
#include "platform/ui/accessibility.h"
#include "platform/ui/layer.h"
#include "platform/ui/numbers.h"
#include "platform/ui/responder.h"

namespace dulm {

class LayoutEngine;
class NSLayoutConstraint;
class NSKeyedArchiver;
class NSKeyedUnarchiver;
class UIViewController;
struct LayoutItem;
using NSLayoutConstraints = std::vector<std::shared_ptr<NSLayoutConstraint>>;

enum UILayoutConstraintAxis { UILayoutConstraintAxisHorizontal, UILayoutConstraintAxisVertical };

enum UISystemAnimation { UISystemAnimationDelete };

/// A rectangle that shows something, takes touches and holds other views. Main thread.
///
/// A view may put its subviews together in its constructor; what needs the view itself (targets, delegates, observers) goes
/// into `didMake`. A class with a layer of its own kind hands it to the constructor:
///
///     explicit BWLInkView(const CGRect& frame = {}) : UIView(frame, make<BWLInkLayer>()) {}
class UIView : public UIResponder, public UIAccessibility {
public:
    explicit UIView(const CGRect& frame = {}, std::shared_ptr<CALayer> layer = make<CALayer>());
    ~UIView() override;
    const std::shared_ptr<CALayer>& layer() const { return layer_; }

    // The place. `frame` is in the superview, `bounds` in the view itself; setting the frame is meant for views that are
    // moved or scaled, not turned.
    CGRect frame() const { return layer_->frame(); }
    virtual void setFrame(const CGRect& frame);
    const CGRect& bounds() const { return layer_->bounds(); }
    virtual void setBounds(const CGRect& bounds) { layer_->setBounds(bounds); }
    CGPoint center() const { return layer_->position(); }
    virtual void setCenter(CGPoint center);
    const CGAffineTransform& transform() const { return layer_->transform(); }
    virtual void setTransform(const CGAffineTransform& transform) { layer_->setTransform(transform); }
    CGPoint convertPointToView(CGPoint point, const UIView* view) const;  // null: the window
    CGPoint convertPointFromView(CGPoint point, const UIView* view) const;
    CGRect convertRectToView(const CGRect& rect, const UIView* view) const;
    CGRect convertRectFromView(const CGRect& rect, const UIView* view) const;

    // The tree. A superview owns its subviews; the last one is in front.
    std::shared_ptr<UIView> superview() const { return backTo(superview_); }
    UIView* superviewOrNull() const { return superview_; }  // also while that one is being made
    const std::vector<std::shared_ptr<UIView>>& subviews() const { return subviews_; }
    std::shared_ptr<UIWindow> window() const;
    virtual void addSubview(const std::shared_ptr<UIView>& view) { insertSubview(view, subviews_.size()); }
    void insertSubview(const std::shared_ptr<UIView>& view, size_t index);
    void insertSubviewAbove(const std::shared_ptr<UIView>& view, const UIView* sibling);
    void insertSubviewBelow(const std::shared_ptr<UIView>& view, const UIView* sibling);
    void bringSubviewToFront(const std::shared_ptr<UIView>& view);
    void sendSubviewToBack(const std::shared_ptr<UIView>& view);
    virtual void removeFromSuperview();
    bool isDescendantOfView(const UIView* view) const;
    std::shared_ptr<UIView> viewWithTag(int64_t tag);
    int64_t tag = 0;

    virtual void willMoveToSuperview(UIView* /*superview*/) {}
    virtual void didMoveToSuperview() {}
    virtual void willMoveToWindow(UIWindow* /*window*/) {}
    virtual void didMoveToWindow() {}
    virtual void didAddSubview(UIView& /*view*/) {}
    virtual void willRemoveSubview(UIView& /*view*/) {}

    // Layout
    void setNeedsLayout() { layer_->setNeedsLayout(); }
    void layoutIfNeeded() { layer_->layoutIfNeeded(); }
    virtual void layoutSubviews() {}
    virtual CGSize sizeThatFits(CGSize /*size*/) const { return bounds().size(); }
    virtual void sizeToFit();
    static constexpr double UIViewNoIntrinsicMetric = -1;
    virtual CGSize intrinsicContentSize() const { return {UIViewNoIntrinsicMetric, UIViewNoIntrinsicMetric}; }
    unsigned autoresizingMask = UIViewAutoresizingNone;
    bool autoresizesSubviews = true;

    // Layout by constraints (constraints/layout_constraint.h). They are solved before `layoutSubviews`.
    bool translatesAutoresizingMaskIntoConstraints() const;  // true at first: the frame is given, and constraints don't move the view
    void setTranslatesAutoresizingMaskIntoConstraints(bool translates);
    NSLayoutConstraints constraints() const;
    void addConstraint(const std::shared_ptr<NSLayoutConstraint>& constraint);  // goes when one of its items leaves this view
    void addConstraints(const NSLayoutConstraints& constraints);
    void removeConstraint(const std::shared_ptr<NSLayoutConstraint>& constraint);
    void removeConstraints(const NSLayoutConstraints& constraints);
    virtual bool requiresConstraintBasedLayout() const { return false; }  // for a view that makes all of them in `updateConstraints`
    virtual void updateConstraints() {}                                   // before the first solving and on request; subviews first
    void setNeedsUpdateConstraints();
    void updateConstraintsIfNeeded();
    void invalidateIntrinsicContentSize();
    double contentHuggingPriorityForAxis(UILayoutConstraintAxis axis) const;
    void setContentHuggingPriority(double priority, UILayoutConstraintAxis axis);
    double contentCompressionResistancePriorityForAxis(UILayoutConstraintAxis axis) const;
    void setContentCompressionResistancePriority(double priority, UILayoutConstraintAxis axis);
    virtual UIEdgeInsets alignmentRectInsets() const { return {}; }  // constraints see the frame less these
    virtual double baselineOffsetFromBottom() const { return 0; }
    CGSize systemLayoutSizeFittingSize(CGSize target);  // the nearest that its constraints allow
    CGSize systemLayoutSizeFittingSize(CGSize target, double horizontalPriority, double verticalPriority);

    // The looks
    double alpha() const { return layer_->opacity(); }
    virtual void setAlpha(double alpha) { layer_->setOpacity(alpha); }
    bool isHidden() const { return layer_->isHidden(); }
    virtual void setHidden(bool hidden) { layer_->setHidden(hidden); }
    const std::optional<UIColor>& backgroundColor() const { return layer_->backgroundColor(); }
    virtual void setBackgroundColor(std::optional<UIColor> color) { layer_->setBackgroundColor(std::move(color)); }
    bool clipsToBounds() const { return layer_->masksToBounds(); }
    void setClipsToBounds(bool clips) { layer_->setMasksToBounds(clips); }
    UIViewContentMode contentMode() const { return layer_->contentsGravity(); }
    virtual void setContentMode(UIViewContentMode mode) { layer_->setContentsGravity(mode); }
    bool opaque = true;  // a hint
    /// The colour of what can be touched; the superview's until the view has its own.
    UIColor tintColor() const;
    virtual void setTintColor(std::optional<UIColor> color);
    virtual void tintColorDidChange() {}

    /// A view that draws says so, and draws in its own coordinates. What it drew is kept until `setNeedsDisplay`.
    virtual bool drawsItself() const { return false; }
    virtual void drawRect(CGContext& /*context*/, const CGRect& /*rect*/) {}
    void setNeedsDisplay() { layer_->setNeedsDisplay(); }
    std::shared_ptr<UIView> snapshotView();  // a view that shows what this one shows now

    // Touches
    virtual bool isUserInteractionEnabled() const { return userInteractionEnabled_; }
    virtual void setUserInteractionEnabled(bool enabled) { userInteractionEnabled_ = enabled; }
    bool exclusiveTouch = false;
    bool multipleTouchEnabled = false;
    /// The front-most view at a point, this one or one inside; null when the point is outside.
    virtual std::shared_ptr<UIView> hitTest(CGPoint point, const UIEvent* event);
    virtual bool pointInside(CGPoint point, const UIEvent* event) const;
    void addGestureRecognizer(const std::shared_ptr<UIGestureRecognizer>& recognizer);
    void removeGestureRecognizer(const std::shared_ptr<UIGestureRecognizer>& recognizer);
    const std::vector<std::shared_ptr<UIGestureRecognizer>>& gestureRecognizers() const { return recognizers_; }
    virtual bool gestureRecognizerShouldBegin(UIGestureRecognizer& /*recognizer*/) { return true; }

    std::shared_ptr<UIResponder> nextResponder() const override;
    /// The first responder gives that up, if it is this view or lies in it; by force, its delegate isn't asked.
    bool endEditing(bool force);
    CGRect accessibilityFrame() const override;

    // A view with a name keeps its state from one launch to the next (restoration.h).
    std::string restorationIdentifier;
    virtual void encodeRestorableStateWithCoder(NSKeyedArchiver& /*coder*/) {}
    virtual void decodeRestorableStateWithCoder(NSKeyedUnarchiver& /*coder*/) {}

    // Animation. The block sets the new values, which hold at once; what shows goes there in the given time. The completion
    // comes later on the main thread, with false when something came between; while animations are switched off, it comes inside
    // the call. A view that moves takes no touches, unless the options allow it.
    using Changes = std::function<void()>;
    using Completion = std::function<void(bool finished)>;
    static void animateWithDuration(double duration, const Changes& animations, Completion completion = {});
    static void animateWithDuration(double duration, double delay, unsigned options, const Changes& animations, Completion completion = {});
    static void animateWithDuration(double duration, double delay, double springDamping, double initialSpringVelocity, unsigned options,
                                    const Changes& animations, Completion completion = {});
    static void animateKeyframesWithDuration(double duration, double delay, unsigned options, const Changes& animations,
                                             Completion completion = {});
    static void addKeyframe(double relativeStartTime, double relativeDuration, const Changes& animations);
    /// From how the view looks to how it looks after the changes.
    static void transitionWithView(const std::shared_ptr<UIView>& view, double duration, unsigned options, const Changes& animations,
                                   Completion completion = {});
    /// One view takes the other's place in its superview; with the option to show and hide, they only change that.
    static void transitionFromView(const std::shared_ptr<UIView>& from, const std::shared_ptr<UIView>& to, double duration,
                                   unsigned options, Completion completion = {});
    static void performSystemAnimation(UISystemAnimation animation, const std::vector<std::shared_ptr<UIView>>& views, unsigned options,
                                       const Changes& parallelAnimations, Completion completion = {});
    static void performWithoutAnimation(const Changes& changes);
    static void setAnimationsEnabled(bool enabled);
    static bool areAnimationsEnabled();

protected:
    virtual void boundsDidChange(const CGRect& old);

private:
    friend class CALayer;
    friend class LayoutEngine;
    friend class NSLayoutConstraint;
    friend class UIViewController;
    UIWindow* findWindow() const;
    void detach();
    void layout();
    const std::shared_ptr<LayoutItem>& layoutItem();
    void layOutByConstraints();
    void constraintsDidMove();
    void givenFrameDidChange();
    void dropConstraintsToOutside();
    void willMoveTree(UIWindow* window);
    void didMoveTree();
    void tintDidChange();
    void resize(CGSize superviewWas, CGSize superviewIs);
    std::shared_ptr<CAAnimation> actionForLayer(const std::string& key) const;

    const std::shared_ptr<CALayer> layer_;
    UIView* superview_ = nullptr;             // owns the view; taken back when it goes
    UIViewController* controller_ = nullptr;  // owns the view; taken back when it goes
    std::vector<std::shared_ptr<UIView>> subviews_;
    std::vector<std::shared_ptr<UIGestureRecognizer>> recognizers_;
    std::optional<UIColor> tintColor_;
    bool userInteractionEnabled_ = true;
    std::shared_ptr<LayoutItem> layoutItem_;  // once it has to do with constraints
    bool needsUpdateConstraints_ = true;
};

}  // namespace dulm
