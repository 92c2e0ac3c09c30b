#pragma once
#include "platform/base/value.h"

namespace dulm::TAGEcommerce {

// What the data layer says about shopping, as a hit of the analytics library. Both raise TAGIllegalArgumentException for what should be
// a list of maps and isn't.

Array getArrayOfDictionariesFromObject(const Value& object);  // empty for null

/// The fields, with the impressions, the promotions and the first product action of the map.
Dictionary enhancedHit(const Dictionary& fields, const Value& ecommerce);

}  // namespace dulm::TAGEcommerce
