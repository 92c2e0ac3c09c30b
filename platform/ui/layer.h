#pragma once
#include "platform/dispatch/queue.h"
#include "platform/graphics/context.h"
#include "platform/ui/transaction.h"

namespace dulm {

class UIView;

/// The way back to an owner. Null without one, and while the owner is being made or destroyed.
template <class T>
std::shared_ptr<T> backTo(T* owner) {
    auto alive = owner ? owner->weak_from_this().lock() : nullptr;
    return alive ? std::shared_ptr<T>(std::move(alive), owner) : nullptr;
}

enum UIViewContentMode {  // where a picture stands in a rectangle of another size
    UIViewContentModeScaleToFill,
    UIViewContentModeScaleAspectFit,
    UIViewContentModeScaleAspectFill,
    UIViewContentModeRedraw,
    UIViewContentModeCenter,
    UIViewContentModeTop,
    UIViewContentModeBottom,
    UIViewContentModeLeft,
    UIViewContentModeRight,
    UIViewContentModeTopLeft,
    UIViewContentModeTopRight,
    UIViewContentModeBottomLeft,
    UIViewContentModeBottomRight
};
CGRect placeOfContents(CGSize contents, const CGRect& bounds, UIViewContentMode mode);

/// A transform taken apart: scaled and skewed first, then turned, then moved.
struct TransformParts {
    double scaleX = 1, scaleY = 1, skew = 0, rotation = 0;
    CGPoint translation;
};
TransformParts partsOf(const CGAffineTransform& transform);
CGAffineTransform transformOf(const TransformParts& parts);
CGRect rectAround(const CGRect& rect, const CGAffineTransform& transform);  // the upright one around a transformed one
CGAffineTransform inverse(const CGAffineTransform& transform);              // of one that flattens everything: the identity

/// A rectangle on the screen: its place, its looks, the layers on it and the animations that run on it. Every view has
/// one; others are put under them for drawing alone.
///
/// A layer has two sets of values: its own, which the setters change at once, and those that it shows, which follow its
/// animations (`presentationLayer`). A layer without a view animates each change by itself, as the transaction says, once it
/// has been on the screen; a view's layer only inside the view's animation blocks.
class CALayer : public NSObject {
public:
    CALayer() = default;
    ~CALayer() override;

    // The tree. Who adds a layer owns it; the way back is kept by the tree itself.
    std::shared_ptr<CALayer> superlayer() const { return backTo(superlayer_); }
    const std::vector<std::shared_ptr<CALayer>>& sublayers() const { return sublayers_; }
    void addSublayer(const std::shared_ptr<CALayer>& layer) { insertSublayer(layer, sublayers_.size()); }
    void insertSublayer(const std::shared_ptr<CALayer>& layer, size_t index);
    void insertSublayerBelow(const std::shared_ptr<CALayer>& layer, const CALayer* sibling);
    void removeFromSuperlayer();
    UIView* view() const { return view_; }  // whose layer it is

    // The place. `frame` is the rectangle around it in its superlayer; setting it is meant for layers that aren't turned.
    const CGRect& bounds() const { return values_.bounds; }
    virtual void setBounds(const CGRect& bounds);
    CGPoint position() const { return values_.position; }
    virtual void setPosition(CGPoint position);
    CGPoint anchorPoint() const { return values_.anchorPoint; }
    void setAnchorPoint(CGPoint point);
    const CGAffineTransform& transform() const { return values_.transform; }
    virtual void setTransform(const CGAffineTransform& transform);
    double zPosition() const { return values_.zPosition; }
    void setZPosition(double z);
    CGRect frame() const;
    virtual void setFrame(const CGRect& frame);
    CGPoint convertPointFromLayer(CGPoint point, const CALayer* layer) const;  // null: the outermost layer
    CGPoint convertPointToLayer(CGPoint point, const CALayer* layer) const;
    CGRect convertRectFromLayer(const CGRect& rect, const CALayer* layer) const;
    CGRect convertRectToLayer(const CGRect& rect, const CALayer* layer) const;

    // The looks
    double opacity() const { return values_.opacity; }
    virtual void setOpacity(double opacity);
    bool isHidden() const { return values_.hidden; }
    virtual void setHidden(bool hidden);
    bool masksToBounds() const { return values_.masksToBounds; }
    void setMasksToBounds(bool masks);
    const std::shared_ptr<CALayer>& mask() const { return mask_; }
    void setMask(std::shared_ptr<CALayer> mask);  // the layer shows only where the mask does
    const std::optional<UIColor>& backgroundColor() const { return values_.backgroundColor; }
    virtual void setBackgroundColor(std::optional<UIColor> color);
    double cornerRadius() const { return values_.cornerRadius; }
    virtual void setCornerRadius(double radius);
    double borderWidth() const { return values_.borderWidth; }
    void setBorderWidth(double width);
    const std::optional<UIColor>& borderColor() const { return values_.borderColor; }
    void setBorderColor(std::optional<UIColor> color);
    const std::shared_ptr<UIImage>& contents() const { return values_.contents; }
    void setContents(std::shared_ptr<UIImage> image);
    const CGRect& contentsRect() const { return values_.contentsRect; }  // the part of the picture that shows; 0 to 1
    void setContentsRect(const CGRect& rect);
    UIViewContentMode contentsGravity() const { return values_.contentsGravity; }
    void setContentsGravity(UIViewContentMode mode);

    // The shadow: of its path, else of the rectangle
    const std::optional<UIColor>& shadowColor() const { return values_.shadowColor; }
    virtual void setShadowColor(std::optional<UIColor> color);
    double shadowOpacity() const { return values_.shadowOpacity; }
    virtual void setShadowOpacity(double opacity);
    double shadowRadius() const { return values_.shadowRadius; }
    virtual void setShadowRadius(double radius);
    CGSize shadowOffset() const { return values_.shadowOffset; }
    virtual void setShadowOffset(CGSize offset);
    const std::optional<UIBezierPath>& shadowPath() const { return values_.shadowPath; }
    virtual void setShadowPath(std::optional<UIBezierPath> path);

    bool shouldRasterize() const { return shouldRasterize_; }  // a hint; drawn layers keep their picture anyway
    virtual void setShouldRasterize(bool should) { shouldRasterize_ = should; }
    double rasterizationScale = 1;
    std::string name;

    /// Any of the above by name, and parts of them: "position.x", "bounds.size.width", "transform.rotation.z".
    virtual CAValue valueForKeyPath(const std::string& keyPath) const;
    virtual void setValueForKeyPath(const CAValue& value, const std::string& keyPath);

    // Animations. A new one takes the place of the old one under its key; without a key it joins the others.
    virtual void addAnimation(const CAAnimation& animation, const std::string& key = "");
    void removeAnimationForKey(const std::string& key);
    void removeAllAnimations();
    /// The animations here and below that have an end say now that they have reached it. They show on until a clock is set anew.
    void endAnimationsEarly();
    std::shared_ptr<const CAAnimation> animationForKey(const std::string& key) const;
    std::vector<std::string> animationKeys() const;
    bool isAnimating() const { return !animations_.empty(); }
    bool blocksTouches() const;  // one of its animations does
    /// The layer as it shows at this moment: a copy, without sublayers.
    std::shared_ptr<CALayer> presentationLayer() const;
    CAValue presentedValueForKeyPath(const std::string& keyPath) const;

    // The clock: everything below the layer goes by it
    const CAMediaTiming& timing() const { return timing_; }
    void setTiming(const CAMediaTiming& timing);
    void setSpeed(double speed) { setTiming({timing_.beginTime, timing_.timeOffset, speed}); }
    void setTimeOffset(double offset) { setTiming({timing_.beginTime, offset, timing_.speed}); }
    void setBeginTime(double time) { setTiming({time, timing_.timeOffset, timing_.speed}); }
    double convertTimeFromLayer(double time, const CALayer* layer) const;  // null: from the media time
    double convertTimeToLayer(double time, const CALayer* layer) const;
    double currentTime() const { return convertTimeFromLayer(CACurrentMediaTime(), nullptr); }

    // Layout: once before the next picture, however often it is asked for
    virtual void setNeedsLayout();
    bool needsLayout() const { return needsLayout_; }
    bool needsLayoutBelow() const { return needsLayout_ || needsLayoutBelow_; }
    void layoutIfNeeded();
    virtual void layoutSublayers();  // lets the view lay out its subviews

    // Drawing. What a layer or its view draws is kept until it is asked to draw again.
    virtual bool drawsItself() const;
    virtual void drawInContext(CGContext& context);
    void setNeedsDisplay();
    /// Draws the layer and all below it as they show now, in its own coordinates: a scrolled one lies at its offset.
    virtual void renderInContext(CGContext& context);
    std::shared_ptr<UIImage> picture();                              // of the same, as fine as the screen
    bool needsDrawing() const { return changed_ || changedBelow_; }  // it or one below it looks otherwise than on the screen

protected:
    struct Values {
        CGRect bounds;
        CGPoint position, anchorPoint{0.5, 0.5};
        CGAffineTransform transform;
        double zPosition = 0, opacity = 1;
        bool hidden = false, masksToBounds = false;
        double cornerRadius = 0, borderWidth = 0;
        std::optional<UIColor> backgroundColor, borderColor = UIColor::blackColor(), shadowColor = UIColor::blackColor();
        std::shared_ptr<UIImage> contents;
        CGRect contentsRect{0, 0, 1, 1};
        UIViewContentMode contentsGravity = UIViewContentModeScaleToFill;
        double shadowOpacity = 0, shadowRadius = 3;
        CGSize shadowOffset{0, -3};
        std::optional<UIBezierPath> shadowPath;
    };

    /// An empty layer of the kind that shows; one with animated values of its own gives them along.
    virtual std::shared_ptr<CALayer> emptyCopy() const { return make<CALayer>(); }
    /// What the layer itself shows above its background, in its own coordinates.
    virtual void drawContents(CGContext& context, double scale);
    /// Where it may draw, in its own coordinates, without its shadow and what lies on it.
    virtual CGRect drawnRect() const;

    /// For setters: animates the change when it is to be, and has the layer drawn again.
    template <class T>
    void change(const char* key, T& place, T value) {
        const RunningRef replaced = animateChange(key);
        place = std::move(value);
        redraw();
        if (replaced) replaced->end(false);
    }
    template <class T>
    void changeIfNew(const char* key, T& place, T value) {
        if (!(place == value)) change(key, place, std::move(value));
    }
    void redraw();

private:
    friend class UIView;
    friend class LayerPainter;
    friend class LayerDamage;
    struct Running {
        std::string key;
        std::shared_ptr<CAAnimation> animation;
        std::shared_ptr<CAAnimationWait> wait;
        std::shared_ptr<Timer> timer;
        bool over = false;
        void end(bool finished);  // tells who waits, once
    };
    using RunningRef = std::shared_ptr<Running>;
    RunningRef animateChange(const char* key);  // the animation that had to go
    RunningRef put(const CAAnimation& animation, const std::string& key);
    void schedule(const RunningRef& running);
    void reschedule();
    bool isMoving() const;
    CGAffineTransform toSuperlayer() const;
    CGAffineTransform toOutermost() const;
    CGRect ownExtent(const CGAffineTransform& toSheet) const;
    CGRect extent(const CALayer& shown, const CGAffineTransform& toSheet) const;
    void markLayout();
    void markBelow();
    void layoutMarked();

    Values values_;
    UIView* view_ = nullptr;           // owns the layer; taken back when it goes
    CALayer* superlayer_ = nullptr;    // owns the layer; taken back when it goes
    std::shared_ptr<CALayer> around_;  // for a presentation layer: what it is shown in
    std::vector<std::shared_ptr<CALayer>> sublayers_;
    std::shared_ptr<CALayer> mask_;
    std::vector<RunningRef> animations_;
    CAMediaTiming timing_;
    bool shouldRasterize_ = false, isPresentation_ = false, hasDrawing_ = false;
    bool needsLayout_ = true, needsLayoutBelow_ = true;
    bool wasShown_ = false;             // has been laid out in a tree: from now on changes can be seen
    std::shared_ptr<UIImage> drawing_;  // what the layer has drawn itself
    std::shared_ptr<UIImage> shadow_;   // drawn with this radius
    double radiusOfShadow_ = 0;
    bool shadowIsPassing_ = false;    // drawn during an animation, and stretched to its end
    std::shared_ptr<UIImage> still_;  // of it and all below it, while it slides or fades as a whole
    CGPoint placeOfStill_;

    // What the screen remembers of its last picture
    bool changed_ = true, changedBelow_ = true;
    CGRect drawnAt_;    // with everything below it, on the screen
    CGRect uncovered_;  // where sublayers were that have gone
};

/// Draws outlines: filled, stroked, or a part of them from `strokeStart` to `strokeEnd`.
class CAShapeLayer : public CALayer {
public:
    const std::optional<UIBezierPath>& path() const { return shape_.path; }
    void setPath(std::optional<UIBezierPath> path) { change("path", shape_.path, std::move(path)); }
    const std::optional<UIColor>& fillColor() const { return shape_.fillColor; }
    void setFillColor(std::optional<UIColor> color) { changeIfNew("fillColor", shape_.fillColor, std::move(color)); }
    const std::optional<UIColor>& strokeColor() const { return shape_.strokeColor; }
    void setStrokeColor(std::optional<UIColor> color) { changeIfNew("strokeColor", shape_.strokeColor, std::move(color)); }
    double lineWidth() const { return shape_.lineWidth; }
    void setLineWidth(double width) { changeIfNew("lineWidth", shape_.lineWidth, width); }
    double strokeStart() const { return shape_.strokeStart; }
    void setStrokeStart(double start) { changeIfNew("strokeStart", shape_.strokeStart, start); }
    double strokeEnd() const { return shape_.strokeEnd; }
    void setStrokeEnd(double end) { changeIfNew("strokeEnd", shape_.strokeEnd, end); }
    /// Holes where outlines lie in each other. So does a path that says it itself.
    bool usesEvenOddFillRule() const { return shape_.evenOdd; }
    void setUsesEvenOddFillRule(bool uses) {
        shape_.evenOdd = uses;
        redraw();
    }

    CAValue valueForKeyPath(const std::string& keyPath) const override;
    void setValueForKeyPath(const CAValue& value, const std::string& keyPath) override;

protected:
    struct Shape {
        std::optional<UIBezierPath> path;
        std::optional<UIColor> fillColor = UIColor::blackColor(), strokeColor;
        double lineWidth = 1, strokeStart = 0, strokeEnd = 1;
        bool evenOdd = false;
    };
    std::shared_ptr<CALayer> emptyCopy() const override;
    void drawContents(CGContext& context, double scale) override;
    CGRect drawnRect() const override;

private:
    Shape shape_;
};

}  // namespace dulm
