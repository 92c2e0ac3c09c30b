/*
 * Shows one frame of a tall picture at a time by moving the contentsRect of a single sublayer. A
 * new sheet fixes the number of frames and each frame's share of the height, and both the
 * animation and the seeking build their rectangles from these. The tint is applied to a copy of
 * the sheet, and the layer gets that copy.
 */
#include "ui/kit/core/sprited_animation_view.h"

#include "ui/kit/core/animation_curve.h"

namespace dulm {

NRVSpritedAnimationView::NRVSpritedAnimationView(std::shared_ptr<UIImage> spriteSheetImage) {
    opaque = false;
    setBackgroundColor(UIColor::clearColor());
    setUserInteractionEnabled(false);
    layer()->addSublayer(spriteLayer_);
    setSpriteSheetImage(std::move(spriteSheetImage));
}

void NRVSpritedAnimationView::setSpriteSheetImage(std::shared_ptr<UIImage> image) {
    sheet_ = std::move(image);
    if (!sheet_) {
        shownSheet_ = nullptr;
        return;
    }
    const CGSize size = sheet_->size();
    // A sheet of 100 x 400 has 4 frames, each 0.25 of its height. An empty size gives 0 frames and
    // the fraction 1, so nothing is divided by zero.
    numberOfFrames_ = size.isEmpty() ? 0 : int64_t(size.height / size.width);
    frameFraction_ = numberOfFrames_ ? double(1 / float(numberOfFrames_)) : 1;
    updateSpriteAnimationLayer();
    // A running animation holds rectangles computed for the sheet before, so it can't go on. A
    // change of tint leaves the frames as they are and doesn't come through here.
    spriteLayer_->removeAllAnimations();
}

void NRVSpritedAnimationView::setTintColor(std::optional<UIColor> color) {
    if (color == sheetColor_) return;
    UIView::setTintColor(color);
    sheetColor_ = std::move(color);
    if (sheet_) updateSpriteAnimationLayer();
}

void NRVSpritedAnimationView::updateSpriteAnimationLayer() {
    // Always from the sheet as it was given: a translucent tint on top of another would make it fainter each time.
    shownSheet_ = sheetColor_ ? sheet_->imageWithTintColor(*sheetColor_) : sheet_;
    // A layer that isn't a view's own animates its changes by itself; without this block, new
    // contents would fade in and the rectangle would slide.
    BWLAnimation::applyPropertiesWithoutAnimation([&] {
        spriteLayer_->setContents(numberOfFrames_ ? shownSheet_ : nullptr);
        spriteLayer_->setBounds({0, 0, sheet_->size().width, sheet_->size().width});
        spriteLayer_->setContentsRect(frameAt(0));
    });
    // The square set above has the sheet's size; layout then fits the layer to the view.
    setNeedsLayout();
}

void NRVSpritedAnimationView::layoutSubviews() {
    BWLAnimation::applyPropertiesWithoutAnimation([&] {
        spriteLayer_->setPosition({bounds().width / 2, bounds().height / 2});
        spriteLayer_->setBounds(bounds());
    });
}

void NRVSpritedAnimationView::startAnimatingWithCompletion(std::function<void()> completion) {
    CAKeyframeAnimation animation("contentsRect");
    for (int64_t i = 0; i < numberOfFrames_; ++i) {
        animation.values.push_back(frameAt(double(i) * frameFraction_));
        animation.keyTimes.push_back(double(i) * frameFraction_);
    }
    // Each rectangle is held until the next key time. Any interpolation would scroll the sheet
    // past instead of changing frames.
    animation.calculationMode = kCAAnimationDiscrete;
    animation.duration = double(numberOfFrames_) / double(std::max<int64_t>(frameRate, 1));
    animation.repeatCount = animationRepeatCount ? double(animationRepeatCount) : CAAnimation::forever;
    // The finished animation stays on the layer and keeps the last frame in view, until stop() or
    // a new sheet removes it.
    if (animationRepeatCount == 1) {
        animation.fillMode = kCAFillModeForwards;
        animation.removedOnCompletion = false;
    }
    CATransaction::begin();
    // The block covers animations added after it, so it has to be set first. With no frames none
    // is added, and it runs on commit.
    CATransaction::setCompletionBlock(std::move(completion));
    if (numberOfFrames_) spriteLayer_->addAnimation(animation, animationKey);
    CATransaction::commit();
}

void NRVSpritedAnimationView::stop() { spriteLayer_->removeAnimationForKey(animationKey); }

void NRVSpritedAnimationView::showFrame(double top) {
    BWLAnimation::applyPropertiesWithoutAnimation([&] { spriteLayer_->setContentsRect(frameAt(top)); });
}

}  // namespace dulm
