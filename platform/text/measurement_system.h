#pragma once
#include "platform/text/locale.h"

namespace dulm {

/// False where people measure as in the United States.
bool usesMetricSystem(const NSLocale& locale);

}  // namespace dulm
