/*
 * Turns the style sheet's numbers into fonts, sizes, colours and pictures, and applies them to
 * views. The enum values index the tables below, through a lookup that has an answer for numbers
 * outside them. The label overloads fill in what their caller left out and end in the first one,
 * which does the styling. Buttons get their title colours and icons by state and share one pressed
 * look; still icons come from the shared cache, the animated one is built from numbered frames at
 * each request.
 */
#include "ui/framework/cards/vey_theme.h"

#include "foundation/drawing/html_text.h"
#include "platform/base/format.h"
#include "ui/framework/additions/buttons.h"
#include "ui/framework/additions/images.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/cards/colored_image_loader.h"
#include "ui/framework/layout/constraints.h"

namespace dulm {

using VeyTheme = JEUVeyTheme;

// Each in the order of its numbers
constexpr UIFont (*veyFonts[])(double) = {JEUFontProvider::searchFontOfSize,
                                          JEUFontProvider::lightSearchFontOfSize,
                                          JEUFontProvider::italicSearchFontOfSize,
                                          JEUFontProvider::semiBoldSearchFontOfSize,
                                          JEUFontProvider::boldSearchFontOfSize,
                                          JEUFontProvider::boldItalicSearchFontOfSize,
                                          JEUFontProvider::condensedBoldSearchFontOfSize};
// Small is 14 in both tables, so a Small label gets no shrinking, whereas Medium may go from 16 to
// 15.
constexpr double veyFontSizes[] = {14, 16, 24, 36}, veySmallestFontSizes[] = {14, 15, 20, 25};
constexpr const char* veyColors[] = {"212121", "4285f4", "757575", "0f9d58", "9E9E9E", "b2b2b2", "db4437", "e7711b", "ffffff"};
constexpr VeyTheme::LabelAttributes veyLabels[] = {{VeyTheme::NearBlack, VeyTheme::Light, VeyTheme::Huge},
                                                   {VeyTheme::LightGrey, VeyTheme::CondensedBold, VeyTheme::Small},
                                                   {VeyTheme::NearBlack, VeyTheme::Light, VeyTheme::Large},
                                                   {VeyTheme::DarkGrey, VeyTheme::Regular, VeyTheme::Small},
                                                   {VeyTheme::DarkGrey, VeyTheme::Light, VeyTheme::Medium}};
// The null entry belongs to NoIcon and makes the icon lookup return no image for it.
constexpr const char* veyIcons[] = {nullptr,  "calendar",        "call",     "caution", "check", "mail", "page",
                                    "remind", "remind-animated", "settings", "snooze",  "wallet"};
constexpr const char* veyIconColors[] = {veyColors[VeyTheme::Blue], veyColors[VeyTheme::White], "cccccc", veyColors[VeyTheme::Red]};
constexpr double veyShadowOpacities[] = {0, 0.3, 0.6, 1};
constexpr double veyIconFramesASecond = 15;

// Looks up an entry, or gives the fallback when the index is out of range. The cast to unsigned
// makes a negative index huge, so one comparison covers both ends: -1 becomes 2^64 - 1. The
// identity type keeps the fallback out of deduction, so the table alone decides T and a plain 1
// can stand in for a double.
template <class T, size_t count>
static T veyEntry(const T (&table)[count], int64_t index, std::type_identity_t<T> otherwise = {}) {
    return uint64_t(index) < count ? table[index] : otherwise;
}

// The fallback has to be named here, because the default would be a null function pointer and the
// result is called at once.
UIFont VeyTheme::fontWithFontVariant(FontVariant variant, double size) { return veyEntry(veyFonts, variant, veyFonts[Regular])(size); }
double VeyTheme::fontSizeForVeySize(Size size) { return veyEntry(veyFontSizes, size); }
double VeyTheme::minFontSizeForVeySize(Size size) { return veyEntry(veySmallestFontSizes, size); }
std::optional<UIColor> VeyTheme::colorFromVeyColor(Color color) { return bxr_colorFromHexString(veyEntry(veyColors, color, "")); }
// A number outside the table gives zeroed attributes, which mean NearBlack, Regular and Small.
VeyTheme::LabelAttributes VeyTheme::attributesForLabelType(LabelType type) { return veyEntry(veyLabels, type); }

UIFont VeyTheme::fontWithLabelType(LabelType type) {
    return fontWithFontVariant(attributesForLabelType(type).fontVariant, attributesForLabelType(type).size);
}

// Labels

void VeyTheme::themeLabel(UILabel& label, FontVariant variant, double fontSize, double minFontSize,
                          const std::optional<UIColor>& textColor) {
    label.setFont(fontWithFontVariant(variant, fontSize));
    label.setTextColor(textColor.value_or(UIColor::blackColor()));
    // A smallest size of 0 means that the label must not shrink. Otherwise the limit is given as a
    // ratio: 25 of 36 points is a scale of about 0.69.
    if (minFontSize != 0 && minFontSize != fontSize) {
        label.setAdjustsFontSizeToFitWidth(true);
        label.setMinimumScaleFactor(minFontSize / fontSize);
    }
    // Works on the text that the label already has, so callers set the text before theming. It
    // must also come before the sizing below, or the label would be measured with its tags.
    label.setText(stringByStrippingAndUnescapingSimpleHTML(label.text()));
    // Paints the label opaque; a caller that needs something behind it to show through has to
    // reset this afterwards.
    label.setBackgroundColor(colorFromVeyColor(White));
    label.sizeToFit();
}

void VeyTheme::themeLabel(UILabel& label, const LabelAttributes& attributes, bool adjustFontSizeToFitWidth) {
    const double smallest = adjustFontSizeToFitWidth ? minFontSizeForVeySize(attributes.size) : 0;
    themeLabel(label, attributes.fontVariant, fontSizeForVeySize(attributes.size), smallest, colorFromVeyColor(attributes.color));
}

void VeyTheme::themeLabel(UILabel& label, LabelType type, bool adjustFontSizeToFitWidth) {
    themeLabel(label, attributesForLabelType(type), adjustFontSizeToFitWidth);
}

void VeyTheme::themeLabel(UILabel& label, LabelType type, Color color, bool adjustFontSizeToFitWidth) {
    LabelAttributes attributes = attributesForLabelType(type);
    attributes.color = color;
    themeLabel(label, attributes, adjustFontSizeToFitWidth);
}

void VeyTheme::themeLabel(UILabel& label, LabelType type, FontVariant variant) {
    LabelAttributes attributes = attributesForLabelType(type);
    attributes.fontVariant = variant;
    themeLabel(label, attributes);
}

void VeyTheme::themeLabel(UILabel& label, LabelType type, double fontSize) {
    const LabelAttributes attributes = attributesForLabelType(type);
    // Type and colour still follow the label type; the 0 rules out shrinking below the given size.
    themeLabel(label, attributes.fontVariant, fontSize, 0, colorFromVeyColor(attributes.color));
}

std::shared_ptr<UITextField> VeyTheme::textFieldWithText(const std::string& text, double width) {
    const auto field = make<UITextField>(CGRect(0, 0, width, 29));
    field->setFont(fontWithFontVariant(Light, Large));
    field->setTextColor(*colorFromVeyColor(Blue));
    field->setText(text);
    return field;
}

// Buttons

static std::string veyIconFileName(const std::string& name) { return format("zeq-vey-button-icon-%@.png", name); }

// Collects frames numbered from 1, such as "-1.png" and "-2.png", and stops at the first number
// without a picture, so a gap hides the frames after it. The duration follows from their count: 30
// frames last 2 seconds.
static std::shared_ptr<UIImage> animatedVeyIcon(const std::string& name, const UIColor& color) {
    std::vector<std::shared_ptr<UIImage>> frames;
    while (const auto frame = searchImage(veyIconFileName(name + format("-%ld", frames.size() + 1))))
        frames.push_back(imageWithColor(*frame, color));
    return frames.empty() ? nullptr : make<UIAnimatedImage>(frames, double(frames.size()) / veyIconFramesASecond);
}

std::shared_ptr<UIImage> VeyTheme::buttonImageForIconType(IconType type, IconStyle style) {
    const char* name = veyEntry(veyIcons, type);
    const auto color = bxr_colorFromHexString(veyEntry(veyIconColors, style, ""));
    if (!name || !color) return nullptr;
    // This icon is a series of files, so it can't go through the loader, which finds one picture
    // by one name.
    if (type == RemindAnimated) return animatedVeyIcon(name, *color);
    return JEUVeyColoredImageLoader::sharedImageLoader().imageNamed(veyIconFileName(name), color);
}

static void giveVeyButtonItsPressedLook(UIButton& button) {
    button.setContentHorizontalAlignment(UIControlContentHorizontalAlignmentLeft);
    setShouldProlongSelectedState(button, true);
    const auto pressed = searchImage("zeq-vey-action-pressed.png");
    // White letters are meant for the pressed background. Without that picture the title keeps its
    // colours, rather than turning white on the normal background.
    if (!pressed) return;
    setSelectedAndHighlightedBackgroundImage(button, pressed);
    setSelectedAndHighlightedTitleColor(button, VeyTheme::colorFromVeyColor(VeyTheme::White));
}

void VeyTheme::themeButton(UIButton& button, IconType iconType) {
    UILabel& title = *button.titleLabel();
    title.setFont(fontWithFontVariant(Regular, Medium));
    title.setAdjustsFontSizeToFitWidth(true);
    // 15 / 16, so the title may shrink to about 0.94 of its size before it is truncated.
    title.setMinimumScaleFactor(minFontSizeForVeySize(Medium) / fontSizeForVeySize(Medium));
    title.setLineBreakMode(NSLineBreakByTruncatingTail);
    button.setTitleColor(colorFromVeyColor(Blue), UIControlStateNormal);
    button.setTitleColor(colorFromVeyColor(Grey), UIControlStateDisabled);
    // The error state lies in the bits that UIKit leaves to applications, so it can't collide with
    // the built-in control states.
    button.setTitleColor(colorFromVeyColor(Red), errorState);
    giveVeyButtonItsPressedLook(button);

    const auto icon = buttonImageForIconType(iconType, NormalIcon);
    // With an icon the 16 points on the left are split: 8 before the icon and, through the title's
    // inset, 8 between it and the title.
    button.setContentEdgeInsets({.left = icon ? 8.0 : 16.0, .right = 16});
    if (!icon) return;
    button.setTitleEdgeInsets({.top = 1, .left = 8});
    button.setImage(icon, UIControlStateNormal);
    setSelectedAndHighlightedImage(button, buttonImageForIconType(iconType, PressedIcon));
    button.setImage(buttonImageForIconType(iconType, DisabledIcon), UIControlStateDisabled);
    // In the error state the button shows the red caution sign, whichever icon it has otherwise.
    button.setImage(buttonImageForIconType(Caution, ErrorIcon), errorState);
}

void VeyTheme::themeLureButton(UIButton& button, const std::string& title) {
    button.setTitle(title, UIControlStateNormal);
    button.setAccessibilityLabel(title);
    // The size has to be a floating-point literal: an int converts to bool as readily as to
    // double, and the call would be ambiguous.
    themeLabel(*button.titleLabel(), Title, 18.0);
    // Undoes the white that theming a label leaves behind, which would cover the pressed
    // background.
    button.titleLabel()->setBackgroundColor(UIColor::clearColor());
    button.setBackgroundColor(UIColor::whiteColor());
    button.setTitleColor(colorFromVeyColor(NearBlack), UIControlStateNormal);
    button.setContentEdgeInsets({1, 16, 0, 16});
    giveVeyButtonItsPressedLook(button);
}

// Separators and shadows

UIColor VeyTheme::separatorColor() { return jeu_hexColor(UIScreen::mainScreen().scale() > 1 ? "ddd" : "eee"); }

std::shared_ptr<UIView> VeyTheme::separatorWithFrame(const CGRect& frame) {
    const auto separator = make<UIView>(frame);
    separator->setBackgroundColor(separatorColor());
    return separator;
}

std::shared_ptr<UIView> VeyTheme::separatorWithType(SeparatorType type) {
    // The length of 0 is only a start; the constraint below fixes the thickness alone, and the
    // length is left to the caller's layout. A type other than Vertical counts as horizontal.
    const auto separator = type == Vertical ? verticalSeparatorAtOrigin({}, 0) : horizontalSeparatorAtOrigin({}, 0);
    separator->addConstraint(
        constraintFixingLength(*separator, type == Vertical ? NSLayoutAttributeWidth : NSLayoutAttributeHeight, separatorThickness()));
    return separator;
}

void VeyTheme::themeView(UIView& view, int64_t shadowType) {
    CALayer& layer = *view.layer();
    layer.setShadowColor(UIColor::blackColor());
    layer.setShadowRadius(2);
    layer.setShadowOffset({0, 2});
    // The path is a snapshot of the bounds: a view 50 high that grows to 80 keeps a shadow for 50
    // until it is themed again.
    layer.setShadowPath(UIBezierPath::bezierPathWithRect(view.bounds()));
    // A number outside the table, such as 7 or -1, gets the full opacity of 1, the same as 3.
    layer.setShadowOpacity(veyEntry(veyShadowOpacities, shadowType, 1));
}

}  // namespace dulm
