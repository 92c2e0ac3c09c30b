/*
 * Builds errors that carry their cause, their description and the place where they were made as
 * user information, and reads these back to log an error with its causes in one line. Logging
 * comes before tracking, and the error is then returned, so a caller can do all three in one
 * return statement.
 */
#include "location_reporting/runtime/errors.h"

#include "location_reporting/runtime/logger.h"
#include "platform/base/text.h"

namespace dulm {

NSError ULRErrorCreate(const std::string& domain, int64_t code, const std::optional<std::string>& description, const NSError& underlying,
                       std::string_view function, int line) {
    // Without a domain the caller gets an empty error, which tests as false, just like success.
    if (domain.empty()) {
        ULRLog(ULRLogLevel::Misuse, "ULRErrorCreateVA requires an error domain.");
        return {};
    }
    Dictionary details;
    if (underlying) details[NSError::underlyingErrorKey] = underlying;
    if (description) details[NSError::localizedDescriptionKey] = *description;
    // An empty function name leaves out the line as well, for an error that shouldn't tell its
    // place.
    if (!function.empty()) {
        details[ULRErrorFunctionKey] = function;
        details[ULRErrorLineKey] = line;
    }
    return NSError(domain, code, std::move(details));
}

static Value detailOfError(const NSError& error, const char* key) {
    const auto found = error.userInfo().find(key);
    return found == error.userInfo().end() ? Value() : found->second;
}

NSError ULRUnderlyingError(const NSError& error) {
    // Something other than an error under this key counts as no cause, which also ends the chain
    // in ULRLogError.
    const Value cause = detailOfError(error, NSError::underlyingErrorKey);
    return cause.getIf<NSError>() ? *cause.getIf<NSError>() : NSError();
}

static std::string wordsOfError(const NSError& error) {
    const std::string words = detailOfError(error, NSError::localizedDescriptionKey).string();
    return words.empty() ? "Error" : words;
}

void ULRLogError(const NSError& error) {
    const NSError underlying = ULRUnderlyingError(error);
    if (!underlying) return ULRLog(ULRLogLevel::Error, "%@ (%@:%ld)", wordsOfError(error), error.domain(), error.code());
    std::vector<std::string> chain;
    // The chain starts at the nearest cause and goes on until an error has none. For 2500 over D:3
    // over E:7 the brackets hold the words of D:3, then "D:3, E:7".
    for (NSError cause = underlying; cause; cause = ULRUnderlyingError(cause))
        chain.push_back(format("%@:%ld", cause.domain(), cause.code()));
    ULRLog(ULRLogLevel::Error, "%@ (%@:%ld) [%@ (%@)]", wordsOfError(error), error.domain(), error.code(), wordsOfError(underlying),
           join(chain, ", "));
}

void ULRTrackError(ULRErrorTracker* tracker, const NSError& error, const char* function, int line) {
    if (tracker) tracker->trackError(error, function, line);
}

NSError ULRLogAndTrackError(ULRErrorTracker* tracker, const NSError& error, const char* function, int line) {
    ULRLogError(error);
    // Function and line are handed on explicitly, as the defaults would name this function instead
    // of its caller.
    ULRTrackError(tracker, error, function, line);
    return error;
}

}  // namespace dulm
