/*
 * Supplies groups of tones and picks text colours that can be read on them. A group is either a
 * view of a built-in palette, found by ID, name or archive, or a row of tones worked out around a
 * given colour. Its text and button colours are fixed when it is built. The contrast half needs no
 * group: it blends a text colour over a background, measures the ratio, and raises the text's
 * alpha or moves on to the next choice until the ratio is high enough.
 */
#include "ui/kit/core/color_group.h"

#include "platform/base/cache.h"
#include "platform/graphics/context.h"
#include "ui/kit/core/color_palette.h"
#include "ui/kit/core/typography.h"

namespace dulm {

// Archives that exist already use this key, so changing it would turn their groups grey.
constexpr const char* groupIDKey = "kBWLColorGroupIDKey";
constexpr double closeEnough = 0.01;  // between two alphas

// ---- Which groups there are

template <int64_t id>
struct SharedGroup : NSObject {
    // This reference keeps the group alive even when the cache drops it.
    const BWLColorGroupRef group = BWLColorGroup::colorGroupWithID(id);
};

BWLColorGroupRef BWLColorGroup::quembaBlueColors() { return shared<SharedGroup<QuembaBlue>>().group; }
BWLColorGroupRef BWLColorGroup::quembaRedColors() { return shared<SharedGroup<QuembaRed>>().group; }
BWLColorGroupRef BWLColorGroup::quembaGreenColors() { return shared<SharedGroup<QuembaGreen>>().group; }
BWLColorGroupRef BWLColorGroup::quembaYellowColors() { return shared<SharedGroup<QuembaYellow>>().group; }
BWLColorGroupRef BWLColorGroup::greyColors() { return shared<SharedGroup<Grey>>().group; }
BWLColorGroupRef BWLColorGroup::whiteColors() { return shared<SharedGroup<White>>().group; }
BWLColorGroupRef BWLColorGroup::clearColors() { return shared<SharedGroup<Clear>>().group; }

struct ColorGroupCache : NSObject {
    NSCache<int64_t, BWLColorGroup> groups{16};
};

// The cache may drop a group and build it anew later, so compare groups with isEqual and not by
// pointer. Null is not cached, so an unknown ID is looked up again on every call.
BWLColorGroupRef BWLColorGroup::colorGroupWithID(int64_t groupID) {
    auto& cache = shared<ColorGroupCache>().groups;
    if (auto group = cache.objectForKey(groupID)) return group;
    auto group = predefinedGroup(groupID);
    if (group) cache.setObject(group, groupID);
    return group;
}

BWLColorGroupRef BWLColorGroup::predefinedGroup(int64_t groupID) {
    // A custom group has no palette, and its ID lies past the others, so it has to be replaced
    // before the range check.
    if (groupID == Custom) groupID = Black;
    if (groupID < 0 || groupID >= int64_t(colorPalettes.size())) return nullptr;
    const auto& tones = colorPalettes[size_t(groupID)].tones;
    // The group gets a view into the palette's table, not a copy. The count cuts off the unused
    // end of the table, so a palette without accents yields fewer tones.
    return make<BWLColorGroup>(groupID, std::span(tones.table).first(tones.count));
}

BWLColorGroupRef BWLColorGroup::colorGroupWithName(const std::string& name) {
    const auto found = std::find_if(colorPalettes.begin(), colorPalettes.end(), [&](auto& one) { return one.name == name; });
    // The position in the table serves as the ID, so the palettes must stand in the order of the
    // GroupID enum. An unknown name becomes -1 and gives null.
    return predefinedGroup(found == colorPalettes.end() ? -1 : found - colorPalettes.begin());
}

/// Around the colour: as bright and strong as it is in the middle, paler before it and darker after it.
static std::vector<BWLColorRGBA> tonesAroundColor(const UIColor::HSB& target) {
    std::vector<BWLColorRGBA> tones;
    auto add = [&](double saturation, double brightness) {
        const auto rgb = *UIColor::colorWithHue(target.hue, saturation, brightness).getRed();
        tones.push_back({rgb.red, rgb.green, rgb.blue, 1});
    };
    // A grey must keep its own low saturation. Lifting it to the minimum of 0.6 would give it a
    // visible hue.
    const bool isGrey = target.saturation <= 1.0 / 512;
    // Weak or dark colours are pulled into the range that the curves below expect, so the regular
    // tone can differ from the target: a saturation of 0.3 comes out as 0.6. Strength and light
    // tell from 0 to 1 where in its range the colour lies.
    const double saturation = std::clamp(target.saturation, 0.6, 1.0), strength = (saturation - 0.6) / 0.4;
    const double brightness = std::clamp(target.brightness, 0.5, 1.0), light = 2 * (brightness - 0.5);
    for (int tone = 0; tone < int(ColorPalette::tints); ++tone) {
        // Up to tone 5, t runs from 0 to 1 towards the target, and after it u runs from 0 to 1
        // towards the darkest tone. For saturation 0.8 and brightness 0.9, tone 0 gets 0.09 and
        // 0.99, tone 5 gets the target itself, and tone 9 gets 0.85 and about 0.654.
        const double t = tone / 5.0, u = (tone - 5) * 0.25, m = tone - 5;
        const double newSaturation = tone <= 5 ? t * saturation + (1 - t) * (0.12 * strength + 0.06 * (1 - strength))
                                               : (1 - u) * saturation + u * (strength + 0.7 * (1 - strength));
        const double newBrightness =
            tone <= 5 ? t * brightness + (1 - t) * (light + 0.95 * (1 - light)) : brightness - 0.0064285714 * m * m - 0.035857141 * m;
        add(isGrey ? target.saturation : newSaturation, newBrightness);
    }
    // The accents take just the hue from the target and must follow the tints, since a tone's
    // number is its place in the row.
    const double accents[][2] = {{0.49, 1}, {0.75, 1}, {1, 1}, {1, 0.92}};
    for (auto& [accentSaturation, accentBrightness] : accents) add(isGrey ? target.saturation : accentSaturation, accentBrightness);
    return tones;
}

BWLColorGroupRef BWLColorGroup::colorGroupFromTargetColor(const UIColor& color, bool checkStandardGroups) {
    // The lowest ID wins when several groups share the colour. The loop stops before Custom, which
    // would just give black again.
    for (int64_t id = 0; checkStandardGroups && id < Custom; ++id)
        if (auto group = colorGroupWithID(id); group->regularColor() == color) return group;
    const auto target = color.getHue();
    return target ? make<BWLColorGroup>(Custom, std::span<const BWLColorRGBA>(), tonesAroundColor(*target)) : nullptr;
}

// ---- One group

BWLColorGroup::BWLColorGroup(int64_t groupID, std::span<const BWLColorRGBA> tones, std::vector<BWLColorRGBA> ownTones)
    : groupID_(groupID),
      ownTones_(std::move(ownTones)),
      tones_(ownTones_.empty() ? tones : ownTones_),
      texts_(textsOfGroup(groupID)),
      button_(buttonColors()) {}

std::optional<std::string> BWLColorGroup::name() const {
    return groupID_ == Custom ? std::nullopt : std::optional<std::string>(colorPalettes[size_t(groupID_)].name);
}

std::optional<UIColor> BWLColorGroup::colorWithTone(int64_t tone) const {
    // Grey's accents don't come from its table: tones 10 and 11 are black, 12 and 13 white. This
    // has to come before the range check, which would refuse them if the table holds tints alone.
    if (groupID_ == Grey && colorToneIsAccent(tone)) return tone < 12 ? UIColor::blackColor() : UIColor::whiteColor();
    if (tone < 0 || tone >= int64_t(tones_.size())) return std::nullopt;
    return colorWithRGBA(tones_[size_t(tone)]);
}

BWLColorGroup::Texts BWLColorGroup::textsOfGroup(int64_t groupID) {
    if (groupID == Custom) {
        const UIColor white = UIColor::whiteColor();
        return {white, white, white, white, white, white, white};
    }
    const auto& text = colorPalettes[size_t(groupID)].bodyText;
    auto color = [&](const ColorPalette::Shade& shade) {
        // A negative alpha marks a shade that the palette leaves open, and the general body text
        // takes its place.
        const auto& chosen = shade.alpha < 0 ? text.text : shade;
        return UIColor::colorWithWhite(chosen.white, chosen.alpha);
    };
    // The order must match the fields of Texts, as these are filled by position.
    return {color(text.text),     color(text.onLightest), color(text.onLighter), color(text.onRegular),
            color(text.onDarker), color(text.onAccent),   color(text.light)};
}

BWLColorGroup::ButtonColors BWLColorGroup::buttonColors() const {
    // This runs while the constructor fills its last member, so the tones must be declared, and
    // thereby set, before the button colours. Tones 1, 3, 5 and 7 are read without a check and
    // have to exist.
    const double opacity = NRVTypography::buttonFontOpacity();
    switch (groupID_) {
        case Grey:
            return {lightestColor(), lighterColor().colorWithAlphaComponent(0.25), darkerColor()};
        case White:
            return {regularColor(), UIColor::colorWithRed(0.961, 0.961, 0.961, 0.25), UIColor::colorWithWhite(0, opacity)};
        case Black:
            return {regularColor(), UIColor::colorWithWhite(1, 0.1), UIColor::colorWithWhite(1, opacity)};
        // Custom groups end up here too, so their button text is white whatever their colour.
        default:
            return {regularColor(), lighterColor().colorWithAlphaComponent(0.5), UIColor::whiteColor()};
    }
}

std::optional<UIColor> BWLColorGroup::bodyTextColorOnTone(int64_t tone, const UIFont& font) const {
    const auto color = colorWithTone(tone);
    return color ? bodyTextColorOnColor(*color, font) : std::nullopt;
}

std::optional<UIColor> BWLColorGroup::lightBodyTextColorOnTone(int64_t tone, const UIFont& font) const {
    const auto color = colorWithTone(tone);
    return color ? lightBodyTextColorOnColor(*color, font) : std::nullopt;
}

bool BWLColorGroup::isEqual(const NSObject& other) const {
    const auto* group = dynamic_cast<const BWLColorGroup*>(&other);
    // Tones are not compared. The hash is made from the same ID, so equal groups have equal
    // hashes.
    return group && group->groupID_ == groupID_;
}

std::string BWLColorGroup::description() const { return format("%@ %@", NSObject::description(), name()); }

void BWLColorGroup::encodeWithCoder(NSKeyedArchiver& coder) const { coder.encodeObject(groupID_, groupIDKey); }

BWLColorGroupRef BWLColorGroup::decode(NSKeyedUnarchiver& coder) {
    // Archives hold the ID as a number, so reordering the enum would change the colours of stored
    // groups. A missing ID gives grey, and one outside the palettes gives null.
    return predefinedGroup(coder.containsValue(groupIDKey) ? coder.decodeObject(groupIDKey).int64() : Grey);
}

// ---- Contrast

/// A colour that can't be read this way, a pattern, counts as clear black.
static BWLColorRGBA componentsOfColor(const UIColor& color) {
    const auto rgb = color.getRed();
    return rgb ? BWLColorRGBA{rgb->red, rgb->green, rgb->blue, rgb->alpha} : BWLColorRGBA{};
}

static double luminance(const BWLColorRGBA& color) {
    // Undoes the sRGB curve, because the weights below apply to linear light. They add up to 1, so
    // black gives 0 and white gives 1. Alpha plays no part.
    auto linear = [](double component) { return component <= 0.03928 ? component / 12.92 : std::pow((component + 0.055) / 1.055, 2.4); };
    return 0.2126 * linear(color.red) + 0.7152 * linear(color.green) + 0.0722 * linear(color.blue);
}

static double contrastRatio(const BWLColorRGBA& color, double alpha, const BWLColorRGBA& background) {
    // The alpha is passed separately so that a search can try values other than the colour's own.
    // The background counts as opaque whatever its alpha.
    auto blend = [&](double front, double back) { return alpha * front + (1 - alpha) * back; };
    const double blended =
        luminance({blend(color.red, background.red), blend(color.green, background.green), blend(color.blue, background.blue), 1});
    const double behind = luminance(background);
    // The lighter one goes on top, so the ratio is at least 1: opaque black on white gives 1.05 /
    // 0.05 = 21, and a text with alpha 0 gives 1.
    return (std::max(blended, behind) + 0.05) / (std::min(blended, behind) + 0.05);
}

double BWLColorGroup::luminanceOfColor(const UIColor& color) { return luminance(componentsOfColor(color)); }

double BWLColorGroup::contrastRatioForColor(const UIColor& color, const UIColor& onColor) {
    const auto components = componentsOfColor(color);
    return contrastRatio(components, components.alpha, componentsOfColor(onColor));
}

double BWLColorGroup::minContrastRatioForOptions(unsigned options) { return options & BWLColorGroupTextColorOptionLargeText ? 3 : 4.5; }

double BWLColorGroup::minAlphaOfColor(const UIColor& color, const UIColor& onColor, unsigned options) {
    const double needed = minContrastRatioForOptions(options);
    const auto components = componentsOfColor(color), background = componentsOfColor(onColor);
    // If even the opaque colour fails, there is nothing to search for. Passing here also makes 1 a
    // valid upper end for the search.
    if (contrastRatio(components, 1, background) < needed) return -1;
    double low = 0, high = 1;
    // High always passes and low always fails, so high is the one to return. Seven halvings bring
    // the gap to 1/128, below the limit of 0.01.
    while (high - low > closeEnough) {
        const double middle = (low + high) / 2;
        (contrastRatio(components, middle, background) < needed ? low : high) = middle;
    }
    return high;
}

std::optional<UIColor> BWLColorGroup::exceptionColorFromChoices(const Choices& choices, const UIColor& onColor, unsigned options) {
    constexpr unsigned strict =
        BWLColorGroupTextColorOptionLargeText | BWLColorGroupTextColorOptionFixedAlpha | BWLColorGroupTextColorOptionPreferDarker;
    auto isWhite = [](const UIColor& color) { return color.getWhite() && color.getWhite()->white == 1; };
    // A white choice of any alpha is enough to get here, and the answer is then opaque white, not
    // that choice. Asking for large text, a fixed alpha or darker text rules the exception out.
    if (options & strict || std::none_of(choices.begin(), choices.end(), isWhite)) return std::nullopt;
    const auto blue = quembaBlueColors();
    if (onColor != *blue->colorWithTone(5) && onColor != *blue->colorWithTone(6)) return std::nullopt;
    return UIColor::whiteColor();
}

std::optional<UIColor> BWLColorGroup::textColorFromChoices(const Choices& choices, const UIColor& onColor, unsigned options) {
    if (auto exception = exceptionColorFromChoices(choices, onColor, options)) return exception;
    Choices ordered = choices;
    const bool darkerFirst = options & BWLColorGroupTextColorOptionPreferDarker;
    // Without a preference the caller's order stands. With both, darker wins. The sort is stable
    // and compares floats, so choices of practically equal luminance stay in the caller's order.
    if (darkerFirst || options & BWLColorGroupTextColorOptionPreferLighter)
        std::stable_sort(ordered.begin(), ordered.end(), [&](auto& a, auto& b) {
            const auto first = float(luminanceOfColor(a)), second = float(luminanceOfColor(b));
            return darkerFirst ? first < second : second < first;
        });
    for (auto& choice : ordered) {
        // A choice that passes with its own alpha is returned unchanged. Black at 0.4 on white
        // reaches about 2.8, short of 4.5, so it goes on to the search and comes back at about
        // 0.54.
        if (contrastRatioForColor(choice, onColor) >= minContrastRatioForOptions(options)) return choice;
        if (options & BWLColorGroupTextColorOptionFixedAlpha) continue;
        const double alpha = minAlphaOfColor(choice, onColor, options);
        // The alpha is raised but never lowered, and -1 sends the loop on to the next choice.
        if (alpha > 0 && choice.alpha() <= alpha) return choice.colorWithAlphaComponent(alpha);
    }
    return std::nullopt;
}

std::optional<UIColor> BWLColorGroup::textColorOnColor(const UIColor& color, double textAlpha, unsigned options) {
    // White stands first, so without a preference it wins even if it has to be strengthened and
    // black would pass as it is.
    return textColorFromChoices({UIColor::colorWithWhite(1, textAlpha), UIColor::colorWithWhite(0, textAlpha)}, color, options);
}

std::optional<UIColor> BWLColorGroup::textColorOnColor(const UIColor& color, double textAlpha, const UIFont& font) {
    // Large text gets by with a ratio of 3 instead of 4.5, so it can keep a lower alpha.
    return textColorOnColor(color, textAlpha, FUETypography::isLargeForContrastRatios(font) ? BWLColorGroupTextColorOptionLargeText : 0U);
}

std::optional<UIColor> BWLColorGroup::bodyTextColorOnColor(const UIColor& color, const UIFont& withFont) {
    return textColorOnColor(color, NRVTypography::body1FontOpacity(), withFont);
}

std::optional<UIColor> BWLColorGroup::lightBodyTextColorOnColor(const UIColor& color, const UIFont& withFont) {
    return textColorOnColor(color, NRVTypography::captionFontOpacity(), withFont);
}

std::optional<UIColor> BWLColorGroup::bodyTextColorOnBackgroundImage(const UIImage& image, const UIFont& withFont) {
    return bodyTextColorOnBackgroundImage(image, CGRect(0, 0, image.bitmap()->width, image.bitmap()->height), withFont);
}

/// None when the region lies outside the picture.
static std::optional<UIColor> averageColor(const Bitmap& bitmap, const CGRect& region) {
    // Clipping to the bitmap keeps the loops below within its pixels.
    const CGRect part = region.integral().intersection(CGRect(0, 0, bitmap.width, bitmap.height));
    if (part.isEmpty()) return std::nullopt;
    std::array<uint64_t, 4> sums{};  // alpha, red, green, blue, multiplied by the alpha
    // Each pixel holds alpha in its top byte, then red, green and blue, so i = 0 shifts by 24 and
    // i = 3 by 0.
    for (int y = int(part.y); y < int(part.maxY()); ++y)
        for (int x = int(part.x); x < int(part.maxX()); ++x)
            for (int i = 0; i < 4; ++i) sums[size_t(i)] += bitmap.at(x, y) >> (24 - 8 * i) & 255;
    const double all = 255 * part.width * part.height;
    // Without any alpha there is no colour to work out, and the division below would be by zero.
    if (sums[0] == 0) return UIColor::colorWithRed(0, 0, 0, 0);
    // Dividing by the summed alpha undoes the multiplication and lets pixels count by their
    // opacity. One opaque red pixel and one clear one give red 255 / 255 = 1 with alpha 255 / 510
    // = 0.5.
    auto component = [&](size_t i) { return double(sums[i]) / double(sums[0]); };
    return UIColor::colorWithRed(component(1), component(2), component(3), double(sums[0]) / all);
}

std::optional<UIColor> BWLColorGroup::bodyTextColorOnBackgroundImage(const UIImage& image, const CGRect& inRegion, const UIFont& withFont) {
    const auto average = averageColor(*image.bitmap(), inRegion);
    // The contrast ignores the average's alpha, so half-clear red counts as full red, and a wholly
    // clear region counts as black and gets white text.
    return average ? bodyTextColorOnColor(*average, withFont) : std::nullopt;
}

}  // namespace dulm
