/*
 * Paints a tree of layers into a drawing context and works out which parts of the screen need
 * painting again. LayerDamage::visit walks the tree first, collects the rectangles that changed
 * and settles each visited layer's flags; LayerPainter::paint then walks it for a given part. Both
 * read animated values from a presentation copy but keep their results on the layer itself:
 * drawing_, still_, shadow_ and drawnAt_. A change comes in through redraw or setNeedsDisplay,
 * which drop what is out of date and mark the layers above. The end of the file draws shape
 * layers, whole or between two fractions of their outline.
 */
#include "platform/system/device.h"
#include "platform/ui/layer_painter.h"
#include "platform/ui/view.h"

namespace dulm {

// Painting, extents and damage share this limit for opacity, so that a layer skipped by one is
// skipped by the others.
constexpr double invisible = 0.001;

static UIBezierPath outlineOf(const CALayer& layer) {
    return UIBezierPath::bezierPathWithRoundedRect(layer.bounds(), layer.cornerRadius());
}

// Takes in the control points as well as the ends. A curve stays within the hull of its four
// points, so the box may be larger than the curve but not smaller. Without any point left stays
// above right, and the result is an empty rectangle.
static CGRect boxAround(const UIBezierPath& path) {
    double left = INFINITY, top = INFINITY, right = -INFINITY, bottom = -INFINITY;
    auto add = [&](CGPoint point) {
        left = std::min(left, point.x), right = std::max(right, point.x);
        top = std::min(top, point.y), bottom = std::max(bottom, point.y);
    };
    for (auto& step : path.steps()) {
        if (step.kind != UIBezierPath::Step::Close) add(step.to);
        if (step.kind == UIBezierPath::Step::Curve) add(step.control1), add(step.control2);
    }
    return left > right ? CGRect() : CGRect(left, top, right - left, bottom - top);
}

// What a layer draws itself

bool CALayer::drawsItself() const { return view_ && view_->drawsItself(); }

void CALayer::drawInContext(CGContext& context) {
    if (view_) view_->drawRect(context, bounds());
}

// Keeps drawing_, so a layer that only moves or fades needn't run drawRect again. A presentation
// copy is passed over, since it is just a picture of a moment and has no part in the marking.
void CALayer::redraw() {
    if (isPresentation_) return;
    changed_ = true;
    still_ = nullptr;
    if (superlayer_) superlayer_->markBelow();
}

void CALayer::markBelow() {
    // Stops at the first layer already marked, which spares the walk to the top when many layers
    // change below the same one. Each layer newly marked loses its still, because that picture
    // includes everything below.
    for (CALayer* layer = this; layer && !layer->changedBelow_; layer = layer->superlayer_) {
        layer->changedBelow_ = true;
        layer->still_ = nullptr;
    }
}

// The drawing must go before the next painting: paintOwn makes a new one only when it finds none.
void CALayer::setNeedsDisplay() {
    drawing_ = nullptr;
    redraw();
}

void CALayer::drawContents(CGContext& context, double) {
    const auto& image = contents();
    if (!image) return;
    const CGRect& part = contentsRect();
    // contentsRect is in fractions of the image, so size is that of the chosen part alone, and the
    // gravity places that part, not the whole image.
    const CGSize whole = image->size(), size{whole.width * part.width, whole.height * part.height};
    const CGRect place = placeOfContents(size, bounds(), contentsGravity());
    if (place.isEmpty() || part.isEmpty()) return;
    if (part == CGRect(0, 0, 1, 1)) return context.drawImage(*image, place);
    context.saveState();
    context.clip(place);
    const double x = place.width / part.width, y = place.height / part.height;  // the whole picture, so that its part fills the place
    // For the right half of an image, part {0.5, 0, 0.5, 1}, in a place 100 wide at 0: x is 100 /
    // 0.5 = 200 and the image starts at 0 - 0.5 * 200 = -100. Its right half then covers 0 to 100,
    // and the clip hides the rest.
    context.drawImage(*image, CGRect(place.x - part.x * x, place.y - part.y * y, x, y));
    context.restoreState();
}

// Painting

void LayerPainter::paint(CALayer& layer, const CGAffineTransform& outer) {
    std::shared_ptr<CALayer> copy;
    // The copy holds the values of this moment; sublayers, mask and kept pictures are still taken
    // from layer. The pointer outside the expression keeps the copy alive as long as shown refers
    // to it.
    const CALayer& shown = layer.animations_.empty() ? layer : *(copy = layer.presentationLayer());
    if (shown.isHidden() || shown.opacity() < invisible) return;
    const CGAffineTransform toSheet = shown.toSuperlayer().then(outer);
    // Only a layer that clips and throws no shadow can be left out by its bounds. With any other,
    // a sublayer or the shadow may reach into the part although the layer itself lies outside.
    if (shown.masksToBounds() && shown.shadowOpacity() < invisible && rectAround(shown.bounds(), toSheet).intersection(part_).isEmpty())
        return;

    if (copy && paintStill(layer, shown, toSheet)) return;

    const auto* shape = dynamic_cast<CAShapeLayer*>(layer.mask_.get());
    // A mask can be replaced by a clip only if it is plain opaque fill. A stroke, partial opacity
    // or sublayers would give it shades or shapes that the clip of one path doesn't have.
    const bool clips = shape && shape->path() && shape->fillColor() && shape->fillColor()->alpha() == 1 && !shape->strokeColor() &&
                       !shape->isAnimating() && shape->opacity() == 1 && shape->sublayers().empty();
    // Fading needs a group as soon as there are sublayers or a shadow. At opacity 0.5, an opaque
    // sublayer drawn straight onto the sheet would let half of its faded parent show through; as a
    // group the two are joined first and faded once.
    const bool isGroup =
        (layer.mask_ && !clips) || (shown.opacity() < 1 && !(layer.sublayers_.empty() && shown.shadowOpacity() < invisible));
    if (isGroup) return paintGroup(layer, shown, toSheet);

    if (clips) {  // far less work than a mask in general
        const CGAffineTransform maskToSheet = shape->toSuperlayer().then(toSheet);
        // A copy, because applyTransform changes the path in place and the mask must keep its own.
        UIBezierPath path = *shape->path();
        path.applyTransform(maskToSheet);
        path.setUsesEvenOddFillRule(path.usesEvenOddFillRule() || shape->usesEvenOddFillRule());
        context_.saveState();
        context_.clip(path);
    }
    if (shown.opacity() < 1) context_.saveState(), context_.setAlpha(shown.opacity());
    paintInside(layer, shown, toSheet);
    if (shown.opacity() < 1) context_.restoreState();
    if (clips) context_.restoreState();
}

// The prefixes also let through keys such as "transform.scale". That does no harm to the still, as
// paintStill looks at the resulting matrix too and refuses whatever isn't a pure shift.
static bool onlySlidesOrFades(const CAAnimation& animation) {
    const auto* property = dynamic_cast<const CAPropertyAnimation*>(&animation);
    if (!property) return false;
    const std::string& key = property->keyPath;
    return key == "opacity" || key.starts_with("position") || key.starts_with("transform");
}

/// A screen that slides or fades while nothing in it changes is drawn once, and copied from then on. False when that can't be.
bool LayerPainter::paintStill(CALayer& layer, const CALayer& shown, const CGAffineTransform& toSheet) {
    constexpr double largestArea = 1200 * 1200;
    const bool keepsItsShape = toSheet.a == 1 && toSheet.b == 0 && toSheet.c == 0 && toSheet.d == 1;
    // changedBelow_ stays set after LayerDamage::visit while a visited sublayer or mask still
    // needs drawing, so no still is made of a layer with movement inside it.
    if (!keepsItsShape || layer.sublayers_.empty() || layer.changedBelow_ || layer.mask_) return false;
    for (auto& running : layer.animations_)
        if (!onlySlidesOrFades(*running->animation)) return false;
    if (!layer.still_) {
        // Measured with the identity transform, in the layer's own coordinates, so the still holds
        // wherever the layer slides. The limit counts points, not pixels: 1000 by 1400 is
        // 1,400,000 and fits under 1,440,000.
        const CGRect place = layer.extent(shown, {}).integral();
        if (place.isEmpty() || place.width * place.height > largestArea) return false;
        CGContext sheet(place.size(), scale_);
        // paintInside leaves out the layer's own opacity and position. Those are added below at
        // each copying, which is why a fade or slide doesn't make the still out of date.
        LayerPainter(sheet, scale_, {{}, place.size()}).paintInside(layer, shown, CGAffineTransform::translation(-place.x, -place.y));
        layer.still_ = sheet.image();
        layer.placeOfStill_ = place.origin();
        if (!layer.still_) return false;
    }
    context_.saveState();
    context_.setAlpha(shown.opacity());
    context_.drawImage(*layer.still_, toSheet.apply(layer.placeOfStill_));
    context_.restoreState();
    return true;
}

/// First on a sheet of its own, so that the layer and what lies on it fade as one, or show through a mask.
void LayerPainter::paintGroup(CALayer& layer, const CALayer& shown, const CGAffineTransform& toSheet) {
    // Cut to the part being painted, so that the sheet is no larger than what can show, and
    // rounded to whole numbers.
    const CGRect place = layer.extent(shown, toSheet).intersection(part_).integral();
    if (place.isEmpty()) return;
    LayerPainter inside(context_, scale_, place);
    context_.drawAsOne(place, shown.opacity(), [&] {
        inside.paintInside(layer, shown, toSheet);
        if (!layer.mask_) return;
        // Destination-in keeps what is already there in proportion to the alpha of what comes on
        // top. The mask is therefore joined into one picture first; drawn piece by piece, each
        // piece would cut away what the others should keep.
        context_.setBlendMode(kCGBlendModeDestinationIn);
        context_.drawAsOne(place, 1, [&] { inside.paint(*layer.mask_, toSheet); });
    });
}

// Draws from back to front: shadow, the layer itself, sublayers, border. Opacity, mask and hiding
// are left to the caller, which lets paintStill and renderInContext use it without them.
void LayerPainter::paintInside(CALayer& layer, const CALayer& shown, const CGAffineTransform& toSheet) {
    if (shown.shadowOpacity() >= invisible) paintShadow(layer, shown, toSheet);
    const bool showsItself = !rectAround(shown.drawnRect(), toSheet).intersection(part_).isEmpty();
    if (showsItself) {
        context_.saveState();
        // Undone before the sublayers come, because they carry the whole way to the sheet in
        // toSheet and would otherwise be transformed twice.
        context_.concat(toSheet);
        paintOwn(layer, shown);
        context_.restoreState();
    }
    if (shown.masksToBounds() && !layer.sublayers_.empty()) {
        UIBezierPath outline = outlineOf(shown);
        outline.applyTransform(toSheet);
        context_.saveState();
        context_.clip(outline);
        // The smaller part lets sublayers outside the bounds be skipped early; the clip on the
        // context is what cuts those that cross the edge, rounded corners included.
        LayerPainter(context_, scale_, part_.intersection(rectAround(shown.bounds(), toSheet))).paintSublayers(layer, toSheet);
        context_.restoreState();
    } else {
        paintSublayers(layer, toSheet);
    }
    if (!showsItself || shown.borderWidth() <= 0 || !shown.borderColor()) return;
    context_.saveState();
    context_.concat(toSheet);
    const double width = shown.borderWidth(), half = width / 2;
    // A stroke lies half on each side of its line. With width 4 and corner radius 10 the line runs
    // 2 inside the bounds with radius 8, so the outer edge falls on the bounds with radius 10.
    const CGRect line = shown.bounds().insetBy({half, half, half, half});
    context_.stroke(UIBezierPath::bezierPathWithRoundedRect(line, std::max(shown.cornerRadius() - half, 0.0)), *shown.borderColor(), width);
    context_.restoreState();
}

void LayerPainter::paintSublayers(CALayer& layer, const CGAffineTransform& toSheet) {
    const auto isInFront = [](auto& a, auto& b) { return a->zPosition() < b->zPosition(); };
    // Painted in rising zPosition, so the highest ends up on top. The stable sort leaves equal
    // ones in the order of the sublayers, and works on a copy so that the layer's own order stays.
    if (std::is_sorted(layer.sublayers_.begin(), layer.sublayers_.end(), isInFront)) {
        for (auto& sublayer : layer.sublayers_) paint(*sublayer, toSheet);
        return;
    }
    auto sorted = layer.sublayers_;
    std::stable_sort(sorted.begin(), sorted.end(), isInFront);
    for (auto& sublayer : sorted) paint(*sublayer, toSheet);
}

// Expects the context to be in the layer's coordinates already, and its state saved by the caller:
// the clip set here for the contents isn't undone here.
void LayerPainter::paintOwn(CALayer& layer, const CALayer& shown) {
    if (shown.backgroundColor() && shown.backgroundColor()->alpha() > 0) context_.fill(outlineOf(shown), *shown.backgroundColor());
    if (layer.drawsItself()) {
        if (!layer.drawing_ && !layer.bounds().isEmpty()) {
            CGContext sheet(layer.bounds().size(), scale_);
            // Bounds needn't start at 0; the shift brings their origin to the corner of the sheet.
            sheet.translate(-layer.bounds().x, -layer.bounds().y);
            layer.drawInContext(sheet);
            layer.drawing_ = sheet.image();
        }
        // Drawn at its own size rather than that of shown, so it isn't stretched while the bounds
        // are animated.
        if (layer.drawing_) context_.drawImage(*layer.drawing_, CGRect(shown.bounds().origin(), layer.drawing_->size()));
    }
    if (shown.masksToBounds() && shown.contents()) context_.clip(outlineOf(shown));
    const_cast<CALayer&>(shown).drawContents(context_, scale_);
}

/// The context throws a shadow only together with the thing itself; so the thing is drawn beside the sheet that is kept.
static std::shared_ptr<UIImage> shadowOf(const UIBezierPath& path, const CGRect& place, double radius, const UIColor& color, double scale) {
    CGContext both({place.width * 2, place.height}, scale);
    both.translate(-place.x, -place.y);
    // With a place 162 wide the sheet is 324 wide: the shape lies in the left half and its shadow
    // falls 162 further right. Drawing that image at -162 on a sheet 162 wide leaves the shadow
    // alone.
    both.setShadow({place.width, 0}, radius * 2, color);
    both.fill(path, UIColor::blackColor());
    const auto image = both.image();
    if (!image) return nullptr;
    CGContext shadow(place.size(), scale);
    shadow.drawImage(*image, CGPoint{-place.width, 0});
    return shadow.image();
}

void LayerPainter::paintShadow(CALayer& layer, const CALayer& shown, const CGAffineTransform& toSheet) {
    // Without a shadowPath the outline of the bounds stands in, but only under a background
    // colour; a layer with just contents or sublayers throws no shadow.
    if (!shown.shadowColor() || (!shown.shadowPath() && !shown.backgroundColor())) return;
    const UIBezierPath path = shown.shadowPath().value_or(outlineOf(shown));
    // Room for the blur to run out: a radius of 10 gives 31 on each side.
    const double margin = std::ceil(shown.shadowRadius() * 3) + 1;
    const CGRect place = boxAround(path).insetBy({-margin, -margin, -margin, -margin}).integral();
    const CGRect thrown = place.movedBy(shown.shadowOffset().width, shown.shadowOffset().height);
    if (rectAround(thrown, toSheet).intersection(part_).isEmpty()) return;
    // A shadow made during an animation is used until that ends, then made once more for the final
    // shape. Offset and opacity aren't part of the kept picture, so they can change without a new
    // one.
    if (!layer.shadow_ || layer.radiusOfShadow_ != shown.shadowRadius() || (layer.shadowIsPassing_ && !layer.isAnimating())) {
        layer.shadowIsPassing_ = layer.isAnimating();
        layer.shadow_ = shadowOf(path, place, shown.shadowRadius(), *shown.shadowColor(), scale_);
        layer.radiusOfShadow_ = shown.shadowRadius();
    }
    if (!layer.shadow_) return;
    context_.saveState();
    context_.concat(toSheet);
    context_.setAlpha(shown.shadowOpacity());
    context_.drawImage(*layer.shadow_, thrown);
    context_.restoreState();
}

CGRect CALayer::drawnRect() const {
    // A presentation copy goes by hasDrawing_ instead of asking the view.
    const bool shows = backgroundColor() || contents() || borderWidth() > 0 || (isPresentation_ ? hasDrawing_ : drawsItself());
    return shows ? bounds() : CGRect(bounds().origin(), {});
}

// An empty rectangle is left out altogether, as its origin alone could stretch the union.
static CGRect joined(const CGRect& a, const CGRect& b) { return a.isEmpty() ? b : b.isEmpty() ? a : a.unionWith(b); }

/// Where the layer itself may draw, on the sheet.
CGRect CALayer::ownExtent(const CGAffineTransform& toSheet) const {
    const CGRect own = rectAround(drawnRect(), toSheet);
    if (shadowOpacity() < invisible) return own;
    // At least the margin of paintShadow: for a radius of 10, 32 against 31. If it were smaller,
    // the rim of a moved shadow could stay behind on the screen.
    const double reach = shadowRadius() * 3 + 2;
    const CGRect shape = shadowPath() ? boxAround(*shadowPath()) : bounds();
    const CGRect shadow = shape.insetBy({-reach, -reach, -reach, -reach}).movedBy(shadowOffset().width, shadowOffset().height);
    return joined(own, rectAround(shadow, toSheet));
}

/// The same with everything that lies on it.
CGRect CALayer::extent(const CALayer& shown, const CGAffineTransform& toSheet) const {
    CGRect inside;
    for (auto& layer : sublayers_) {
        const auto copy = layer->animations_.empty() ? layer : layer->presentationLayer();
        if (copy->isHidden() || copy->opacity() < invisible) continue;
        inside = joined(inside, layer->extent(*copy, copy->toSuperlayer().then(toSheet)));
    }
    if (shown.masksToBounds()) inside = inside.intersection(rectAround(shown.bounds(), toSheet));
    return joined(shown.ownExtent(toSheet), inside);
}

// Keeps two rules for rects_: no two meet, and there are at most eight. A rectangle that meets
// another, or finds the list full, swallows it and starts over, since the larger one may now meet
// some it had passed. A ninth that meets none takes in the first, leaving seven, and goes back in
// as the eighth.
void LayerDamage::add(CGRect rect) {
    constexpr size_t most = 8;  // more would be more work than one large one
    rect = rect.integral().intersection(screen_);
    if (rect.isEmpty()) return;
    for (size_t i = 0; i < rects_.size();) {
        if (rects_[i].intersection(rect).isEmpty() && rects_.size() < most) {
            ++i;
            continue;
        }
        rect = rect.unionWith(rects_[i]);
        rects_.erase(rects_.begin() + ptrdiff_t(i));
        i = 0;
    }
    rects_.push_back(rect);
}

// Returns where the layer and everything on it now show, cut to clip. With aroundChanged a layer
// above has changed: the places below must be worked out anew, but needn't be added, because that
// layer adds its own old and new extent, which take them in.
CGRect LayerDamage::visit(CALayer& layer, const CGAffineTransform& outer, const CGRect& clip, bool aroundChanged) {
    const bool isAnimating = !layer.animations_.empty(), isMoving = layer.isMoving();
    const CALayer* mask = layer.mask_.get();
    const bool changed = layer.changed_ || isMoving || (mask && mask->needsDrawing());
    // Nothing new here or below, so the place found last time still holds and the whole branch is
    // spared.
    if (!aroundChanged && !changed && !layer.changedBelow_) return layer.drawnAt_;

    const auto copy = isAnimating ? layer.presentationLayer() : nullptr;
    const CALayer& shown = copy ? *copy : layer;
    CGRect now;
    bool staysChanged = false;  // below it
    if (!shown.isHidden() && shown.opacity() >= invisible) {
        const CGAffineTransform toSheet = shown.toSuperlayer().then(outer);
        const CGRect inside = shown.masksToBounds() ? clip.intersection(rectAround(shown.bounds(), toSheet)) : clip;
        now = shown.ownExtent(toSheet).intersection(clip);
        for (auto& sublayer : layer.sublayers_) {
            if (sublayer->needsDrawing()) layer.still_ = nullptr;  // word of it doesn't come up through a layer that was invisible
            now = joined(now, visit(*sublayer, toSheet, inside, aroundChanged || changed));
            staysChanged = staysChanged || sublayer->needsDrawing();
        }
        if (mask) {
            // The empty clip gives the mask no place of its own; the visit brings its flags up to
            // date. What a changed mask alters on screen is covered by the layer, which counts as
            // changed with it.
            visit(*layer.mask_, toSheet, {}, true);
            staysChanged = staysChanged || mask->needsDrawing();
        }
    }
    // Both places are needed, the old one to uncover what lay behind. A layer 100 wide that goes
    // from 0 to 50 adds 0 to 100 and 50 to 150, which add joins into 0 to 150. One that was hidden
    // adds only the old place.
    if (changed && !aroundChanged) {
        add(layer.drawnAt_);
        add(now);
    }
    // Reached only past the early return above, so an uncovered area waits until this layer or one
    // above or below it is marked.
    add(layer.uncovered_);
    layer.uncovered_ = {};
    layer.drawnAt_ = now;
    // Being marked for one more look also gets the final state drawn when the animation has ended
    // in between.
    layer.changed_ = isMoving;  // it will look different the next time
    layer.changedBelow_ = staysChanged;
    return now;
}

// Draws in the layer's own coordinates, without its position, opacity or mask. The part reaches a
// million points beyond the bounds, so sublayers lying outside aren't skipped.
void CALayer::renderInContext(CGContext& context) {
    layoutIfNeeded();
    const auto shown = presentationLayer();
    constexpr double everywhere = 1e6;
    LayerPainter painter(context, UIDevice::current().screenScale, bounds().insetBy({-everywhere, -everywhere, -everywhere, -everywhere}));
    painter.paintInside(*this, *shown, {});
}

std::shared_ptr<UIImage> CALayer::picture() {
    layoutIfNeeded();
    CGContext context(bounds().size(), UIDevice::current().screenScale);
    context.translate(-bounds().x, -bounds().y);
    renderInContext(context);
    return context.image();
}

// Shapes

/// The part of an outline between two fractions of its length, in short straight lines.
static UIBezierPath partOf(const UIBezierPath& path, double from, double to) {
    constexpr int pieces = 24;  // of each curve
    std::vector<std::vector<CGPoint>> lines;
    for (auto& step : path.steps()) {
        if (step.kind == UIBezierPath::Step::Move || lines.empty()) lines.push_back({});
        auto& line = lines.back();
        const CGPoint last = line.empty() ? step.to : line.back();
        if (step.kind == UIBezierPath::Step::Close) {
            // The line goes on from its starting point, so a step that follows without a move
            // begins there.
            if (!line.empty()) line.push_back(line.front());
            continue;
        }
        // Gives the 23 points between the ends; the end itself is added below. Halfway, at f =
        // 0.5, the four points weigh 1/8, 3/8, 3/8 and 1/8.
        for (int i = 1; i < pieces && step.kind == UIBezierPath::Step::Curve; ++i) {
            const double f = double(i) / pieces, g = 1 - f;
            auto at = [&](double a, double b, double c, double d) {
                return g * g * g * a + 3 * g * g * f * b + 3 * g * f * f * c + f * f * f * d;
            };
            line.push_back(
                {at(last.x, step.control1.x, step.control2.x, step.to.x), at(last.y, step.control1.y, step.control2.y, step.to.y)});
        }
        line.push_back(step.to);
    }
    auto between = [](CGPoint a, CGPoint b) { return std::hypot(b.x - a.x, b.y - a.y); };
    double whole = 0;
    for (auto& line : lines)
        for (size_t i = 1; i < line.size(); ++i) whole += between(line[i - 1], line[i]);

    UIBezierPath part;
    double gone = 0;
    const double begin = from * whole, end = to * whole;
    for (auto& line : lines) {
        bool drawing = false;
        for (size_t i = 1; i < line.size(); ++i) {
            const CGPoint a = line[i - 1], b = line[i];
            // For two lines of 100 each, from 0.25 to 0.75, begin is 50 and end 150. The first
            // line gives 50 to 100; then gone is 100 and the second gives 0 to 50.
            const double length = between(a, b), first = std::max(begin - gone, 0.0), last = std::min(end - gone, length);
            gone += length;
            // Skipping pieces without length also keeps the division below from being one by zero.
            if (length == 0 || first >= last) continue;
            auto on = [&](double at) { return CGPoint{a.x + (b.x - a.x) * at / length, a.y + (b.y - a.y) * at / length}; };
            // Moves only at the first kept piece of each line, so that the pieces join and
            // separate lines aren't connected.
            if (!std::exchange(drawing, true)) part.moveToPoint(on(first));
            part.addLineToPoint(on(last));
        }
    }
    return part;
}

void CAShapeLayer::drawContents(CGContext& context, double scale) {
    CALayer::drawContents(context, scale);
    if (!path()) return;
    if (fillColor() && fillColor()->alpha() > 0) {
        UIBezierPath filled = *path();
        filled.setUsesEvenOddFillRule(filled.usesEvenOddFillRule() || shape_.evenOdd);
        context.fill(filled, *fillColor());
    }
    if (!strokeColor() || lineWidth() <= 0 || strokeStart() >= strokeEnd()) return;
    // A whole outline is stroked as it is, with true curves and closed corners; partOf gives only
    // short lines and no closing step.
    const bool whole = strokeStart() <= 0 && strokeEnd() >= 1;
    context.stroke(whole ? *path() : partOf(*path(), strokeStart(), strokeEnd()), *strokeColor(), lineWidth());
}

CGRect CAShapeLayer::drawnRect() const {
    if (!path()) return CALayer::drawnRect();
    // The full line width, despite the name: a stroke 4 wide reaches 2 beyond a straight side, and
    // the box grows by 4. The path may leave the bounds, and paintInside skips a layer whose
    // drawnRect misses the part.
    const double half = strokeColor() ? lineWidth() : 0;
    return joined(CALayer::drawnRect(), boxAround(*path()).insetBy({-half, -half, -half, -half}));
}

}  // namespace dulm
