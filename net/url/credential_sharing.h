#pragma once
#include "net/url/qurl.h"

namespace net {

/// Whether what was meant for the first one's server, such as a password, may go to the second's: the same host and port,
/// or the same host by the safer way.
bool MayShareCredentials(const QURL& meant_for, const QURL& with);

/// Where such things stand in a request.
inline constexpr const char* kCredentialHeaders[] = {"Authorization", "Cookie", "Proxy-Authorization"};

/// What a redirect takes away together with the body, when it makes a GET of something else.
inline constexpr const char* kHeadersOfBody[] = {"Content-Length", "Content-Type", "Origin"};

}  // namespace net
