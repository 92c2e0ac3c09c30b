/*
 * Makes the errors that the assistant's client hands out, with texts for the user, and names them
 * for analytics. Both directions read the same table, using the error's code less one as the
 * index.
 */
#include "assistant/client/vey_error.h"

#include "assistant/card_rules/support.h"
#include "platform/url/doubtful_date.h"

namespace dulm {

constexpr VeyText serverTrouble{"VEY_ERROR_SERVER", "Something went wrong"}, tryAgainLater{"VEY_ERROR_TRY_LATER", "Try again later."};
// The rows must stay in the order of Type: NotSignedIn is 1 and reads row 0, BadResponse is 4 and
// reads row 3. A new type needs a row here.
constexpr struct {
    const char* logType;
    VeyText description, suggestion;
} veyErrorTexts[] = {
    // By type, from 1.
    {"Not Signed In", {"VEY_ERROR_SIGNED_OUT", "You aren't signed in"}, {"VEY_ERROR_SIGN_IN", "Sign in and try again."}},
    {"Network", {"VEY_ERROR_NETWORK", "Can't reach Quemba"}, {"VEY_ERROR_CHECK_CONNECTION", "Check your connection and try again."}},
    {"Server", serverTrouble, tryAgainLater},
    {"Bad Response", serverTrouble, tryAgainLater},
};

NSError JEUVeyError::errorWithType(Type type, const NSError& underlying) {
    const auto& texts = veyErrorTexts[type - 1];
    Dictionary details{
        {NSError::localizedDescriptionKey, texts.description()},
        {NSError::localizedRecoverySuggestionKey, type == Network ? unlessDateIsWrong(texts.suggestion()) : texts.suggestion()}};
    // Without its own details: they hold what the server has said, and errors get into the log.
    if (underlying) details[NSError::underlyingErrorKey] = NSError(underlying.domain(), underlying.code());
    return {kJEUVeyErrorDomain, type, details};
}

std::string JEUVeyError::logType(const NSError& error) {
    // The bounds keep codes outside 1 to 4 away from the table; these, other domains and no error
    // give "Unknown".
    const bool isKnown = error && error.domain() == kJEUVeyErrorDomain && error.code() >= 1 && error.code() <= std::ssize(veyErrorTexts);
    return isKnown ? veyErrorTexts[error.code() - 1].logType : "Unknown";
}

}  // namespace dulm
