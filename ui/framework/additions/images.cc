/*
 * Draws plain shapes into new images, and tints, masks and measures existing ones. The shapes go
 * through one drawing function, which sets up a context at the screen's scale and hands it to a
 * block.
 */
#include "ui/framework/additions/images.h"

#include "ui/framework/base/geometry.h"

namespace dulm {

std::shared_ptr<UIImage> imageOfSize(CGSize size, const std::function<void(CGContext&)>& drawBlock) {
    CGContext context(size, UIDevice::current().screenScale);
    // Flips the context, so that blocks draw from the top left: with a height of 10, y = 0 lands
    // on 10, the top edge in Core Graphics.
    context.scale(1, -1);
    context.translate(0, -size.height);
    drawBlock(context);
    return context.image();
}

std::shared_ptr<UIImage> imageOfColor(const UIColor& color, CGSize size) { return imageWithRoundedRectOfColor(color, size, 0); }

std::shared_ptr<UIImage> imageWithCircleOfColor(const UIColor& color, CGSize size) {
    return imageOfSize(size, [&](CGContext& context) { context.fill(UIBezierPath::bezierPathWithOvalInRect({{}, size}), color); });
}

std::shared_ptr<UIImage> imageWithRoundedRectOfColor(const UIColor& color, CGSize size, double radius) {
    return imageOfSize(size, [&](CGContext& context) { context.fill(UIBezierPath::bezierPathWithRoundedRect({{}, size}, radius), color); });
}

std::shared_ptr<UIImage> imageWithColor(const UIImage& image, const std::optional<UIColor>& color) {
    return color ? image.imageWithTintColor(*color) : nullptr;
}

std::shared_ptr<UIImage> imageMaskedByImage(const UIImage& image, const UIImage& mask) {
    const auto stored = make<UIImage>(image.bitmap(), image.scale());  // pixel meets pixel, however the two are turned
    const CGRect whole({}, stored->size());
    CGContext context(whole.size(), image.scale());
    context.drawThroughMask(*make<UIImage>(mask.bitmap(), mask.scale()), whole, [&] { context.drawImage(*stored, whole); });
    const auto masked = context.image();
    // The orientation left out above is put back, so the result is turned like the original.
    return masked ? make<UIImage>(masked->bitmap(), image.scale(), image.imageOrientation()) : nullptr;
}

std::shared_ptr<UIImage> imageScaledForScreenWithExpectedSize(const std::shared_ptr<UIImage>& image, CGSize expectedSize) {
    if (!image || expectedSize.width <= 0 || image->size().width <= expectedSize.width) return image;
    // The pixels stay and only the scale changes: 290 wide at scale 1, with 100 expected, gives
    // scale 3 and a width of about 96.7. The scale is kept whole, so the expected width is met
    // only roughly.
    return make<UIImage>(image->bitmap(), std::round(image->size().width / expectedSize.width));
}

CGSize sizeThatFillsBoundsSize(const UIImage& image, CGSize boundsSize) {
    const double ratio = image.size().width / image.size().height;
    // A picture of ratio 2 in 100 by 100 keeps the height and becomes 200 wide. Rounding up avoids
    // a gap at the edge.
    if (boundsSize.width / boundsSize.height < ratio) return {JEUCeilToPixel(boundsSize.height * ratio), boundsSize.height};
    return {boundsSize.width, JEUCeilToPixel(boundsSize.width / ratio)};
}

}  // namespace dulm
