#pragma once
#include "platform/base/value.h"

namespace dulm {

inline constexpr const char* NSCocoaErrorDomain = "NSCocoaErrorDomain";

/// What the system's files and formats report; the codes are the system's.
inline NSError cocoaError(int64_t code, const std::string& description, const NSError& underlying = {}) {
    Dictionary details{{NSError::localizedDescriptionKey, description}};
    if (underlying) details.emplace(NSError::underlyingErrorKey, underlying);
    return NSError(NSCocoaErrorDomain, code, std::move(details));
}

}  // namespace dulm
