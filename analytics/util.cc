/*
 * Makes the library's errors, which share one domain and differ in the details they carry, and
 * puts an NSError into words.
 */
#include "analytics/util.h"

#include "platform/base/format.h"

namespace dulm {

DZWText DZWUtil::descriptionFromError(const NSError& error) {
    if (!error) return std::nullopt;
    // Code 5 of domain "D" with the description "full" gives "D 5: full".
    return format("%@ %ld: %@", error.domain(), error.code(), error.localizedDescription());
}

NSError DZWError::errorWithCode(int64_t code) { return NSError(domain, code); }

NSError DZWError::errorWithCode(int64_t code, const std::string& description) {
    return NSError(domain, code, {{NSError::localizedDescriptionKey, description}});
}

NSError DZWError::errorWithCode(int64_t code, const std::string& failedFilePath, const std::string& description) {
    return NSError(domain, code, {{NSError::localizedDescriptionKey, description}, {"NSFilePath", failedFilePath}});
}

// The cause is kept under its own key, apart from the description; descriptionFromError doesn't
// add it to its text.
NSError DZWError::errorWithCode(int64_t code, const NSError& underlyingError, const std::string& description) {
    return NSError(domain, code, {{NSError::localizedDescriptionKey, description}, {NSError::underlyingErrorKey, underlyingError}});
}

}  // namespace dulm
