#pragma once
#include <string>

#include "net/base/log/net_log.h"
#include "net/base/net_errors.h"

// Between the stack's errors and those of NSS and NSPR. The verifier of certificates reads the same numbers in another way.

namespace net::ssl {

NetError MapNSSErrorToNetError(int nss_error);
/// The same, where a server's alert about a certificate can only mean ours.
NetError MapNSSClientFailure(int nss_error);
/// What a transport has answered. Counts stay as they are.
int MapErrorToNSS(int result);

// For the event log.
DictValue NetLogSSLErrorParams(int net_error, int nss_error);
DictValue NetLogNSSFunctionFailureParams(const std::string& function, const std::string& param, int nss_error);
/// Adds what NSS said last on this thread.
void LogNSSFunctionFailure(const BoundNetLog& net_log, const std::string& function, const std::string& param = "");

}  // namespace net::ssl
