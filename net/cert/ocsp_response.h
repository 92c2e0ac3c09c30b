#pragma once
#include <string>

namespace net {

/// Whether the response, which may come from anybody, holds the word of a certificate's issuer that it is revoked. All are in DER form.
bool IsRevokedByOCSPResponse(const std::string& response, const std::string& certificate, const std::string& issuer);

}  // namespace net
