/*
 * Looks up a locale's measurement system in ICU's data; whatever isn't UMS_US counts as metric,
 * Britain's mixed system included.
 */
#include "platform/text/measurement_system.h"

#include <unicode/ulocdata.h>

#include "platform/text/icu.h"

namespace dulm {

bool usesMetricSystem(const NSLocale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    return ulocdata_getMeasurementSystem(icuLocale(locale).getName(), &status) != UMS_US;
}

}  // namespace dulm
