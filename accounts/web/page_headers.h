#pragma once
#include <optional>

#include "platform/url/request.h"

namespace dulm {

// What a page of the maker's says about accounts, in the headers of its response. Heard only from the maker's own machines over HTTPS. Any
// thread.

/// The page would like its visitor to be signed in, and passes this on to the accounts service. Whoever is heard gets a one-time token.
std::optional<std::string> autoLoginArgs(const NSHTTPURLResponse& response);
/// The user has signed out on the web.
bool isSignOutResponse(const NSHTTPURLResponse& response);

}  // namespace dulm
