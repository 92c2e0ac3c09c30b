#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "foundation/categories/device_metrics.h"
#include "platform/base/geometry.h"
#include "platform/base/value.h"
#include "platform/graphics/attributed_string.h"
#include "platform/graphics/color.h"
#include "platform/graphics/image.h"

namespace dulm {

// What several parts of the kit ask or do, each too small for a place of its own.

/// Nothing turns these on yet.
struct KitSwitches : NSObject {
    static KitSwitches& shared() { return dulm::shared<KitSwitches>(); }
    bool supportsRightToLeft = false;              // views and icons turn round where people read from the right
    bool usesAlternativeDialogAnimations = false;  // faster ones
};
inline bool FUEAlternativeDialogAnimationsEnabled() { return KitSwitches::shared().usesAlternativeDialogAnimations; }

// ---- The device

inline bool FUEIsPad() { return DeviceIsTablet(); }
inline double FUEDefaultHeaderHeight() { return FUEIsPad() ? 84 : 76; }
double FUEStatusBarUnderlapHeight();  // how far screens reach under the status bar
bool FUEIsRunningiOS9OrLater();

// ---- Right to left

bool FUEIsRTLLayout();                                                   // whether views are to turn round
CGRect FUERectFlippedForRTL(const CGRect& bounds, const CGRect& frame);  // mirrored within the bounds
inline bool FUEImageFlipsForRTL(const UIImage& image) { return image.flipsForRightToLeftLayoutDirection(); }
inline std::shared_ptr<UIImage> FUEImageFlippedForRTL(const UIImage& image) { return image.imageFlippedForRightToLeftLayoutDirection(); }

// ---- Colours

double fue_perceivedLuminance(const UIColor& color);  // 0 to 1; 1 for a pattern
bool fue_requiresLightContent(const UIColor& color);  // whether white is easier to read on it than black
UIColor fue_interpolateFromColor(const UIColor& from, const UIColor& toColor, double percent);  // 0 to 1

// ---- Pictures

/// Covered with the colour in that blend mode, in its own shape. A translucent colour that multiplies makes the result
/// translucent.
std::shared_ptr<UIImage> fue_imageWithBlendMode(const UIImage& image, int32_t blendMode, const UIColor& color);
std::shared_ptr<UIImage> imageByApplyingAlpha(double alpha, const UIImage& toImage);

// ---- Texts, lists and addresses

CGSize FUETextSizeWithFont(const std::string& text, const UIFont& font, NSLineBreakMode lineBreakMode, CGSize maximumSize);
std::string FUEMultilineDescription(const Value& value);  // lists and dictionaries with an element a line
/// Whether somebody of that age may open it: up to 16 not the search site's home page, and hardly anything from there.
bool FUEURLAllowedForMinimumAge(std::string_view url, int64_t minimumAge);

/// The other list in the order that sorts the first one.
template <class Key, class T, class F>
std::vector<T> fue_sortArray(const std::vector<Key>& keys, const std::vector<T>& other, F isBefore) {
    std::vector<size_t> order(keys.size());
    for (size_t i = 0; i < order.size(); ++i) order[i] = i;
    std::stable_sort(order.begin(), order.end(), [&](size_t a, size_t b) { return isBefore(keys[a], keys[b]); });
    std::vector<T> sorted;
    for (const size_t index : order) sorted.push_back(other.at(index));
    return sorted;
}

}  // namespace dulm
