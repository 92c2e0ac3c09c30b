/*
 * Makes round microphone buttons: a base that sets ink, elevation and accessibility, a red one
 * that changes its colours under a finger, and a factory that picks size and colour group. The red
 * button takes its resting colours in the constructor and hooks up its touch handlers in didMake;
 * both ways lead to setButtonSelected, which holds the two pairs of colours.
 */
#include "voice/screens/mic_buttons.h"

#include "voice/screens/resources.h"

namespace dulm {

PNTMicButton::PNTMicButton(const CGRect& frame, const BWLColorGroupRef& colorGroup, BWLButtonShape shape)
    : BWLButton(frame, colorGroup, shape, make<PNTMicButtonShadow>()) {
    inkView()->setInkColor(BWLColorGroup::greyColors()->buttonInkColor());
    inkView()->setClipsRippleToBounds(true);
    inkView()->inkLayer().maxRippleRadius = 0;
    inkView()->inkLayer().shouldFillBackgroundOnSpread = false;
    setElevation(2, UIControlStateNormal);
    setAccessibilityLabel(voiceSearchText("ACCESSIBILITY_VOICE_BUTTON", "Voice search"));
    // StartsMediaSession has VoiceOver keep quiet once the button is activated, so that its speech
    // doesn't run into the recording.
    setAccessibilityTraits(UIAccessibilityTraitButton | UIAccessibilityTraitStartsMediaSession | UIAccessibilityTraitPlaysSound);
}

PNTRedMicButton::PNTRedMicButton(const CGRect& frame, const BWLColorGroupRef& colorGroup, BWLButtonShape shape)
    : PNTMicButton(frame, colorGroup, shape) {
    const auto icon = UIImage::imageNamed("pnt-mic-icon");
    // A template takes the tint of the image view, which setButtonSelected changes. Otherwise the
    // picture would keep its own colours under a finger.
    if (icon) setImage(icon->imageWithRenderingMode(UIImageRenderingModeAlwaysTemplate), UIControlStateNormal);
    // The colours already show the touch, and the system's darkening of the picture would come on
    // top.
    adjustsImageWhenHighlighted = false;
    setButtonSelected(false);
}

void PNTRedMicButton::didMake() {
    PNTMicButton::didMake();
    // A finger that slides off lightens the button, and one that slides back darkens it again. The
    // drag events repeat as the finger moves, which just sets the same colours once more.
    addTarget({this, &PNTRedMicButton::press}, UIControlEventTouchDown);
    addTarget({this, &PNTRedMicButton::release}, UIControlEventTouchDragOutside);
    addTarget({this, &PNTRedMicButton::press}, UIControlEventTouchDragInside);
    addTarget({this, &PNTRedMicButton::release}, UIControlEventTouchUpInside);
}

// Changes the look alone: the control's own selected state stays as it is.
void PNTRedMicButton::setButtonSelected(bool selected) {
    setBackgroundColor(selected ? UIColor::colorWithRed(0.64, 0.17, 0.15) : UIColor::colorWithRed(0.82, 0.26, 0.23));
    imageView()->setTintColor(selected ? UIColor::colorWithRed(0.44, 0.07, 0.05) : UIColor::whiteColor());
}

template <class Button>
static std::shared_ptr<Button> makeMicButton(const BWLColorGroupRef& colors, double size) {
    return make<Button>(CGRect(0, 0, size, size), colors, BWLButtonShapeCircle);
}

std::shared_ptr<PNTRedMicButton> PNTMicButtonFactory::createRedMicButton() {
    return makeMicButton<PNTRedMicButton>(BWLColorGroup::quembaRedColors(), DeviceIsTablet() ? 100 : 74);
}

std::shared_ptr<PNTMicButton> PNTMicButtonFactory::createSorvelMicButton() {
    auto button = makeMicButton<PNTMicButton>(BWLColorGroup::whiteColors(), DeviceIsTablet() ? 72 : 64);
    button->setImage(UIImage::imageNamed("pnt-sorvel-mic"), UIControlStateNormal);
    return button;
}

}  // namespace dulm
