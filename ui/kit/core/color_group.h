#pragma once
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/base/geometry.h"
#include "platform/graphics/font.h"
#include "platform/graphics/image.h"
#include "platform/storage/keyed_archive.h"

namespace dulm {

struct BWLColorRGBA {
    double red, green, blue, alpha;
};

class BWLColorGroup;
using BWLColorGroupRef = std::shared_ptr<BWLColorGroup>;

enum BWLColorGroupTextColorOptions : unsigned {
    BWLColorGroupTextColorOptionLargeText = 1,   // readable with less contrast
    BWLColorGroupTextColorOptionFixedAlpha = 2,  // rather another choice than a stronger one
    BWLColorGroupTextColorOptionPreferDarker = 4,
    BWLColorGroupTextColorOptionPreferLighter = 8
};

/// One hue of the kit's palette as a row of tones from light to dark, and what follows from it: colours for text that stays
/// readable on each tone, and those of a button. Buttons, ink, tracks and dialogs take a group, not single colours. Also the
/// rules of contrast by which text gets its colour. Groups never change; any thread may read them.
class BWLColorGroup : public NSObject, public NSCoding {
public:
    enum GroupID : int64_t {
        QuembaBlue,
        QuembaRed,
        QuembaGreen,
        QuembaYellow,
        Pink,
        Purple,
        DeepPurple,
        Indigo,
        LightBlue,
        Cyan,
        Teal,
        LightGreen,
        Lime,
        Yellow,
        Orange,
        DeepOrange,
        Brown,
        BlueGrey,
        Grey,
        White,
        Black,
        Clear,
        Custom  // made from a colour; all of them count as equal, and come out of an archive as black
    };

    static BWLColorGroupRef quembaBlueColors();
    static BWLColorGroupRef quembaRedColors();
    static BWLColorGroupRef quembaGreenColors();
    static BWLColorGroupRef quembaYellowColors();
    static BWLColorGroupRef greyColors();
    static BWLColorGroupRef whiteColors();
    static BWLColorGroupRef clearColors();
    static BWLColorGroupRef colorGroupWithID(int64_t groupID);            // null for any other
    static BWLColorGroupRef colorGroupWithName(const std::string& name);  // "deepOrange"
    /// The group whose regular tone is that colour; else one that is made around it. Null for a pattern.
    static BWLColorGroupRef colorGroupFromTargetColor(const UIColor& color, bool checkStandardGroups = true);

    /// Takes a part of the palette, or tones that the group keeps for itself.
    BWLColorGroup(int64_t groupID, std::span<const BWLColorRGBA> tones, std::vector<BWLColorRGBA> ownTones = {});

    int64_t groupID() const { return groupID_; }
    std::optional<std::string> name() const;  // none for a custom one

    /// Tints 0 (lightest) to 9, accents 10 to 13; none for other numbers and for accents that the group hasn't got.
    std::optional<UIColor> colorWithTone(int64_t tone) const;
    static bool colorToneIsTint(int64_t tone) { return tone >= 0 && tone < 10; }
    static bool colorToneIsAccent(int64_t tone) { return tone >= 10 && tone < 14; }
    UIColor lightestColor() const { return *colorWithTone(1); }
    UIColor lighterColor() const { return *colorWithTone(3); }
    UIColor regularColor() const { return *colorWithTone(5); }
    UIColor darkerColor() const { return *colorWithTone(7); }
    UIColor statusBarColor() const { return *colorWithTone(8); }
    std::optional<UIColor> accentColor() const { return colorWithTone(11); }
    std::optional<UIColor> brightAccentColor() const { return colorWithTone(12); }
    bool hasAccentColors() const { return tones_.size() > 10; }

    // Text, as designed.
    const UIColor& bodyTextColor() const { return texts_.body; }
    const UIColor& bodyTextColorOnLightestColor() const { return texts_.onLightest; }
    const UIColor& bodyTextColorOnLighterColor() const { return texts_.onLighter; }
    const UIColor& bodyTextColorOnRegularColor() const { return texts_.onRegular; }
    const UIColor& bodyTextColorOnDarkerColor() const { return texts_.onDarker; }
    const UIColor& bodyTextColorOnAccentColor() const { return texts_.onAccent; }
    const UIColor& bodyTextColorOnBrightAccentColor() const { return texts_.body; }
    const UIColor& lightBodyTextColor() const { return texts_.light; }

    // Text, by contrast; none when neither black nor white can be read there.
    std::optional<UIColor> bodyTextColorOnTone(int64_t tone, const UIFont& font) const;
    std::optional<UIColor> lightBodyTextColorOnTone(int64_t tone, const UIFont& font) const;
    std::optional<UIColor> bodyTextColorOnLightestColorWithFont(const UIFont& font) const { return bodyTextColorOnTone(1, font); }
    std::optional<UIColor> bodyTextColorOnLighterColorWithFont(const UIFont& font) const { return bodyTextColorOnTone(3, font); }
    std::optional<UIColor> bodyTextColorOnRegularColorWithFont(const UIFont& font) const { return bodyTextColorOnTone(5, font); }
    std::optional<UIColor> bodyTextColorOnDarkerColorWithFont(const UIFont& font) const { return bodyTextColorOnTone(7, font); }

    const UIColor& buttonBackgroundColor() const { return button_.background; }
    const UIColor& buttonInkColor() const { return button_.ink; }
    const UIColor& buttonTextColor() const { return button_.text; }
    const UIColor& buttonActionTextColor() const { return button_.text; }
    static UIColor buttonDisabledBackgroundColorDark() { return UIColor::colorWithWhite(0.6); }
    static UIColor buttonDisabledBackgroundColorLight() { return UIColor::colorWithWhite(0.8); }

    // Contrast as the web's accessibility guidelines measure it.
    static double luminanceOfColor(const UIColor& color);
    static double contrastRatioForColor(const UIColor& color, const UIColor& onColor);
    static double minContrastRatioForOptions(unsigned options);
    /// The lowest alpha with which the colour can still be read; -1 when it can't be even when opaque.
    static double minAlphaOfColor(const UIColor& color, const UIColor& onColor, unsigned options);

    using Choices = std::vector<UIColor>;
    /// The first choice that can be read, made as strong as it takes.
    static std::optional<UIColor> textColorFromChoices(const Choices& choices, const UIColor& onColor, unsigned options);
    /// White is wanted on two blues, though its contrast is too low there.
    static std::optional<UIColor> exceptionColorFromChoices(const Choices& choices, const UIColor& onColor, unsigned options);
    static std::optional<UIColor> textColorOnColor(const UIColor& color, double textAlpha, unsigned options);
    static std::optional<UIColor> textColorOnColor(const UIColor& color, double textAlpha, const UIFont& font);
    static std::optional<UIColor> bodyTextColorOnColor(const UIColor& color, const UIFont& withFont);
    static std::optional<UIColor> lightBodyTextColorOnColor(const UIColor& color, const UIFont& withFont);
    /// By the average colour of the picture, or of a part of it, counted in its pixels.
    static std::optional<UIColor> bodyTextColorOnBackgroundImage(const UIImage& image, const UIFont& withFont);
    static std::optional<UIColor> bodyTextColorOnBackgroundImage(const UIImage& image, const CGRect& inRegion, const UIFont& withFont);

    static UIColor colorWithRGBA(const BWLColorRGBA& rgba) { return UIColor::colorWithRed(rgba.red, rgba.green, rgba.blue, rgba.alpha); }

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override { return size_t(groupID_); }
    std::string description() const override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;
    static BWLColorGroupRef decode(NSKeyedUnarchiver& coder);

private:
    struct Texts {
        UIColor body, onLightest, onLighter, onRegular, onDarker, onAccent, light;
    };
    struct ButtonColors {
        UIColor background, ink, text;
    };
    static BWLColorGroupRef predefinedGroup(int64_t groupID);
    static Texts textsOfGroup(int64_t groupID);
    ButtonColors buttonColors() const;

    const int64_t groupID_;
    const std::vector<BWLColorRGBA> ownTones_;
    const std::span<const BWLColorRGBA> tones_;
    const Texts texts_;
    const ButtonColors button_;
};

}  // namespace dulm
