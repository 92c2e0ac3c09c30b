/*
 * Replaces a view by a picture of itself for the length of an animation. `prepareForAnimation`
 * draws the view without its shadow, puts the picture into a snapshot view in the container and
 * hides the original; `updateProgress` hands the snapshot to the animator; `animationComplete`
 * removes it and restores the hidden state. Each preparation should be completed before the next,
 * since the state remembered would otherwise be the one set here. The snapshot's layer throws the
 * shadow itself and keeps its path in step with its bounds.
 */
#include "platform_utils/views/snapshot_animation_component.h"

#include "foundation/logging/log.h"
#include "platform/system/application.h"
#include "platform/system/device.h"

namespace dulm {

using SnapshotComponent = VRNViewSnapshotAnimationComponent;

constexpr double shadowCornerRadius = 4;

static UIBezierPath shadowPathAround(const CGRect& rect) { return UIBezierPath::bezierPathWithRoundedRect(rect, shadowCornerRadius); }

void VRNAnimationComponentSnapshotLayer::addAnimation(const CAAnimation& animation, const std::string& key) {
    CALayer::addAnimation(animation, key);
    if (key == "bounds") letShadowFollow(animation);
}

// The animations of a view's animation block don't come by addAnimation.
void VRNAnimationComponentSnapshotLayer::setBounds(const CGRect& bounds) {
    // An animation under this key that wasn't there before the call must have been started by it,
    // and the shadow gets one to match. Otherwise an outline shadow is simply redrawn for the new
    // size.
    const auto before = animationForKey("bounds");
    CALayer::setBounds(bounds);
    if (const auto now = animationForKey("bounds"); now && now != before)
        letShadowFollow(*now);
    else if (radiusOfOutline_)
        throwShadowOfOutline(*radiusOfOutline_);
}

void VRNAnimationComponentSnapshotLayer::throwShadowOfOutline(double cornerRadius) {
    // Remembered so that `setBounds` can draw the outline again at each new size.
    radiusOfOutline_ = cornerRadius;
    SnapshotComponent::performWithoutAnimation([&] { setShadowPath(UIBezierPath::bezierPathWithRoundedRect(bounds(), cornerRadius)); });
}

void VRNAnimationComponentSnapshotLayer::letShadowFollow(const CAAnimation& ofBounds) {
    // The copy brings along duration, timing and the rest, and leaves the animation of the bounds
    // untouched. One that isn't a property animation, such as a group, has no key path to redirect
    // and is left alone.
    const auto ofShadow = std::dynamic_pointer_cast<CAPropertyAnimation>(ofBounds.copy());
    if (!ofShadow) return;
    ofShadow->keyPath = "shadowPath";
    if (auto* basic = dynamic_cast<CABasicAnimation*>(ofShadow.get())) {
        // The old path has to be read here, before the new one is set at the end. With no end
        // value, the animation runs towards the path the layer itself holds.
        basic->fromValue = valueForKeyPath("shadowPath");
        basic->toValue = {};
    } else if (auto* keyframes = dynamic_cast<CAKeyframeAnimation*>(ofShadow.get())) {
        // Rectangles become paths one for one, so the key times still fit.
        for (CAValue& value : keyframes->values)
            if (const auto* rect = std::get_if<CGRect>(&value)) value = shadowPathAround(*rect);
    }
    // Goes straight to the base class, as this animation is not one for the shadow to follow.
    CALayer::addAnimation(*ofShadow, "shadowPath");
    SnapshotComponent::performWithoutAnimation([this] { setShadowPath(shadowPathAround(bounds())); });
}

VRNAnimationComponentSnapshotView::VRNAnimationComponentSnapshotView(std::shared_ptr<UIView> snapshot)
    : UIView(snapshot ? snapshot->frame() : CGRect(), make<VRNAnimationComponentSnapshotLayer>()), contentView(std::move(snapshot)) {
    if (contentView) UIView::addSubview(contentView);
}

// Taking it

void SnapshotComponent::performWithoutAnimation(const Job& changes) {
    if (!changes) return;
    CATransaction::begin();
    // Stops the implicit animations of layers; the call on UIView does the same for those of
    // views.
    CATransaction::setDisableActions(true);
    UIView::performWithoutAnimation(changes);
    CATransaction::commit();
}

std::shared_ptr<UIImageView> SnapshotComponent::renderSnapshotForView(UIView& view, const CGRect& bounds) {
    CGContext context(bounds.size(), UIDevice::current().screenScale);
    // Brings the origin of the wanted part to the corner of the picture: for bounds at (10, 20),
    // the point (10, 20) is drawn at (0, 0).
    context.translate(-bounds.x, -bounds.y);
    view.layer()->renderInContext(context);
    auto picture = make<UIImageView>(context.image());
    picture->setFrame(bounds.movedBy(view.frame().x, view.frame().y));
    return picture;
}

std::shared_ptr<UIView> SnapshotComponent::takeSnapshot(const CGRect& bounds) const {
    if (snapshotStrategy > Rendered) return nullptr;
    // In the background the layout is not brought up to date, but a picture is still taken of the
    // view as it is.
    if (snapshotStrategy == ResizableAfterScreenUpdates) {
        if (UIApplication::sharedApplication().applicationState() == UIApplication::Background)
            logError("Cannot snapshot after updates while app is in the background.");
        else
            view->layoutIfNeeded();
    }
    auto picture = renderSnapshotForView(*view, bounds);
    // The insets keep the edges at their size while the middle stretches, as the snapshot grows or
    // shrinks.
    if (snapshotStrategy != Rendered && picture->image())
        picture->setImage(picture->image()->resizableImageWithCapInsets(capInsets, UIImageResizingModeStretch));
    return picture;
}

static void copyShadow(const CALayer& from, VRNAnimationComponentSnapshotLayer& to) {
    to.setShadowOpacity(from.shadowOpacity());
    to.setShadowColor(from.shadowColor());
    to.setShadowOffset(from.shadowOffset());
    to.setShadowPath(from.shadowPath());
    to.setShadowRadius(from.shadowRadius());
    // Without a path it is the background that throws the shadow, and a snapshot has none.
    if (!from.shadowPath() && from.backgroundColor()) to.throwShadowOfOutline(from.cornerRadius());
}

void SnapshotComponent::prepareForAnimation() {
    wasHidden_ = view->isHidden();
    if (wasHidden_) {
        // A hidden view gets an empty snapshot, so that the animator still has something to work
        // on and completion leaves the view hidden.
        snapshot_ = make<VRNAnimationComponentSnapshotView>();
        return containerView->addSubview(snapshot_);
    }
    // The shadow isn't in the picture: the snapshot throws its own, which can follow its size.
    const CGRect bounds = snapshotBounds.isEmpty() ? view->bounds() : snapshotBounds;
    const double shadowOpacity = view->layer()->shadowOpacity();
    performWithoutAnimation([&] { view->layer()->setShadowOpacity(0); });
    const auto content = takeSnapshot(bounds);
    // Must come before `copyShadow`, which reads the opacity from this same layer and would
    // otherwise copy 0.
    performWithoutAnimation([&] { view->layer()->setShadowOpacity(shadowOpacity); });

    snapshot_ = make<VRNAnimationComponentSnapshotView>(content);
    // Centre, bounds and transform are set separately, because a frame is not meaningful once a
    // transform applies.
    snapshot_->setCenter(viewCenter());
    snapshot_->setBounds(bounds);
    snapshot_->setTransform(view->transform());
    if (content) {
        // The snapshot's bounds keep the origin of the part shown, so the same rectangle as a
        // frame fills it exactly.
        content->setFrame(bounds);
        content->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    }
    // The cast holds because the snapshot view's constructor always gives it this kind of layer.
    copyShadow(*view->layer(), static_cast<VRNAnimationComponentSnapshotLayer&>(*snapshot_->layer()));
    containerView->addSubview(snapshot_);
    view->setHidden(true);
}

void SnapshotComponent::updateProgress(double progress) {
    // The copies keep snapshot and animator alive even if the animator ends the animation from
    // within its own call.
    const auto shown = snapshot_;
    if (const auto animate = animator; animate && shown) animate(*shown, progress);
}

void SnapshotComponent::animationComplete() {
    if (!snapshot_) return;
    // The member is cleared first, so a second completion finds nothing and returns.
    std::exchange(snapshot_, nullptr)->removeFromSuperview();
    view->setHidden(wasHidden_);
}

}  // namespace dulm
