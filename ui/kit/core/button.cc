/*
 * Keeps a button's background, title colour, shadow height and ink in step with a few stored
 * settings. The colour setters store a value and then run the update methods; setBackgroundColor
 * in turn recomputes the title colour, so the title follows the background. The elevation for the
 * normal state also decides about the background: other than 0, the button is opaque. Touches go
 * to the ink view and, while shouldRaiseOnTouch holds, to the shadow layer. Titles are remembered
 * as given before they become capitals, so that accessibilityLabel can return them.
 */
#include "ui/kit/core/button.h"

#include "platform/base/text.h"
#include "platform/text/unicode.h"
#include "ui/kit/core/typography.h"

namespace dulm {

constexpr double restingElevation = 2, riseOnTouch = 6, flatButtonRiseOnTouch = 8;
constexpr double changeDuration = 0.2;
// Serves here as the key for the height under a finger, in userElevations_ and elevationForState.
// The touch methods pass it themselves and don't ask the control for its state.
constexpr unsigned touched = UIControlStateSelected;

static bool isTransparentColor(const std::optional<UIColor>& color) { return !color || color->alpha() == 0; }
// A missing or fully transparent colour is not dark, so callers treat an unknown ground like a
// light one.
static bool isDarkColor(const std::optional<UIColor>& color) {
    return !isTransparentColor(color) && BWLColorGroup::luminanceOfColor(*color) < 0.5;
}

// Making one

std::shared_ptr<BWLButton> BWLButton::flatButton(BWLColorGroupRef colorGroup) {
    auto button = make<BWLButton>(CGRect(), std::move(colorGroup));
    button->shouldRaiseOnTouch = false;
    button->setBackgroundColor(std::nullopt);
    return button;
}

std::shared_ptr<BWLButton> BWLButton::raisedButton(BWLColorGroupRef colorGroup) {
    auto button = make<BWLButton>(CGRect(), std::move(colorGroup));
    // This does two things: it lifts the button by 2, and because the normal height is no longer
    // 0, it paints the button in the group's regular colour.
    button->setElevation(restingElevation, UIControlStateNormal);
    return button;
}

std::shared_ptr<BWLButton> BWLButton::floatingButton(BWLColorGroupRef colorGroup, bool miniSize) {
    auto button = make<BWLButton>(CGRect(), std::move(colorGroup), miniSize ? BWLButtonShapeMiniCircle : BWLButtonShapeCircle);
    button->setElevation(restingElevation, UIControlStateNormal);
    return button;
}

BWLButton::BWLButton(const CGRect& frame, BWLColorGroupRef colorGroup, BWLButtonShape shape, std::shared_ptr<NRVShadowLayer> layer)
    : UIButton(frame, std::move(layer)), shape_(shape), inkView_(make<BWLInkView>(bounds())) {
    // Uses inkView_, which the initialisers have already made. No normal height is set yet, so the
    // background comes out transparent here; a later setElevation makes it opaque.
    setColorGroup(std::move(colorGroup));
    adjustsImageWhenHighlighted = showsTouchWhenHighlighted = false;
    exclusiveTouch = true;
    titleLabel()->setFont(NRVTypography::buttonFont());
    updateTitleColor();
    updateDisabledTitleColor();
    inkView_->inkLayer().maxRippleRadius = 0;
    insertSubviewBelow(inkView_, imageView().get());
}

void BWLButton::didMake() {
    UIButton::didMake();
    // defaultContentEdgeInsets and boundingPath are virtual. Called from the constructor, they
    // would not reach the overrides of a subclass.
    setContentEdgeInsets(defaultContentEdgeInsets());
    shadowLayer().setShadowPath(boundingPath());
    addTarget({this, &BWLButton::touchDragEnter}, UIControlEventTouchDragEnter);
    addTarget({this, &BWLButton::touchDragExit}, UIControlEventTouchDragExit);
}

// Colours

void BWLButton::setColorGroup(BWLColorGroupRef group) {
    colorGroup_ = group ? std::move(group) : BWLColorGroup::greyColors();
    inkView_->setInkColor(colorGroup_->buttonInkColor());
    // The group replaces all three background colours, including those set one by one through
    // setBackground. A caller's own colours therefore have to be set after the group.
    enabledBackgroundColor_ = colorGroup_->regularColor();
    disabledBackgroundColorLight_ = BWLColorGroup::buttonDisabledBackgroundColorLight();
    disabledBackgroundColorDark_ = BWLColorGroup::buttonDisabledBackgroundColorDark();
    updateBackgroundColor();
}

void BWLButton::setBackground(std::optional<UIColor>& place, const UIColor& color) {
    place = color;
    updateBackgroundColor();
}

void BWLButton::setCustomTitleColor(std::optional<UIColor> color) {
    customTitleColor_ = std::move(color);
    updateTitleColor();
}

void BWLButton::setUnderlyingColor(std::optional<UIColor> color) {
    underlyingColor_ = std::move(color);
    updateTitleColor();
    updateDisabledTitleColor();
    updateAlphaAndBackgroundColor(false);
}

void BWLButton::setDisabledAlpha(double alpha) {
    disabledAlpha_ = alpha;
    updateAlphaAndBackgroundColor(false);
}

void BWLButton::setFlatButtonHasOpaqueBackground(bool has) {
    flatButtonHasOpaqueBackground_ = has;
    updateBackgroundColor();
}

void BWLButton::setBackgroundColor(std::optional<UIColor> color) {
    UIButton::setBackgroundColor(std::move(color));
    updateTitleColor();
}

void BWLButton::setEnabled(bool enabled, bool animated) {
    UIButton::setEnabled(enabled);
    updateAlphaAndBackgroundColor(animated);
}

/// What the title stands on while the button can be used. The grey of a disabled button says nothing about that.
std::optional<UIColor> BWLButton::effectiveBackgroundColor() const {
    // A disabled button is judged by the colour it would have if enabled. Otherwise the next
    // update would go by the disabled colour that the last one had put there, and could swap one
    // for the other. A button that isn't opaque falls through to the underlying colour.
    const auto own = isEnabled() ? backgroundColor() : shouldHaveOpaqueBackground() ? enabledBackgroundColor_ : std::nullopt;
    return isTransparentColor(own) ? underlyingColor_ : own;
}

void BWLButton::updateBackgroundColor() {
    if (!shouldHaveOpaqueBackground())
        setBackgroundColor(std::nullopt);
    else if (isEnabled())
        setBackgroundColor(enabledBackgroundColor_);
    else
        setBackgroundColor(isDarkColor(effectiveBackgroundColor()) ? disabledBackgroundColorLight_ : disabledBackgroundColorDark_);
}

void BWLButton::updateAlphaAndBackgroundColor(bool animated) {
    auto update = [this] {
        setAlpha(isEnabled() ? 1 : disabledAlpha_);
        updateBackgroundColor();
    };
    if (animated)
        UIView::animateWithDuration(changeDuration, update);
    else
        update();
}

void BWLButton::updateTitleColor() {
    if (customTitleColor_) return setTitleColor(customTitleColor_, UIControlStateNormal);
    const auto background = effectiveBackgroundColor();
    // With nothing known behind the title there is nothing to contrast with, so it keeps the
    // colour it has.
    if (isTransparentColor(background)) return;
    setTitleColor(BWLColorGroup::textColorOnColor(*background, NRVTypography::buttonFontOpacity(), titleLabel()->font()),
                  UIControlStateNormal);
}

void BWLButton::updateDisabledTitleColor() {
    setTitleColor(isDarkColor(effectiveBackgroundColor()) ? UIColor::whiteColor() : UIColor::blackColor(), UIControlStateDisabled);
}

// Heights

void BWLButton::setElevation(double elevation, unsigned forState) {
    userElevations_[forState] = elevation;
    // Applies the height for the present state, which need not be the one just set: a new height
    // for the touched state shows at the next touch, not on a resting button.
    shadowLayer().setElevation(elevationForState(state()));
    // Only the normal height counts in shouldHaveOpaqueBackground, so the heights of other states
    // can't change a colour.
    if (forState != UIControlStateNormal) return;
    updateAlphaAndBackgroundColor(false);
    updateTitleColor();
    updateDisabledTitleColor();
}

double BWLButton::elevationForState(unsigned state) const {
    const auto set = userElevations_.find(state);
    if (set != userElevations_.end()) return float(set->second);
    if (state != touched) return 0;
    const double resting = elevationForState(UIControlStateNormal);
    // A resting height of 2 becomes 2 + 6 = 8 and one of 3 becomes 9, while a button at 0 goes to
    // 8 directly. A height set for the touched state itself was returned further up and wins over
    // this.
    return resting == 0 ? flatButtonRiseOnTouch : resting + riseOnTouch;
}

void BWLButton::moveButtonToHeightForState(unsigned state) {
    CATransaction::begin();
    // Has to come before the elevation changes, since it holds for the layer changes made from
    // here to the commit.
    CATransaction::setAnimationDuration(changeDuration);
    shadowLayer().setElevation(elevationForState(state));
    CATransaction::commit();
}

// Titles

void BWLButton::rememberTitle(const std::string& title, unsigned state) {
    // Erasing matters for the lookup in accessibilityLabel: a state with an entry is read from it,
    // and one without falls back to the normal title. An empty entry would hide that title.
    if (title.empty())
        accessibilityLabelForState_.erase(state);
    else
        accessibilityLabelForState_[state] = title;
}

void BWLButton::setTitle(std::optional<std::string> title, unsigned state) {
    // Comes first, while the title still has its own letters. A missing title is remembered as
    // empty, which removes the entry, and reaches the platform as missing.
    rememberTitle(title.value_or(""), state);
    UIButton::setTitle(title && uppercaseTitle ? uppercase(*title) : title, state);
}

void BWLButton::setAttributedTitle(std::optional<NSAttributedString> title, unsigned state) {
    rememberTitle(title ? title->string() : "", state);
    if (title && uppercaseTitle) {
        // The full Unicode capital of ß is SS, for example, so ranges taken from the old string
        // would no longer fit one changed as a whole. The old title has to stay until the loop is
        // done, because each range is read from it.
        NSAttributedString capitals;  // each run by itself: a capital may be longer than its letter
        for (auto& run : title->runs()) capitals.append(NSAttributedString(uppercase(run.range.in(title->string())), run.attributes));
        title = std::move(capitals);
    }
    UIButton::setAttributedTitle(std::move(title), state);
}

void BWLButton::setAccessibilityLabel(std::optional<std::string> label) {
    accessibilityLabelExplicitValue_ = label;
    UIButton::setAccessibilityLabel(std::move(label));
}

std::optional<std::string> BWLButton::accessibilityLabel() const {
    if (!uppercaseTitle) return UIButton::accessibilityLabel();
    // An explicit label comes first, then the title for the present state, then the normal title,
    // then whatever the platform says. With only a normal title "Save", a highlighted button still
    // gives "Save" and not "SAVE".
    if (accessibilityLabelExplicitValue_ && !accessibilityLabelExplicitValue_->empty()) return accessibilityLabelExplicitValue_;
    // The list is evaluated before the loop variable exists, so state() in it is the method.
    for (const unsigned state : {state(), unsigned(UIControlStateNormal)})
        if (const auto title = accessibilityLabelForState_.find(state); title != accessibilityLabelForState_.end()) return title->second;
    const auto label = UIButton::accessibilityLabel();
    return label && !label->empty() ? label : std::nullopt;
}

// Shape

UIBezierPath BWLButton::boundingPath() const {
    return shape_ == BWLButtonShapeCircle || shape_ == BWLButtonShapeMiniCircle
               ? UIBezierPath::bezierPathWithOvalInRect(bounds())
               : UIBezierPath::bezierPathWithRoundedRect(bounds(), cornerRadius());
}

double BWLButton::cornerRadius() const {
    return shape_ == BWLButtonShapeCircle || shape_ == BWLButtonShapeMiniCircle ? bounds().width / 2 : 2;
}

UIEdgeInsets BWLButton::defaultContentEdgeInsets() const {
    // Both round shapes leave the same room for the content: 56 - 2 * 16 = 24 and 40 - 2 * 8 = 24.
    if (shape_ == BWLButtonShapeCircle) return {16, 16, 16, 16};
    if (shape_ == BWLButtonShapeMiniCircle) return {8, 8, 8, 8};
    return {8, 16, 8, 16};
}

void BWLButton::layoutSubviews() {
    UIButton::layoutSubviews();
    // Path and radius are computed from the bounds, so each layout has to renew them, or the
    // shadow would keep the old outline.
    shadowLayer().setShadowPath(boundingPath());
    shadowLayer().setCornerRadius(cornerRadius());
    inkView_->inkLayer().customInkCenter = contentRectForBounds(bounds()).center();
}

CGSize BWLButton::sizeThatFits(CGSize size) const {
    // Round buttons have a fixed size whatever their content and the size offered; only the
    // rectangle asks the platform.
    if (shape_ == BWLButtonShapeCircle) return {floatingButtonDefaultDimension, floatingButtonDefaultDimension};
    if (shape_ == BWLButtonShapeMiniCircle) return {floatingButtonMiniDimension, floatingButtonMiniDimension};
    return UIButton::sizeThatFits(size);
}

// Insets below 0 make the area larger: with -10 on each side, a button 40 wide takes touches over
// a width of 60.
bool BWLButton::pointInside(CGPoint point, const UIEvent*) const { return bounds().insetBy(hitAreaInsets).contains(point); }

double BWLButton::textBaselineForBounds(const CGRect& bounds) const {
    // The descender is below 0, so adding it goes up from the bottom of the title to its baseline.
    return titleRectForContentRect(contentRectForBounds(bounds)).maxY() + titleLabel()->font().descender();
}

// Touches

CGPoint BWLButton::locationOf(const UITouches& touches) const {
    // Only the first touch counts; without one, the ink works from the button's origin.
    return touches.empty() ? CGPoint() : touches.front()->locationInView(this);
}

void BWLButton::touchesBegan(const UITouches& touches, const UIEvent& event) {
    UIButton::touchesBegan(touches, event);
    handleBeginTouches(touches);
}

void BWLButton::touchesEnded(const UITouches& touches, const UIEvent& event) {
    const auto alive = strong(this);  // an action may let go of the button
    UIButton::touchesEnded(touches, event);
    const CGPoint location = locationOf(touches);
    // Goes by the plain bounds, not by hitAreaInsets: a touch that ends in the extra margin draws
    // the ink towards that point, though pointInside accepts it. Both ways bring the button back
    // to its normal height.
    if (!bounds().contains(location)) return evaporateInkToPoint(location);
    inkView_->evaporateWithCompletion();
    if (shouldRaiseOnTouch) moveButtonToHeightForState(UIControlStateNormal);
}

void BWLButton::touchesCancelled(const UITouches& touches, const UIEvent& event) {
    UIButton::touchesCancelled(touches, event);
    evaporateInkToPoint(locationOf(touches));
}

// A finger that slides back in starts the ink and the rise again, just as a new touch does,
// because sliding out has ended both.
void BWLButton::touchDragEnter(UIControl&, const UIEvent& event) { handleBeginTouches(event.touchesForView(this)); }
void BWLButton::touchDragExit(UIControl&, const UIEvent& event) { evaporateInkToPoint(locationOf(event.touchesForView(this))); }

void BWLButton::handleBeginTouches(const UITouches& touches) {
    inkView_->spreadFromPoint(locationOf(touches));
    if (shouldRaiseOnTouch) moveButtonToHeightForState(touched);
}

void BWLButton::evaporateInkToPoint(CGPoint point) {
    inkView_->evaporateToPoint(point);
    if (shouldRaiseOnTouch) moveButtonToHeightForState(UIControlStateNormal);
}

// Archives

constexpr const char* shapeKey = "kBWLButtonShapeKey";
// The constructor and encodeWithCoder share these keys. Changing one makes the values stored under
// it in existing archives unreachable.
constexpr const char* colorGroupKey = "kBWLButtonColorGroupKey";
constexpr const char* enabledBackgroundColorKey = "kBWLButtonEnabledBackgroundColorKey";
constexpr const char* disabledBackgroundColorLightKey = "kBWLButtonDisabledBackgroundColorLightKey";
constexpr const char* disabledBackgroundColorDarkKey = "kBWLButtonDisabledBackgroundColorDarkKey";
constexpr const char* flatButtonHasOpaqueBackgroundKey = "kBWLButtonFlatButtonHasOpaqueBackground";
constexpr const char* shouldRaiseOnTouchKey = "kBWLButtonShouldRaiseOnTouchKey";
constexpr const char* uppercaseTitleKey = "kBWLButtonUppercaseTitleKey";
constexpr const char* underlyingColorKey = "kBWLButtonUnderlyingColorKey";
constexpr const char* userElevationsKey = "kBWLButtonUserElevationsKey";
constexpr const char* userZIndicesKey = "kBWLButtonUserZIndicesKey";  // older archives: elevations as powers of 2

static Value archivedColor(const UIColor& color) {
    // The number of parts tells the two forms apart: half-transparent white is stored as [1, 0.5],
    // red as [1, 0, 0, 1]. colorFromArchive relies on these lengths.
    if (const auto grey = color.getWhite()) return Array{grey->white, grey->alpha};
    const auto rgb = color.getRed().value_or(UIColor::RGB());
    return Array{rgb.red, rgb.green, rgb.blue, rgb.alpha};
}

static std::optional<UIColor> colorFromArchive(const Value& value) {
    const auto* parts = value.getIf<Array>();
    if (parts && parts->size() == 2) return UIColor::colorWithWhite((*parts)[0].real(), (*parts)[1].real());
    // Any other shape gives no colour, and the reading constructor then keeps what it had.
    if (!parts || parts->size() != 4) return std::nullopt;
    return UIColor::colorWithRed((*parts)[0].real(), (*parts)[1].real(), (*parts)[2].real(), (*parts)[3].real());
}

BWLButton::BWLButton(NSKeyedUnarchiver& coder)
    : BWLButton(CGRect(), coder.decodeObject<BWLColorGroup>(colorGroupKey), BWLButtonShape(coder.decodeObject(shapeKey).int64())) {
    // The constructor called above has already filled in the group's colours, so a stored colour
    // replaces one of them and a missing one leaves it. Reading before the group is set would lose
    // the stored colours.
    auto read = [&](std::optional<UIColor>& color, const char* key) {
        if (auto stored = colorFromArchive(coder.decodeObject(key))) color = std::move(stored);
    };
    read(enabledBackgroundColor_, enabledBackgroundColorKey);
    read(disabledBackgroundColorLight_, disabledBackgroundColorLightKey);
    read(disabledBackgroundColorDark_, disabledBackgroundColorDarkKey);
    read(underlyingColor_, underlyingColorKey);
    auto readFlag = [&](bool& flag, const char* key) {
        // Asks for the key first, because a missing flag has to keep its default, which is true
        // for shouldRaiseOnTouch and uppercaseTitle.
        if (coder.containsValue(key)) flag = coder.decodeObject(key).boolean();
    };
    readFlag(flatButtonHasOpaqueBackground_, flatButtonHasOpaqueBackgroundKey);
    readFlag(shouldRaiseOnTouch, shouldRaiseOnTouchKey);
    readFlag(uppercaseTitle, uppercaseTitleKey);

    const Value elevations = coder.decodeObject(userElevationsKey), zIndices = coder.decodeObject(userZIndicesKey);
    if (const auto* stored = elevations.getIf<Dictionary>()) {
        // Stored elevations replace the whole map, including the default entry for the disabled
        // state, so that a state without an entry when archived has none afterwards.
        userElevations_.clear();
        for (auto& [state, elevation] : *stored) userElevations_[unsigned(integerFromText(state))] = elevation.real();
    }
    if (const auto* stored = zIndices.getIf<Dictionary>())
        for (auto& [state, index] : *stored) userElevations_[unsigned(integerFromText(state))] = std::exp2(float(index.real()));
    // The values above went straight into the members, past the setters, so height, colours and
    // alpha are brought up to date once, here, when everything has been read.
    shadowLayer().setElevation(elevationForState(state()));
    updateAlphaAndBackgroundColor(false);
    updateTitleColor();
    updateDisabledTitleColor();
}

void BWLButton::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(int64_t(shape_), shapeKey);
    coder.encodeObject(colorGroup_, colorGroupKey);
    auto write = [&](const std::optional<UIColor>& color, const char* key) {
        // A colour that isn't set leaves no key, which the reading constructor takes as a reason
        // to keep its own.
        if (color) coder.encodeObject(archivedColor(*color), key);
    };
    write(enabledBackgroundColor_, enabledBackgroundColorKey);
    write(disabledBackgroundColorLight_, disabledBackgroundColorLightKey);
    write(disabledBackgroundColorDark_, disabledBackgroundColorDarkKey);
    write(underlyingColor_, underlyingColorKey);
    coder.encodeObject(flatButtonHasOpaqueBackground_, flatButtonHasOpaqueBackgroundKey);
    coder.encodeObject(shouldRaiseOnTouch, shouldRaiseOnTouchKey);
    coder.encodeObject(uppercaseTitle, uppercaseTitleKey);
    Dictionary elevations;
    // The states become decimal text as keys, which integerFromText turns back into numbers on
    // reading.
    for (auto& [state, elevation] : userElevations_) elevations[std::to_string(state)] = elevation;
    coder.encodeObject(elevations, userElevationsKey);
}

}  // namespace dulm
