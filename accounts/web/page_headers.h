#pragma once
#include <optional>

#include "platform/url/request.h"

namespace dulm {

// What a page of the maker's says about accounts, in the headers of its response. Any thread.

/// The page would like its visitor to be signed in, and passes this on to the accounts service. Heard only from the maker's own machines
/// over HTTPS: whoever is heard gets a one-time token.
std::optional<std::string> autoLoginArgs(const NSHTTPURLResponse& response);
/// The user has signed out on the web. Heard only from the maker's own machines.
bool isSignOutResponse(const NSHTTPURLResponse& response);

}  // namespace dulm
