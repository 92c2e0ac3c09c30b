/*
 * Turns the picture that the highlighted state chooses into the contents of the layer, through one
 * function that the setters and a change of tint share. On the way, the picture is tinted and
 * mirrored where it asks for that. Moving pictures are animations of the layer's contents under
 * two separate keys: one for a picture that is itself a film, one for those that are started by
 * hand.
 */
#include "platform/ui/image_view.h"

#include "platform/ui/application.h"

namespace dulm {

UIImageView::UIImageView(const CGRect& frame, std::shared_ptr<CALayer> layer) : UIView(frame, std::move(layer)) {
    setUserInteractionEnabled(false);
    UIAccessibility::setAccessibilityTraits(UIAccessibilityTraitImage);
}

UIImageView::UIImageView(std::shared_ptr<UIImage> image) : UIImageView(image ? CGRect({}, image->size()) : CGRect()) {
    image_ = std::move(image);
    show();
}

static std::shared_ptr<UIImage> mirrored(const UIImage& image) {
    CGContext context(image.size(), image.scale());
    // Maps x to width - x: in a picture 20 points wide, what was at 5 lands at 15.
    context.translate(image.size().width, 0);
    context.scale(-1, 1);
    context.drawImage(image, CGPoint());
    return context.image();
}

static CAKeyframeAnimation filmOf(const std::vector<std::shared_ptr<UIImage>>& images, double duration, size_t repeatCount = 0) {
    CAKeyframeAnimation animation("contents");
    animation.values.assign(images.begin(), images.end());
    animation.calculationMode = kCAAnimationDiscrete;
    animation.duration = duration;
    animation.repeatCount = repeatCount ? double(repeatCount) : CAAnimation::forever;
    return animation;
}

void UIImageView::show() {
    std::shared_ptr<UIImage> image = highlighted_ && highlightedImage_ ? highlightedImage_ : image_;
    // The cast also gives null for no picture, so an old film goes away together with its picture.
    if (const auto* film = dynamic_cast<UIAnimatedImage*>(image.get()))
        layer()->addAnimation(filmOf(film->images, film->duration), "film");
    else
        layer()->removeAnimationForKey("film");
    // Asked before tinting, which puts another picture in the place of this one.
    const bool flips = image && image->flipsForRightToLeftLayoutDirection() &&
                       userInterfaceLayoutDirection(UIApplication::sharedApplication()) == UIUserInterfaceLayoutDirectionRightToLeft;
    if (image && image->renderingMode() == UIImageRenderingModeAlwaysTemplate) image = image->imageWithTintColor(tintColor());
    if (image && flips) image = mirrored(*image);
    layer()->setContents(std::move(image));
}

void UIImageView::tintColorDidChange() {
    if (image_ || highlightedImage_) show();
}

void UIImageView::setImage(std::shared_ptr<UIImage> image) {
    // The exchange gives back the old picture, so the size is invalidated only when another object
    // comes in.
    if (std::exchange(image_, image) != image) invalidateIntrinsicContentSize();
    show();
}

void UIImageView::setHighlightedImage(std::shared_ptr<UIImage> image) {
    highlightedImage_ = std::move(image);
    show();
}

void UIImageView::setHighlighted(bool highlighted) {
    highlighted_ = highlighted;
    show();
}

void UIImageView::startAnimating() {
    constexpr double picturesASecond = 30;
    if (animationImages.empty()) return;
    // Fifteen pictures without a duration take 15 / 30 = 0.5 seconds for one round.
    const double duration = animationDuration > 0 ? animationDuration : double(animationImages.size()) / picturesASecond;
    layer()->addAnimation(filmOf(animationImages, duration, animationRepeatCount), "images");
}

// A film that came in through the picture itself keeps running, as it has the other key.
void UIImageView::stopAnimating() { layer()->removeAnimationForKey("images"); }
bool UIImageView::isAnimating() const { return layer()->animationForKey("images") != nullptr; }

CGSize UIImageView::intrinsicContentSize() const { return image_ ? image_->size() : UIView::intrinsicContentSize(); }

}  // namespace dulm
