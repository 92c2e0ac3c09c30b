#pragma once
#include <string_view>

#include "net/url/qurl.h"

namespace net {

/// What a request may say of where it comes from.
enum class ReferrerPolicy : int32_t {
    kClearOnSecureToInsecure,
    kReduceGranularityAcrossOrigins,  // only the origin, and nothing from a safe page to an unsafe one
    kOriginOnlyAcrossOrigins,
    kNeverClear,
};

/// The part of the referrer that may go to the destination; an empty URL for none.
QURL RedirectReferrerFor(ReferrerPolicy policy, std::string_view referrer, const QURL& destination);

}  // namespace net
