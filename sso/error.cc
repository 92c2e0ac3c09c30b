/*
 * Sorts errors by what can be done about them and builds the library's own, with a text for the
 * user and optional detail for debugging.
 */
#include "sso/error.h"

#include "fetcher/session/session_fetcher.h"

namespace dulm {

SSOError::Category SSOError::errorCategoryForError(const NSError& error) {
    if (!error) return Other;
    if (error.domain() == BVKSessionFetcherStatusDomain) {
        // A 403 asks for a new sign-in, and so does a 400 that carries the invalid-grant error; a
        // plain 500 may be retried, a plain 503 falls under Other.
        if (error.code() == 401 || error.code() == 403 || oauthErrorOf(error) == kBVKOAuth2InvalidGrant) return SignInAgain;
        return error.code() == 500 ? Retry : Other;
    }
    // These codes lie in kSSOErrorDomain too, so they must be picked out before the last line,
    // which calls the rest of that domain Retry.
    if (is(error, SSOErrorCode::InvalidCredentials)) return SignInAgain;
    if (is(error, SSOErrorCode::CanceledWithDismissal) || is(error, SSOErrorCode::CanceledWithoutDismissal)) return Canceled;
    return error.domain() == kSSOErrorDomain || error.domain() == NSURLErrorDomain ? Retry : Other;
}

NSError SSOError::error(SSOErrorCode code, SSOStringID description, const std::string& debugDescription) {
    Dictionary userInfo{{NSError::localizedDescriptionKey, SSOResources::resources().stringForID(description)}};
    if (!debugDescription.empty()) userInfo.emplace(kSSODebugDescriptionKey, debugDescription);
    return error(code, std::move(userInfo));
}

NSError SSOError::unexpectedResponse(const std::string& debugDescription) {
    return error(SSOErrorCode::UnexpectedResponse, SSOStringID::ErrorUnexpectedResponse, debugDescription);
}

bool SSOError::is(const NSError& error, SSOErrorCode code) {
    return error && error.domain() == kSSOErrorDomain && error.code() == int64_t(code);
}

}  // namespace dulm
