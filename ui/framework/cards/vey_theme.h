#pragma once
#include "platform/ui/text_field.h"
#include "ui/framework/base/geometry.h"
#include "ui/framework/base/pictures.h"

namespace dulm {

/// The style sheet of the assistant's cards: fonts, colours, labels, buttons, separators and shadows. Main thread.
struct JEUVeyTheme {
    enum FontVariant : int64_t { Regular, Light, Italic, SemiBold, Bold, BoldItalic, CondensedBold };  // any other is regular
    enum Size : int64_t { Small, Medium, Large, Huge };
    enum Color : int64_t { NearBlack, Blue, DarkGrey, Green, Grey, LightGrey, Red, Orange, White };
    enum LabelType : int64_t { Headline, Caption, Title, Detail, Body };
    enum IconType : int64_t { NoIcon, Calendar, Call, Caution, Check, Mail, Page, Remind, RemindAnimated, Settings, Snooze, Wallet };
    enum IconStyle : int64_t { NormalIcon, PressedIcon, DisabledIcon, ErrorIcon };
    enum SeparatorType : int64_t { Horizontal, Vertical };
    struct LabelAttributes {
        Color color;
        FontVariant fontVariant;
        Size size;
    };
    static constexpr unsigned errorState = 0x10000;  // of a button whose action has failed

    static std::shared_ptr<VRNResourceLoader> resourceLoader() { return searchPictures(); }

    static UIFont fontWithFontVariant(FontVariant variant, double size);
    static UIFont fontWithFontVariant(FontVariant variant, Size veyLabelSize) {
        return fontWithFontVariant(variant, fontSizeForVeySize(veyLabelSize));
    }
    static UIFont fontWithLabelType(LabelType type);
    static double fontSizeForVeySize(Size size);     // 0 for any other number, like the next
    static double minFontSizeForVeySize(Size size);  // that a text may shrink to
    static std::optional<UIColor> colorFromVeyColor(Color color);
    static LabelAttributes attributesForLabelType(LabelType type);

    // The label also loses the HTML in its text, and takes the size that it needs.
    static void themeLabel(UILabel& label, FontVariant variant, double fontSize, double minFontSize,
                           const std::optional<UIColor>& textColor);
    static void themeLabel(UILabel& label, const LabelAttributes& attributes, bool adjustFontSizeToFitWidth = true);
    static void themeLabel(UILabel& label, LabelType type, bool adjustFontSizeToFitWidth = true);
    static void themeLabel(UILabel& label, LabelType type, Color color, bool adjustFontSizeToFitWidth = true);
    static void themeLabel(UILabel& label, LabelType type, FontVariant variant);
    static void themeLabel(UILabel& label, LabelType type, double fontSize);  // never shrinks
    static std::shared_ptr<UITextField> textFieldWithText(const std::string& text, double width);

    static std::shared_ptr<UIImage> buttonImageForIconType(IconType type, IconStyle style);  // may be null
    static void themeButton(UIButton& button, IconType iconType = NoIcon);
    static void themeLureButton(UIButton& button, const std::string& title);

    static UIColor separatorColor();
    static double separatorThickness() { return JEUOnePixel(); }
    static std::shared_ptr<UIView> separatorWithType(SeparatorType type);  // a constraint gives it its thickness
    static std::shared_ptr<UIView> horizontalSeparator() { return separatorWithType(Horizontal); }
    static std::shared_ptr<UIView> verticalSeparator() { return separatorWithType(Vertical); }
    static std::shared_ptr<UIView> separatorWithFrame(const CGRect& frame);
    static auto horizontalSeparatorAtOrigin(CGPoint origin, double width) {
        return separatorWithFrame({origin, {width, separatorThickness()}});
    }
    static auto verticalSeparatorAtOrigin(CGPoint origin, double height) {
        return separatorWithFrame({origin, {separatorThickness(), height}});
    }

    static void themeView(UIView& view, int64_t shadowType);  // 0: none, up to 3; for the size that it has now
};

}  // namespace dulm
