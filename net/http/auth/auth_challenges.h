#pragma once
#include <set>

#include "net/http/auth/auth_scheme_handler.h"

namespace net {

class HttpResponseHeaders;

/// A handler for the best of the response's challenges that anybody here can answer; null for none.
std::unique_ptr<AuthSchemeHandler> SelectBestAuthChallenge(AuthSchemeHandlerFactory& factory, const HttpResponseHeaders& headers,
                                                           AuthTarget target, const QURL& origin,
                                                           const std::set<AuthScheme>& disabled_schemes, const BoundNetLog& net_log);

/// What a response says of the credentials that the handler has sent before. The challenge that decided is copied out; it is empty when
/// none did, which is a refusal.
AuthorizationResult HandleAuthChallengeResponse(AuthSchemeHandler& handler, const HttpResponseHeaders& headers, AuthTarget target,
                                                const std::set<AuthScheme>& disabled_schemes, std::string& challenge_used);

}  // namespace net
