/*
 * Fills one sheet with the kit's buttons, tracks, switches, text field and animations, and then
 * with the system's controls. The show functions each add a heading and what belongs under it, so
 * the order of the calls in controlsPage() is the order on the page. Controls are set up in the
 * state to be seen, and the animated ones are started right away, so nobody has to tap anything
 * before a picture is taken.
 */
#include "platform/ui/controls/activity_indicator_view.h"
#include "platform/ui/controls/slider.h"
#include "platform/ui/controls/switch.h"
#include "platform/ui/gradient_layer.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/kit/controls/switch.h"
#include "ui/kit/controls/text_field.h"
#include "ui/kit/core/activity_indicator.h"
#include "ui/kit/core/button.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/sprited_animation_view.h"
#include "ui/kit/core/thumb_track.h"

namespace dulm::gallery {

namespace {

// Hands the button back, so that one can be made, titled and put into a list in a single
// expression.
std::shared_ptr<BWLButton> titled(std::shared_ptr<BWLButton> button, const std::string& title) {
    button->setTitle(title, UIControlStateNormal);
    return button;
}

void showButtons(Sheet& sheet) {
    sheet.heading("Buttons");
    const auto blue = BWLColorGroup::quembaBlueColors(), green = BWLColorGroup::quembaGreenColors();
    const auto red = BWLColorGroup::quembaRedColors(), yellow = BWLColorGroup::quembaYellowColors();
    const auto disabled = titled(BWLButton::raisedButton(blue), "Disabled");
    disabled->setDisabledAlpha(0.5);
    disabled->setEnabled(false);
    const auto flat = titled(BWLButton::flatButton(), "Flat");
    flat->setCustomTitleColor(blue->regularColor());
    const auto touched = titled(BWLButton::raisedButton(green), "Touch me");
    const auto star = BWLButton::floatingButton(red), add = BWLButton::floatingButton(yellow, true);
    star->setImage(BWLIcon::imageWithType(BWLIconStar, UIColor::whiteColor()), UIControlStateNormal);
    add->setImage(BWLIcon::imageWithType(BWLIconAdd, UIColor::blackColor()), UIControlStateNormal);
    // The order of this list is the order on the sheet, whatever the order in which the buttons
    // were made above.
    for (const auto& button :
         {flat, titled(BWLButton::raisedButton(), "Raised"), titled(BWLButton::raisedButton(blue), "Blue"), disabled, touched, star, add})
        sheet.add(button);
}

void showTracks(Sheet& sheet) {
    sheet.heading("Tracks and a field");
    // Both ends of the track and a point between them, as the thumb and the filled part have their
    // edge cases at 0 and 1.
    for (const double value : {0.0, 0.3, 1.0}) {
        const auto slider = make<BWLThumbTrack>(CGRect(0, 0, 120, 24));
        slider->setTrackOffColor(UIColor::colorWithWhite(0, 0.26));
        slider->setValue(value);
        sheet.add(slider);
    }
    for (const bool on : {false, true}) {
        const auto toggle = BWLSwitch::switchControl();
        toggle->setColorGroup(BWLColorGroup::colorGroupWithID(BWLColorGroup::Teal));
        toggle->setOn(on);
        sheet.add(toggle);
    }
    const auto field = make<FUETextField>(CGRect(0, 0, 200, 48));
    field->setPlaceholder("A text field");
    sheet.add(field);
}

/// A circle that fills up, one frame below the other.
std::shared_ptr<UIImage> fillingCircle() {
    // The strip is 24 points wide and 12 * 24 = 288 high. Step i starts at y = 24 * i, so step 3
    // covers 72 to 96.
    constexpr int frames = 12;
    constexpr double side = 24;
    CGContext context({side, side * frames}, UIDevice::current().screenScale);
    for (int i = 0; i < frames; ++i) {
        const CGRect frame(0, side * i, side, side);
        // An inset of 2 leaves a ring of radius 10, and its line of width 2 covers radius 9 to 11,
        // within the frame's 12. So no ring reaches into the frame above or below.
        context.stroke(UIBezierPath::bezierPathWithOvalInRect(frame.insetBy({2, 2, 2, 2})), UIColor::blackColor(), 2);
        // The disc has radius 8 * i / 11. Step 11 has inset 12 - 8 = 4 and so radius 8, which
        // leaves a gap of one point to the ring. Step 0 would have inset 12 and no size at all, so
        // its fill is left out.
        const double inset = side / 2 - 8.0 * i / (frames - 1);
        if (i) context.fill(UIBezierPath::bezierPathWithOvalInRect(frame.insetBy({inset, inset, inset, inset})), UIColor::blackColor());
    }
    return context.image();
}

void showAnimations(Sheet& sheet) {
    sheet.heading("Animations");
    for (const double radius : {12.0, 18.0, 24.0}) {
        const auto spinner = make<BWLActivityIndicator>(CGRect(0, 0, 2 * radius, 2 * radius));
        spinner->setSpinnerRadius(radius);
        // The line grows with the circle: radius 12, 18 and 24 give widths of 2, 3 and 4. Just the
        // largest shows its track, and it keeps its default colours where the two smaller ones
        // turn purple.
        spinner->setStrokeWidth(radius / 6);
        spinner->setShowTrack(radius > 20);
        if (radius < 20) spinner->setStrokeColorGroup(BWLColorGroup::colorGroupWithID(BWLColorGroup::Purple));
        sheet.add(spinner);
        spinner->startAnimating();
    }
    // After the 650 ms that savePicture() waits, these rates come to about 2.6, 5.9 and 9.8
    // frames, all short of the 12 at which the strip starts again.
    for (const int64_t rate : {4, 9, 15}) {  // frames a second: the picture shows them at different ones
        const auto sprite = make<NRVSpritedAnimationView>(fillingCircle());
        // The size of a single step of the strip, not of the whole image; it has to change along
        // with side in fillingCircle().
        sprite->setFrame({0, 0, 24, 24});
        sprite->setTintColor(BWLColorGroup::quembaBlueColors()->regularColor());
        sprite->frameRate = rate;
        sheet.add(sprite);
        sprite->startAnimatingWithCompletion();
    }
}

void showSystemControls(Sheet& sheet) {
    sheet.heading("The system's own");
    const auto spinner = make<UIActivityIndicatorView>(UIActivityIndicatorViewStyleGray);
    spinner->startAnimating();
    const auto toggle = make<UISwitch>();
    toggle->setOn(true);
    toggle->setAccessibilityLabel("Spin");
    // Holds plain pointers, because the switch keeps this action and would keep itself alive
    // through a shared one. Both controls go onto the same sheet below, which has to hold them for
    // as long as the switch can be used.
    const auto follow = [spinner = spinner.get(), toggle = toggle.get()] {
        if (toggle->isOn()) return spinner->startAnimating();
        spinner->stopAnimating();
    };
    toggle->addTarget({spinner.get(), follow}, UIControlEventValueChanged);
    const auto slider = make<UISlider>();
    slider->setValue(0.4);
    const auto gradient = make<CAGradientLayer>();
    // The second colour is the same blue with an alpha of 0, so the gradient fades out without a
    // change of hue.
    gradient->setColors({UIColor::colorWithRed(0.2, 0.5, 0.9), UIColor::colorWithRed(0.2, 0.5, 0.9, 0)});
    sheet.add(toggle);
    sheet.add(spinner);
    sheet.add(slider);
    sheet.add(make<UIView>(CGRect(0, 0, 60, 31), gradient));
}

}  // namespace

Page controlsPage() {
    const auto sheet = make<Sheet>();
    showButtons(*sheet);
    showTracks(*sheet);
    showAnimations(*sheet);
    showSystemControls(*sheet);
    return sheet;
}

}  // namespace dulm::gallery
