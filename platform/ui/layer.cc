/*
 * Holds the model side of a tree of layers: geometry, values reached by setter or by name, running
 * animations, clocks and layout marks. A setter first asks for an animation of the change, then
 * stores the new value and asks for a redraw; what shows meanwhile is worked out on a copy, to
 * which the running animations are applied. Places and times are converted by way of the outermost
 * layer and the media time. Moving a layer or changing its clock means its animation timers must
 * be set again. Layout goes from the top down, led by marks that a layer leaves on those above it.
 * Delegates may change the tree when they are told of an end, so lists are copied or emptied
 * before that.
 */
#include "platform/ui/layer.h"

#include "platform/dispatch/process.h"
#include "platform/ui/view.h"

namespace dulm {

// Geometry

CGRect placeOfContents(CGSize size, const CGRect& bounds, UIViewContentMode mode) {
    // An empty picture has no proportions and would divide by zero below; it gets an empty
    // rectangle at the corner of the bounds.
    if (size.isEmpty()) return {bounds.origin(), {}};
    const double acrossX = bounds.width / size.width, acrossY = bounds.height / size.height;
    if (mode == UIViewContentModeScaleToFill || mode == UIViewContentModeRedraw) return bounds;
    if (mode == UIViewContentModeScaleAspectFit || mode == UIViewContentModeScaleAspectFill) {
        // The smaller factor keeps the whole picture inside, the larger leaves no gap. A picture
        // of 200 by 100 in bounds of 100 by 100 has the factors 0.5 and 1: fitted it becomes 100
        // by 50 and stands 25 down, filling it stays 200 by 100 and begins at -50. From here on it
        // is placed like a centred one.
        const double scale = mode == UIViewContentModeScaleAspectFit ? std::min(acrossX, acrossY) : std::max(acrossX, acrossY);
        size = {size.width * scale, size.height * scale};
        mode = UIViewContentModeCenter;
    }
    const bool left = mode == UIViewContentModeLeft || mode == UIViewContentModeTopLeft || mode == UIViewContentModeBottomLeft;
    const bool right = mode == UIViewContentModeRight || mode == UIViewContentModeTopRight || mode == UIViewContentModeBottomRight;
    const bool top = mode == UIViewContentModeTop || mode == UIViewContentModeTopLeft || mode == UIViewContentModeTopRight;
    const bool bottom = mode == UIViewContentModeBottom || mode == UIViewContentModeBottomLeft || mode == UIViewContentModeBottomRight;
    // The space left over is shared out by a factor: 0 puts the picture at the near edge, 1 at the
    // far edge, 0.5 in the middle. For a picture larger than the bounds that space is negative, so
    // it sticks out instead.
    return {bounds.x + (bounds.width - size.width) * (left    ? 0
                                                      : right ? 1
                                                              : 0.5),
            bounds.y + (bounds.height - size.height) * (top      ? 0
                                                        : bottom ? 1
                                                                 : 0.5),
            size.width, size.height};
}

// Finds the turn from where the x axis goes, and measures the rest against that turned axis.
// scaleX is never negative, so a mirrored transform shows in scaleY: a = -1, d = 1 gives scaleX 1,
// a rotation of pi and scaleY -1, which transformOf puts together to the same transform.
TransformParts partsOf(const CGAffineTransform& t) {
    TransformParts parts;
    parts.translation = {t.tx, t.ty};
    parts.scaleX = std::hypot(t.a, t.b);
    const double area = t.a * t.d - t.b * t.c;
    // When the x axis has shrunk to nothing it has no direction, and dividing by its length would
    // fail. The turn is then read from the y axis, or is 0 when that is gone too.
    if (parts.scaleX == 0) {
        parts.scaleY = std::hypot(t.c, t.d);
        parts.rotation = parts.scaleY == 0 ? 0 : std::atan2(-t.c, t.d);
        return parts;
    }
    parts.rotation = std::atan2(t.b, t.a);
    parts.scaleY = area / parts.scaleX;
    // How far the y axis leans along the turned x axis; 0 when the two still stand at right
    // angles.
    parts.skew = (t.a * t.c + t.b * t.d) / parts.scaleX;
    return parts;
}

CGAffineTransform transformOf(const TransformParts& parts) {
    // The order must stay the one that partsOf assumes. Moving comes last, so that the translation
    // is neither scaled nor turned.
    return CGAffineTransform{parts.scaleX, 0, parts.skew, parts.scaleY, 0, 0}
        .then(CGAffineTransform::rotation(parts.rotation))
        .then(CGAffineTransform::translation(parts.translation.x, parts.translation.y));
}

CGAffineTransform inverse(const CGAffineTransform& t) {
    const double area = t.a * t.d - t.b * t.c;
    // A transform that flattens the plane can't be undone. The identity keeps infinities out of
    // the conversions that use this.
    if (area == 0) return {};
    return {t.d / area, -t.b / area, -t.c / area, t.a / area, (t.c * t.ty - t.d * t.tx) / area, (t.b * t.tx - t.a * t.ty) / area};
}

// Transforms the four corners and takes the smallest and largest coordinates, since after a turn
// any corner may be the outermost. A rectangle of 10 by 20 under a quarter turn gives one of 20 by
// 10.
CGRect rectAround(const CGRect& rect, const CGAffineTransform& t) {
    if (t.a == 1 && t.b == 0 && t.c == 0 && t.d == 1) return rect.movedBy(t.tx, t.ty);
    const std::array corners{t.apply({rect.x, rect.y}), t.apply({rect.maxX(), rect.y}), t.apply({rect.x, rect.maxY()}),
                             t.apply({rect.maxX(), rect.maxY()})};
    const auto [left, right] = std::minmax({corners[0].x, corners[1].x, corners[2].x, corners[3].x});
    const auto [top, bottom] = std::minmax({corners[0].y, corners[1].y, corners[2].y, corners[3].y});
    return {left, top, right - left, bottom - top};
}

// Moves the anchor point to zero, applies the transform around it, and then moves it to the
// position. With bounds of 100 by 50 at zero, the anchor in the middle and the position at (200,
// 100), the corner goes to (-50, -25) and then to (150, 75). A bounds origin of (10, 0) shifts
// what lies in the layer 10 to the left.
CGAffineTransform CALayer::toSuperlayer() const {
    const CGRect& b = values_.bounds;
    const double x = -values_.anchorPoint.x * b.width - b.x, y = -values_.anchorPoint.y * b.height - b.y;
    if (values_.transform == CGAffineTransform()) return CGAffineTransform::translation(x + values_.position.x, y + values_.position.y);
    return CGAffineTransform::translation(x, y)
        .then(values_.transform)
        .then(CGAffineTransform::translation(values_.position.x, values_.position.y));
}

// The outermost layer's own place is left out: the result is in the coordinates within it. For the
// outermost layer itself that is the identity.
CGAffineTransform CALayer::toOutermost() const {
    CGAffineTransform transform;
    for (const CALayer* layer = this; layer->superlayer_; layer = layer->superlayer_) transform = transform.then(layer->toSuperlayer());
    return transform;
}

CGRect CALayer::frame() const { return rectAround(values_.bounds, toSuperlayer()); }

// Works back from the frame to bounds and position. Only for an upright layer can the scale be
// taken out: with a scale of 2, a frame 100 wide needs bounds 50 wide. Otherwise the size of the
// frame is taken for the bounds as it is.
void CALayer::setFrame(const CGRect& frame) {
    const CGAffineTransform t = values_.transform;
    const bool isUpright = t.b == 0 && t.c == 0 && t.a != 0 && t.d != 0;
    const CGSize size = isUpright ? CGSize{frame.width / std::abs(t.a), frame.height / std::abs(t.d)} : frame.size();
    // Bounds that already give a frame of this size are left alone, so that merely moving the
    // layer neither asks for layout nor drops its drawing. The origin of the bounds, which is the
    // scroll offset, is kept.
    if (size != bounds().size() && frame.size() != this->frame().size()) setBounds({bounds().origin(), size});
    CGPoint anchor = values_.anchorPoint;
    // A negative scale mirrors the layer around its anchor, which then lies as far from the
    // opposite edge: 0.25 becomes 0.75 of the frame's width.
    if (isUpright) anchor = {t.a < 0 ? 1 - anchor.x : anchor.x, t.d < 0 ? 1 - anchor.y : anchor.y};
    // The translation of the transform is added after the anchor has been placed, so it is taken
    // off here.
    setPosition({frame.x + anchor.x * frame.width - t.tx, frame.y + anchor.y * frame.height - t.ty});
}

// Goes up to the outermost layer and down again to the other one, so both must be in the same tree
// for the result to mean anything.
CGPoint CALayer::convertPointToLayer(CGPoint point, const CALayer* layer) const {
    if (layer == this) return point;
    point = toOutermost().apply(point);
    return layer ? inverse(layer->toOutermost()).apply(point) : point;
}

CGPoint CALayer::convertPointFromLayer(CGPoint point, const CALayer* layer) const {
    return layer ? layer->convertPointToLayer(point, this) : inverse(toOutermost()).apply(point);
}

CGRect CALayer::convertRectToLayer(const CGRect& rect, const CALayer* layer) const {
    if (layer == this) return rect;
    // The way up and the way down are joined before the rectangle is taken. Boxing it once on each
    // way would make it too large when turned layers lie between.
    return rectAround(rect, toOutermost().then(layer ? inverse(layer->toOutermost()) : CGAffineTransform()));
}

CGRect CALayer::convertRectFromLayer(const CGRect& rect, const CALayer* layer) const {
    return layer ? layer->convertRectToLayer(rect, this) : rectAround(rect, inverse(toOutermost()));
}

// The tree

CALayer::~CALayer() {
    // Sublayers and mask may be held by others and live on; their plain pointers back to this
    // layer must not.
    for (auto& layer : sublayers_) layer->superlayer_ = nullptr;
    if (mask_) mask_->superlayer_ = nullptr;
    // Animations still running are handed to the main queue and end there as not finished. Without
    // a process, or while it is ending, nothing is queued and the delegates hear nothing.
    if (animations_.empty() || isPresentation_) return;
    const Process* process = Process::currentOrNull();
    if (!process || process->isEnding()) return;
    mainQueue()->async([running = std::move(animations_)] {  // those who are told may do anything: not from here
        for (auto& one : running) one->end(false);
    });
}

void CALayer::insertSublayer(const std::shared_ptr<CALayer>& layer, size_t index) {
    // The walk begins with this layer itself. A circle would make the loops that climb the tree
    // run forever.
    for (const CALayer* above = this; above; above = above->superlayer_)
        if (above == layer.get()) throw NSException("CALayerInvalid", "a layer is put into itself");
    const std::shared_ptr<CALayer> kept = layer;
    // Taking the layer out moves those after it down by one. In A, B, C, putting A at 2 means
    // before C: after the removal that is place 1, which gives B, A, C.
    if (layer->superlayer_ == this && size_t(std::find(sublayers_.begin(), sublayers_.end(), layer) - sublayers_.begin()) < index) --index;
    layer->removeFromSuperlayer();
    // An index beyond the end puts the layer on top.
    sublayers_.insert(sublayers_.begin() + ptrdiff_t(std::min(index, sublayers_.size())), kept);
    layer->superlayer_ = this;
    layer->markLayout();
    layer->redraw();
    // Its animations now go by the clock of the new tree, so their timers no longer fit.
    layer->reschedule();
}

// Gives the number of layers when there is no such layer, so insertSublayerBelow puts a layer on
// top if the sibling isn't here.
static size_t placeAmong(const std::vector<std::shared_ptr<CALayer>>& layers, const CALayer* layer) {
    return size_t(std::find_if(layers.begin(), layers.end(), [&](auto& one) { return one.get() == layer; }) - layers.begin());
}

void CALayer::insertSublayerBelow(const std::shared_ptr<CALayer>& layer, const CALayer* sibling) {
    insertSublayer(layer, placeAmong(sublayers_, sibling));
}

void CALayer::removeFromSuperlayer() {
    if (!superlayer_) return;
    // The way back is cleared first, so that a mask taken off by setMask and a sublayer taken out
    // below are both already free of the old layer.
    CALayer& from = *std::exchange(superlayer_, nullptr);
    if (from.mask_.get() == this) return from.setMask(nullptr);
    // Remembers where the layer was last drawn, as once it is out of the list nothing else here
    // tells which part of the screen it has left.
    from.uncovered_ = from.uncovered_.isEmpty() ? drawnAt_ : from.uncovered_.unionWith(drawnAt_);
    from.markBelow();
    const auto place = from.sublayers_.begin() + ptrdiff_t(placeAmong(from.sublayers_, this));
    const std::shared_ptr<CALayer> last = std::move(*place);  // the tree's may be the last reference
    from.sublayers_.erase(place);
    reschedule();  // the clock that it leaves may stand
}

// A layer has one place in the tree, as a sublayer or as a mask, so the new mask first leaves its
// old one. Its superlayer_ leads here too, which gives it this layer's coordinates and clock.
void CALayer::setMask(std::shared_ptr<CALayer> mask) {
    if (mask_ == mask) return;
    if (mask) mask->removeFromSuperlayer();
    if (mask_) mask_->superlayer_ = nullptr;
    mask_ = std::move(mask);
    if (mask_) mask_->superlayer_ = this;
    redraw();
}

// Values

void CALayer::setBounds(const CGRect& bounds) {
    if (bounds == values_.bounds) return;
    // Copied because change overwrites the bounds, and the view is told the old ones afterwards.
    const CGRect old = values_.bounds;
    change("bounds", values_.bounds, bounds);
    // Only another size spoils the kept drawing and shadow and calls for layout. Moving the
    // origin, as scrolling does, leaves them as they are.
    if (old.size() != bounds.size()) {
        drawing_ = nullptr;
        shadow_ = nullptr;
        setNeedsLayout();
    }
    if (view_) view_->boundsDidChange(old);
}

// Setting a value that is already there does nothing: it starts no animation, and doesn't disturb
// one that runs under the same key.
void CALayer::setPosition(CGPoint position) { changeIfNew("position", values_.position, position); }
void CALayer::setAnchorPoint(CGPoint point) { changeIfNew("anchorPoint", values_.anchorPoint, point); }
void CALayer::setTransform(const CGAffineTransform& transform) { changeIfNew("transform", values_.transform, transform); }
void CALayer::setZPosition(double z) { changeIfNew("zPosition", values_.zPosition, z); }
void CALayer::setOpacity(double opacity) { changeIfNew("opacity", values_.opacity, opacity); }
void CALayer::setBackgroundColor(std::optional<UIColor> color) {
    changeIfNew("backgroundColor", values_.backgroundColor, std::move(color));
}
void CALayer::setBorderWidth(double width) { changeIfNew("borderWidth", values_.borderWidth, width); }
void CALayer::setBorderColor(std::optional<UIColor> color) { changeIfNew("borderColor", values_.borderColor, std::move(color)); }
void CALayer::setContents(std::shared_ptr<UIImage> image) { changeIfNew("contents", values_.contents, std::move(image)); }
void CALayer::setContentsRect(const CGRect& rect) { changeIfNew("contentsRect", values_.contentsRect, rect); }
void CALayer::setShadowOpacity(double opacity) { changeIfNew("shadowOpacity", values_.shadowOpacity, opacity); }
void CALayer::setShadowRadius(double radius) { changeIfNew("shadowRadius", values_.shadowRadius, radius); }
void CALayer::setShadowOffset(CGSize offset) { changeIfNew("shadowOffset", values_.shadowOffset, offset); }

void CALayer::setCornerRadius(double radius) {
    // The kept picture of the shadow depends on the corners, so it is dropped and has to be drawn
    // anew.
    shadow_ = nullptr;
    changeIfNew("cornerRadius", values_.cornerRadius, radius);
}

void CALayer::setShadowColor(std::optional<UIColor> color) {
    shadow_ = nullptr;
    changeIfNew("shadowColor", values_.shadowColor, std::move(color));
}

void CALayer::setShadowPath(std::optional<UIBezierPath> path) {
    shadow_ = nullptr;
    // Paths aren't compared: setting an equal one still counts as a change and may animate.
    change("shadowPath", values_.shadowPath, std::move(path));
}

void CALayer::setHidden(bool hidden) {
    // Stored and redrawn without asking for an animation, as are masking and the gravity of the
    // contents below.
    values_.hidden = hidden;
    redraw();
}

void CALayer::setMasksToBounds(bool masks) {
    values_.masksToBounds = masks;
    redraw();
}

void CALayer::setContentsGravity(UIViewContentMode mode) {
    values_.contentsGravity = mode;
    redraw();
}

// Values by name

template <class T>
static T as(const CAValue& value) {
    // A value of another type isn't converted but gives the default one: a point given for the
    // opacity sets it to 0.
    auto* held = std::get_if<T>(&value);
    return held ? *held : T();
}

template <class T>
static std::optional<T> asOptional(const CAValue& value) {
    // An empty value, or one of another type, means none. Setting the background colour by name to
    // an empty value thus removes it.
    auto* held = std::get_if<T>(&value);
    return held ? std::optional(*held) : std::nullopt;
}

template <class T>
static CAValue valueOf(const std::optional<T>& value) {
    return value ? CAValue(*value) : CAValue();
}

// How a value is read and set by name. Both go through the layer's methods, so a change by name
// animates, redraws and reaches overriding setters like a direct one.
struct LayerKey {
    std::function<CAValue(const CALayer&)> get;
    std::function<void(CALayer&, const CAValue&)> set;
};

static const LayerKey* keyNamed(const std::string& name) {
    using L = CALayer;
    using V = CAValue;
    static const std::map<std::string, LayerKey, std::less<>> keys{
        {"frame", {[](const L& l) { return V(l.frame()); }, [](L& l, const V& v) { l.setFrame(as<CGRect>(v)); }}},
        {"bounds", {[](const L& l) { return V(l.bounds()); }, [](L& l, const V& v) { l.setBounds(as<CGRect>(v)); }}},
        {"position", {[](const L& l) { return V(l.position()); }, [](L& l, const V& v) { l.setPosition(as<CGPoint>(v)); }}},
        {"anchorPoint", {[](const L& l) { return V(l.anchorPoint()); }, [](L& l, const V& v) { l.setAnchorPoint(as<CGPoint>(v)); }}},
        {"transform", {[](const L& l) { return V(l.transform()); }, [](L& l, const V& v) { l.setTransform(as<CGAffineTransform>(v)); }}},
        {"zPosition", {[](const L& l) { return V(l.zPosition()); }, [](L& l, const V& v) { l.setZPosition(as<double>(v)); }}},
        {"opacity", {[](const L& l) { return V(l.opacity()); }, [](L& l, const V& v) { l.setOpacity(as<double>(v)); }}},
        {"cornerRadius", {[](const L& l) { return V(l.cornerRadius()); }, [](L& l, const V& v) { l.setCornerRadius(as<double>(v)); }}},
        {"borderWidth", {[](const L& l) { return V(l.borderWidth()); }, [](L& l, const V& v) { l.setBorderWidth(as<double>(v)); }}},
        {"borderColor",
         {[](const L& l) { return valueOf(l.borderColor()); }, [](L& l, const V& v) { l.setBorderColor(asOptional<UIColor>(v)); }}},
        {"backgroundColor",
         {[](const L& l) { return valueOf(l.backgroundColor()); }, [](L& l, const V& v) { l.setBackgroundColor(asOptional<UIColor>(v)); }}},
        {"contents",
         {[](const L& l) { return l.contents() ? V(l.contents()) : V(); },
          [](L& l, const V& v) { l.setContents(as<std::shared_ptr<UIImage>>(v)); }}},
        {"contentsRect", {[](const L& l) { return V(l.contentsRect()); }, [](L& l, const V& v) { l.setContentsRect(as<CGRect>(v)); }}},
        {"shadowColor",
         {[](const L& l) { return valueOf(l.shadowColor()); }, [](L& l, const V& v) { l.setShadowColor(asOptional<UIColor>(v)); }}},
        {"shadowOpacity", {[](const L& l) { return V(l.shadowOpacity()); }, [](L& l, const V& v) { l.setShadowOpacity(as<double>(v)); }}},
        {"shadowRadius", {[](const L& l) { return V(l.shadowRadius()); }, [](L& l, const V& v) { l.setShadowRadius(as<double>(v)); }}},
        {"shadowOffset", {[](const L& l) { return V(l.shadowOffset()); }, [](L& l, const V& v) { l.setShadowOffset(as<CGSize>(v)); }}},
        {"shadowPath",
         {[](const L& l) { return valueOf(l.shadowPath()); }, [](L& l, const V& v) { l.setShadowPath(asOptional<UIBezierPath>(v)); }}},
    };
    auto found = keys.find(name);
    return found == keys.end() ? nullptr : &found->second;
}

/// Reads the part of a value that a path such as "size.width" names, or writes it when there is something to write.
static CAValue part(CAValue& whole, std::string_view path, const CAValue* write) {
    // Takes one name off the path and leaves the rest for the next round: "size.width" gives
    // "size" and "width". The caller has already taken off the name of the layer's value.
    const size_t dot = path.find('.');
    const std::string_view name = path.substr(0, dot), rest = dot == std::string_view::npos ? "" : path.substr(dot + 1);
    auto number = [&](double& place) {
        if (write) place = as<double>(*write);
        return CAValue(place);
    };
    // Works on a copy of the inner value and puts it back into the whole. Writing 50 to
    // "size.width" of a rectangle copies its size, sets the width in the copy and stores the old
    // origin with the new size. When only reading, the same value is put back.
    auto inner = [&](auto value, auto store) {
        CAValue box = value;
        if (rest.empty() && write) box = as<decltype(value)>(*write);
        const CAValue result = rest.empty() ? box : part(box, rest, write);
        store(as<decltype(value)>(box));
        return result;
    };
    if (auto* point = std::get_if<CGPoint>(&whole)) return name == "x" ? number(point->x) : name == "y" ? number(point->y) : CAValue();
    if (auto* size = std::get_if<CGSize>(&whole))
        return name == "width" ? number(size->width) : name == "height" ? number(size->height) : CAValue();
    if (auto* rect = std::get_if<CGRect>(&whole)) {
        if (name == "origin") return inner(rect->origin(), [&](CGPoint origin) { *rect = {origin, rect->size()}; });
        if (name == "size") return inner(rect->size(), [&](CGSize size) { *rect = {rect->origin(), size}; });
    }
    if (auto* transform = std::get_if<CGAffineTransform>(&whole)) {
        // A transform doesn't hold these parts, so it is taken apart, one part is changed, and it
        // is put together again; the skew comes through unharmed.
        TransformParts parts = partsOf(*transform);
        CAValue result;
        // What follows the name isn't looked at: "rotation" and "rotation.z" are the same here.
        if (name == "rotation") result = number(parts.rotation);
        if (name == "translation") result = inner(parts.translation, [&](CGPoint to) { parts.translation = to; });
        // "scale.x" and "scale.y" touch one direction. "scale" alone sets both, and gives back the
        // vertical one because that is asked for last.
        if (name == "scale" && rest != "y") result = number(parts.scaleX);
        if (name == "scale" && rest != "x") result = number(parts.scaleY);
        if (write) *transform = transformOf(parts);
        return result;
    }
    return {};
}

// Gives an empty value for a name that isn't known.
CAValue CALayer::valueForKeyPath(const std::string& keyPath) const {
    const size_t dot = keyPath.find('.');
    const LayerKey* key = keyNamed(keyPath.substr(0, dot));
    if (!key) return {};
    CAValue value = key->get(*this);
    return dot == std::string::npos ? value : part(value, std::string_view(keyPath).substr(dot + 1), nullptr);
}

void CALayer::setValueForKeyPath(const CAValue& value, const std::string& keyPath) {
    const size_t dot = keyPath.find('.');
    const LayerKey* key = keyNamed(keyPath.substr(0, dot));
    if (!key) return complain("a layer has no value called " + keyPath);
    if (dot == std::string::npos) return key->set(*this, value);
    // Reads the whole value, changes the part in it and sets the whole. An animation that this
    // starts runs under the name of the whole, "position" for "position.x".
    CAValue whole = key->get(*this);
    part(whole, std::string_view(keyPath).substr(dot + 1), &value);
    key->set(*this, whole);
}

// Animations

void CALayer::Running::end(bool finished) {
    // Marked as over before anyone is told, so a delegate that removes the animation again from
    // its callback doesn't get a second call. The timer is stopped for the same reason.
    if (std::exchange(over, true)) return;
    if (timer) timer->invalidate();
    if (animation->delegate) animation->delegate->animationDidStop(*animation, finished);
    if (auto waiting = std::exchange(wait, nullptr)) waiting->leave(finished);
}

// Runs before the new value is stored, so the layer still holds the old one here. It hands back
// the animation that was replaced, which change ends only after storing, so that its delegate
// finds the new value.
CALayer::RunningRef CALayer::animateChange(const char* key) {
    if (isPresentation_) return nullptr;
    if (view_) {
        // For a view's layer the view alone decides; the transaction is asked only for layers
        // without one.
        const auto action = view_->actionForLayer(key);
        return action ? put(*action, key) : nullptr;
    }
    if (!wasShown_ || CATransaction::disableActions() || CATransaction::animationDuration() <= 0) return nullptr;
    CABasicAnimation action(key);
    action.timingFunction = CATransaction::animationTimingFunction().value_or(CAMediaTimingFunction::standard());
    return put(action, key);
}

void CALayer::addAnimation(const CAAnimation& animation, const std::string& key) {
    if (const RunningRef replaced = put(animation, key)) replaced->end(false);
}

/// The animation that it takes the place of is still to be ended.
CALayer::RunningRef CALayer::put(const CAAnimation& animation, const std::string& key) {
    auto running = std::make_shared<Running>();
    running->key = key;
    running->animation = animation.copy();
    running->animation->settle(*this, CATransaction::animationDuration(), CATransaction::animationTimingFunction());
    // A begin time of 0 stands for now, in the layer's own time.
    if (animation.beginTime == 0) running->animation->beginTime = currentTime();
    // Entered here and left in end, which has to be reached once for each animation or the one who
    // waits is never told.
    if ((running->wait = CATransaction::wait())) running->wait->enter();

    RunningRef replaced;
    // Animations without a key never replace each other.
    const auto old =
        key.empty() ? animations_.end() : std::find_if(animations_.begin(), animations_.end(), [&](auto& one) { return one->key == key; });
    if (old == animations_.end()) {
        animations_.push_back(running);
    } else {
        // The new one takes the old one's place in the list, since presentationLayer applies them
        // in that order.
        replaced = std::exchange(*old, running);
    }
    schedule(running);
    redraw();
    // The start is told later from the main queue, and not at all if the animation has ended by
    // then.
    if (running->animation->delegate)
        mainQueue()->async([running] {
            if (!running->over) running->animation->delegate->animationDidStart(*running->animation);
        });
    return replaced;
}

// Turns the end of the animation into media time through the clocks of the layers above, and sets
// a timer for it. An earlier timer is stopped first. An end that has passed still goes through the
// queue instead of being handled here.
void CALayer::schedule(const RunningRef& running) {
    if (running->timer) running->timer->invalidate();
    const double end = convertTimeToLayer(running->animation->outerTime(running->animation->activeDuration()), nullptr);
    if (!std::isfinite(end)) return;  // endless, or its clock stands
    constexpr double halfNanosecond = 0.5e-9;
    const Duration delay = durationFromSeconds(std::max(end - CACurrentMediaTime(), 0.0) + halfNanosecond);
    // The animation owns the timer, and the layer the animation.
    running->timer = mainQueue()->after(delay, [weak = std::weak_ptr<NSObject>(weak_from_this()), weakRunning = std::weak_ptr(running)] {
        // The timer holds neither layer nor animation, or the animation would keep itself alive
        // through it. Both are held for the length of this call, as leaving the list may drop the
        // last reference to the animation.
        const auto alive = std::static_pointer_cast<CALayer>(weak.lock());
        const RunningRef running = weakRunning.lock();
        if (!running) return;
        // One that isn't to be removed stays in the list and goes on showing, though it is over.
        if (alive && running->animation->removedOnCompletion) std::erase(alive->animations_, running);
        if (alive) alive->redraw();
        running->end(true);
    });
}

// Sets the timers of this layer and those below it anew, after their clock or their place in the
// tree has changed.
void CALayer::reschedule() {
    if (!animations_.empty() && superlayer_) superlayer_->markBelow();
    // Animations that were ended early have stayed in the list so far; here those that don't
    // outlast their end go.
    std::erase_if(animations_, [](auto& running) { return running->over && running->animation->removedOnCompletion; });
    for (auto& running : animations_)
        if (!running->over) schedule(running);
    for (auto& layer : sublayers_) layer->reschedule();
    if (mask_) mask_->reschedule();
}

/// Whether it will look different a moment later: not when its animations are over, or its clock stands.
bool CALayer::isMoving() const {
    const bool runs = std::any_of(animations_.begin(), animations_.end(), [](auto& running) { return !running->over; });
    return runs && std::isfinite(convertTimeToLayer(0, nullptr));
}

bool CALayer::blocksTouches() const {
    return std::any_of(animations_.begin(), animations_.end(),
                       [](auto& running) { return !running->over && running->animation->blocksTouches; });
}

void CALayer::removeAnimationForKey(const std::string& key) {
    auto found = std::find_if(animations_.begin(), animations_.end(), [&](auto& one) { return one->key == key; });
    if (found == animations_.end()) return;
    // Held beyond the removal, since it is told last, when list and layer are already in order.
    const RunningRef running = *found;
    animations_.erase(found);
    redraw();
    running->end(false);
}

void CALayer::removeAllAnimations() {
    if (animations_.empty()) return;
    // The list is emptied before anyone is told, so animations that a delegate adds meanwhile are
    // kept and the loop isn't disturbed.
    const auto running = std::exchange(animations_, {});
    redraw();
    for (auto& one : running) one->end(false);
}

void CALayer::endAnimationsEarly() {
    // Delegates told here may take layers out of the tree or change the lists: this layer is held
    // and copies are walked. The ended animations aren't removed, so the picture doesn't jump.
    const auto alive = strong(this);
    for (auto& layer : std::vector(sublayers_)) layer->endAnimationsEarly();
    for (auto& running : std::vector(animations_))
        if (std::isfinite(running->animation->activeDuration())) running->end(true);
}

std::shared_ptr<const CAAnimation> CALayer::animationForKey(const std::string& key) const {
    for (auto& running : animations_)
        if (running->key == key) return running->animation;
    return nullptr;
}

std::vector<std::string> CALayer::animationKeys() const {
    std::vector<std::string> keys;
    for (auto& running : animations_)
        if (!running->key.empty()) keys.push_back(running->key);
    return keys;
}

// Copies the values and lets the animations write theirs over them in turn, so of two that set the
// same value the later one wins. The copy knows its superlayer, for converting places, but isn't
// among its sublayers; around_ keeps that superlayer alive. Marked as a presentation, it starts no
// animations when its values are set.
std::shared_ptr<CALayer> CALayer::presentationLayer() const {
    auto copy = emptyCopy();
    copy->values_ = values_;
    copy->isPresentation_ = true;
    copy->hasDrawing_ = drawsItself();
    copy->around_ = superlayer();
    copy->superlayer_ = superlayer_;
    if (animations_.empty()) return copy;
    const double now = currentTime();
    for (auto& running : animations_) running->animation->show(*copy, now);
    return copy;
}

CAValue CALayer::presentedValueForKeyPath(const std::string& keyPath) const {
    return animations_.empty() ? valueForKeyPath(keyPath) : presentationLayer()->valueForKeyPath(keyPath);
}

// The clock

double CALayer::convertTimeFromLayer(double time, const CALayer* layer) const {
    // A time in another layer is first brought to media time, the one measure that both share.
    // From there it passes through the clock of each layer above, outermost first, and through
    // this one last.
    if (layer) time = layer->convertTimeToLayer(time, nullptr);
    return timing_.localTime(superlayer_ ? superlayer_->convertTimeFromLayer(time, nullptr) : time);
}

double CALayer::convertTimeToLayer(double time, const CALayer* layer) const {
    // The same way backwards: this layer's clock first, then those above it.
    time = timing_.outerTime(time);
    if (superlayer_) time = superlayer_->convertTimeToLayer(time, nullptr);
    return layer ? layer->convertTimeFromLayer(time, nullptr) : time;
}

void CALayer::setTiming(const CAMediaTiming& timing) {
    timing_ = timing;
    // The new clock must be stored by now, as the timers are worked out from it.
    reschedule();
    redraw();
}

// Layout

void CALayer::setNeedsLayout() {
    if (isPresentation_) return;
    needsLayout_ = true;
    markLayout();
}

void CALayer::markLayout() {
    // Stops at the first layer that is marked already, for then those above it are marked as well.
    // This holds only as long as a mark is never set without going on to the top.
    for (CALayer* above = superlayer_; above && !above->needsLayoutBelow_; above = above->superlayer_) above->needsLayoutBelow_ = true;
}

void CALayer::layoutIfNeeded() {
    // Starts higher up while the layer directly above waits for layout too, because its layout may
    // still change the size of this one.
    CALayer* from = this;
    while (from->superlayer_ && from->superlayer_->needsLayout_) from = from->superlayer_;
    from->layoutMarked();
}

void CALayer::layoutMarked() {
    // Keeps the layer alive while its view lays out, which may take it out of the tree.
    const auto alive = weak_from_this().lock();
    // The mark is cleared before the work, so a request made during layout isn't lost. The layer
    // goes before its sublayers, whose sizes it may set.
    if (std::exchange(needsLayout_, false)) layoutSublayers();
    // From the first layout on, changes to a layer without a view may animate by themselves; those
    // made while it was being set up don't.
    wasShown_ = true;
    if (!std::exchange(needsLayoutBelow_, false)) return;
    // A copy, as layout further down may add or remove sublayers.
    const auto layers = sublayers_;
    for (auto& layer : layers)
        if (layer->needsLayout_ || layer->needsLayoutBelow_) layer->layoutMarked();
    if (mask_) mask_->layoutMarked();
}

void CALayer::layoutSublayers() {
    if (view_) view_->layout();
}

// Shapes

std::shared_ptr<CALayer> CAShapeLayer::emptyCopy() const {
    // Takes the outline values along, which presentationLayer doesn't know of; it copies only
    // those common to layers.
    auto copy = make<CAShapeLayer>();
    copy->shape_ = shape_;
    return copy;
}

CAValue CAShapeLayer::valueForKeyPath(const std::string& keyPath) const {
    // Its own names are tried first and must match as a whole; anything else, such as
    // "position.x", is left to the plain layer.
    if (keyPath == "path") return valueOf(path());
    if (keyPath == "fillColor") return valueOf(fillColor());
    if (keyPath == "strokeColor") return valueOf(strokeColor());
    if (keyPath == "lineWidth") return lineWidth();
    if (keyPath == "strokeStart") return strokeStart();
    if (keyPath == "strokeEnd") return strokeEnd();
    return CALayer::valueForKeyPath(keyPath);
}

void CAShapeLayer::setValueForKeyPath(const CAValue& value, const std::string& keyPath) {
    if (keyPath == "path") return setPath(asOptional<UIBezierPath>(value));
    if (keyPath == "fillColor") return setFillColor(asOptional<UIColor>(value));
    if (keyPath == "strokeColor") return setStrokeColor(asOptional<UIColor>(value));
    if (keyPath == "lineWidth") return setLineWidth(as<double>(value));
    if (keyPath == "strokeStart") return setStrokeStart(as<double>(value));
    if (keyPath == "strokeEnd") return setStrokeEnd(as<double>(value));
    CALayer::setValueForKeyPath(value, keyPath);
}

}  // namespace dulm
