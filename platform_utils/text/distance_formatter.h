#pragma once
#include "platform/base/index.h"
#include "platform/base/object.h"
#include "platform/text/locale.h"

namespace dulm {

/// Distances as short texts in the user's language: "57 meters", "0.3 miles", "> 5000 km". Set it up, then use it on any thread.
class VRNDistanceFormatter : public NSObject {
public:
    explicit VRNDistanceFormatter(const NSLocale& locale = NSLocale::currentLocale());  // Britain's roads are measured in miles
    VRNDistanceFormatter(NSLocale locale, bool useMetric) : metric(useMetric), locale_(std::move(locale)) {}

    /// The range is where the number stands in the text.
    std::string formatMetersAsString(double meters, NSRange* valueRange = nullptr) const;

    bool metric;
    bool abbreviateUnitLabels = false;
    bool suppressWhitespace = false;  // "5km"; only with abbreviated labels

    // Below its threshold a distance is told in the small unit: cut to a whole number and rounded to the fine step, from the coarse
    // threshold on to the coarse one. Feet with a fine step below 2 are left as they are.
    int64_t metersThreshold = 100;
    int64_t metersFineRoundingGranularity = 1, metersCoarseRoundingThreshold = INT32_MAX, metersCoarseRoundingGranularity = 1;
    int64_t feetThreshold = 500;
    int64_t feetRoundingGranularity = 1, feetCoarseRoundingThreshold = INT32_MAX, feetCoarseRoundingGranularity = 1;

    int64_t exactDistanceCeiling = 5000;  // kilometres or miles; from there on it is just "more than"
    float fractionalDistanceCeiling = 1;  // smaller numbers get a decimal

private:
    enum Unit { Meters, Kilometers, ManyKilometers, Feet, Miles, ManyMiles };
    struct Distance {
        double value;
        Unit unit;
    };
    Distance formattedMetricDistance(double meters) const;
    Distance formattedImperialDistance(double meters) const;
    bool isSingularUnit(double value) const;
    std::string translationStringForDistance(Distance distance) const;
    std::string numberText(double value, int fractionDigits) const { return decimalText(value, 0, fractionDigits, locale_); }

    const NSLocale locale_;
};

}  // namespace dulm
