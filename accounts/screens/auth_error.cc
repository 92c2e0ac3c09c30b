#include "accounts/screens/auth_error.h"

#include "accounts/auth_service.h"
#include "analytics/gateway/network_monitor.h"
#include "foundation/config/service_locator.h"
#include "platform/text/strings_table.h"
#include "platform/url/doubtful_date.h"
#include "sso/error.h"

namespace dulm {

static bool isOffline() {
    const auto monitor = serviceInstance<JEUNetworkConnectionMonitor>();
    return monitor && !monitor->isConnected();
}

NSError authErrorWithUnderlyingError(const NSError& error) {
    const auto category = SSOError::errorCategoryForError(error);
    if (!error || category == SSOError::Canceled) return {};
    const bool isNetworkError = category == SSOError::Retry && isOffline();
    const std::string title = isNetworkError ? localizedStringForKey("AUTH_NETWORK_CONNECTION_ERROR_TITLE", "No network connection")
                                             : localizedStringForKey("AUTH_GENERIC_ERROR_TITLE", "Sign in error");
    const std::string details =
        isNetworkError
            ? localizedStringForKey("AUTH_NETWORK_CONNECTION_ERROR_DETAILS", "Check your network connection and try again.")
            : unlessDateIsWrong(localizedStringForKey("AUTH_GENERIC_ERROR_DETAILS", "There was an error during sign in. Try again later."));
    return NSError(
        kJEUAuthErrorDomain, category,
        {{NSError::underlyingErrorKey, error}, {NSError::localizedDescriptionKey, title}, {NSError::localizedFailureReasonKey, details}});
}

}  // namespace dulm
