/*
 * Turns metres into a short text in three steps. First the distance gets a unit and a number:
 * rounded in the small unit, moved to the large one from the threshold on, or replaced by the
 * ceiling. Then the unit and the way the number will be written select a translated pattern, and
 * last the number is put into it.
 */
#include "platform_utils/text/distance_formatter.h"

#include <cmath>

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/system/bundle.h"
#include "platform/text/measurement_system.h"
#include "platform/text/strings_table.h"

namespace dulm {

constexpr double metersPerKilometer = 1000, feetPerMile = 5280, feetPerMeter = 3.2808399;
constexpr const char* distanceTextsBundle = "VRNGeoResources.bundle";

namespace {
struct UnitText {
    const char *key, *text;
};
struct UnitTexts {
    UnitText abbreviated, singular, plural;
};
}  // namespace

constexpr UnitText manyKilometers{"KILOMETERS_MANY", "> %d kilometers"}, manyMiles{"MILES_MANY", "> %d miles"};
// Indexed by `Unit`, so the rows must keep the order of that enum. Patterns with "%@" take the
// number as text, those with "%d" the ceiling as an integer.
constexpr UnitTexts textsOfUnits[] = {
    {{"METERS_ABBREVIATED", "%@ m"}, {"METERS_SINGULAR", "%@ meter"}, {"METERS_PLURAL", "%@ meters"}},
    {{"KILOMETERS_ABBREVIATED", "%@ km"}, {"KILOMETERS_SINGULAR", "%@ kilometer"}, {"KILOMETERS_PLURAL", "%@ kilometers"}},
    {{"KILOMETERS_MANY_ABBREVIATED", "> %d km"}, manyKilometers, manyKilometers},
    {{"FEET_ABBREVIATED", "%@ ft"}, {"FEET_SINGULAR", "%@ foot"}, {"FEET_PLURAL", "%@ feet"}},
    {{"MILES_ABBREVIATED", "%@ mi"}, {"MILES_SINGULAR", "%@ mile"}, {"MILES_PLURAL", "%@ miles"}},
    {{"MILES_ABBREVIATED_MANY", "> %d mi"}, manyMiles, manyMiles},
};

VRNDistanceFormatter::VRNDistanceFormatter(const NSLocale& locale)
    : VRNDistanceFormatter(locale, usesMetricSystem(locale) && locale.countryCode() != "GB") {}

// Adds half a step and cuts to a multiple: with a step of 20, 71 becomes 81 and then 80. Half of
// an odd step is cut as well, so a step of 5 adds 2: 97 gives 95, but 98 gives 100. A step below 1
// only cuts off the fraction.
static double roundedToStep(double value, int64_t granularity) {
    if (granularity < 1) return std::trunc(value);
    return std::trunc((std::trunc(value) + double(granularity / 2)) / double(granularity)) * double(granularity);
}

// In both systems, what is rounded up to the threshold is told in the large unit.

VRNDistanceFormatter::Distance VRNDistanceFormatter::formattedMetricDistance(double meters) const {
    if (meters < double(metersThreshold)) {
        const bool isFine = meters < double(metersCoarseRoundingThreshold);
        // Up to one metre the fraction is kept, so that 0.5 doesn't become 0.
        if (meters > 1) meters = roundedToStep(meters, isFine ? metersFineRoundingGranularity : metersCoarseRoundingGranularity);
        // A value rounded to just the threshold goes on below as a large unit: 98 with a step of 5
        // becomes 100 and is told as 0.1 km.
        if (std::trunc(meters) != double(metersThreshold)) return {meters, Meters};
    }
    const double ceiling = double(exactDistanceCeiling);
    // A negative ceiling means that there is none.
    return ceiling < 0 || meters < ceiling * metersPerKilometer ? Distance{meters / metersPerKilometer, Kilometers}
                                                                : Distance{ceiling, ManyKilometers};
}

VRNDistanceFormatter::Distance VRNDistanceFormatter::formattedImperialDistance(double meters) const {
    // Narrowed to single precision, which makes 0.3048 metres exactly 1 foot.
    double feet = float(float(meters) * feetPerMeter);
    if (feet < double(feetThreshold)) {
        const bool isFine = feet < double(feetCoarseRoundingThreshold);
        // A fine step below 2 switches off the coarse step as well.
        if (feetRoundingGranularity >= 2) feet = roundedToStep(feet, isFine ? feetRoundingGranularity : feetCoarseRoundingGranularity);
        if (std::trunc(feet) != double(feetThreshold)) return {feet, Feet};
    }
    const double ceiling = double(exactDistanceCeiling);
    return ceiling < 0 || feet < ceiling * feetPerMile ? Distance{feet / feetPerMile, Miles} : Distance{ceiling, ManyMiles};
}

/// Whether the number is written as 1 or -1.
bool VRNDistanceFormatter::isSingularUnit(double value) const {
    // Only values from -1 up to, but not including, 2 get past the next line; NaN fails its
    // comparison and counts as plural.
    const double whole = std::floor(value);
    if (!(std::abs(whole) <= 1)) return false;
    const std::string one = numberText(whole < 0 ? -1 : 1, 0);
    // 0.96 is written as "1" with one decimal and is singular, while 0.94 is "0.9" and plural.
    // From 1 on the whole number counts too: 1.234 is written as "1".
    return numberText(value, 1) == one || (std::abs(value) >= 1 && numberText(value, 0) == one);
}

std::string VRNDistanceFormatter::translationStringForDistance(Distance distance) const {
    const UnitTexts& texts = textsOfUnits[distance.unit];
    const UnitText& full = isSingularUnit(distance.value) ? texts.singular : texts.plural;
    const UnitText& chosen = abbreviateUnitLabels ? texts.abbreviated : full;
    // Relies on the order of `Unit`: metres, kilometres and feet come before miles, and only their
    // texts are looked up in the bundle of distance texts, if the application has it.
    const bool isInOwnBundle = distance.unit < Miles && NSBundle::mainBundle().pathForResource(distanceTextsBundle, "");
    const std::string pattern = localizedStringForKey(chosen.key, chosen.text, "VRNGeo", isInOwnBundle ? distanceTextsBundle : "");
    // Spaces are taken out before the number is put in, so one that belongs to the number itself
    // would stay.
    return abbreviateUnitLabels && suppressWhitespace ? replaceAll(pattern, " ", "") : pattern;
}

std::string VRNDistanceFormatter::formatMetersAsString(double meters, NSRange* valueRange) const {
    const Distance distance = metric ? formattedMetricDistance(meters) : formattedImperialDistance(meters);
    const std::string pattern = translationStringForDistance(distance);
    const bool isBeyondCeiling = distance.unit == ManyKilometers || distance.unit == ManyMiles;
    const int fractionDigits = float(distance.value) < fractionalDistanceCeiling ? 1 : 0;
    const std::string text =
        isBeyondCeiling ? format(pattern, exactDistanceCeiling) : format(pattern, numberText(distance.value, fractionDigits));
    // The placeholder is two characters long, so the number's length is the growth of the text
    // plus 2: "> %d kilometers" has 15 characters, "> 5000 kilometers" 17, which gives 4. A
    // translation must keep one such placeholder for this to hold.
    if (valueRange) *valueRange = {pattern.find('%'), text.size() + 2 - pattern.size()};
    return text;
}

}  // namespace dulm
