#pragma once
#include "platform/base/value.h"

namespace dulm {

/// How socket streams fail. The system's own reason lies below as the underlying error.
inline constexpr const char* kCFErrorDomainCFNetwork = "kCFErrorDomainCFNetwork";
inline constexpr const char* kCFGetAddrInfoFailureKey = "kCFGetAddrInfoFailureKey";  // a CFResolverFailure

enum CFNetworkErrors : int64_t {
    kCFHostErrorHostNotFound = 1,
    kCFHostErrorUnknown = 2,  // the resolver's code stands in the details
    kCFURLErrorTimedOut = -1001,
    kCFURLErrorCannotConnectToHost = -1004,
    kCFURLErrorNetworkConnectionLost = -1005,
    kCFURLErrorDNSLookupFailed = -1006,
    kCFURLErrorNotConnectedToInternet = -1009,
    kCFURLErrorSecureConnectionFailed = -1200,
    kCFURLErrorServerCertificateUntrusted = -1202,
};

/// The phone's numbers, which aren't this machine's.
enum CFResolverFailure : int64_t { kCFResolverTryAgain = 2, kCFResolverFailed = 4, kCFResolverNoSuchName = 8 };

}  // namespace dulm
