#include "voice/speech/error.h"

#include "platform/base/format.h"
#include "platform/streams/network_error.h"

namespace dulm {

PNTError::PNTError(PNTErrorType type, int64_t code, std::optional<std::string> description, NSError underlyingError)
    : NSError(kPNTErrorDomain, code),
      type_(type),
      errorDescription_(std::move(description)),
      underlyingError_(std::move(underlyingError)) {}

static std::string descriptionOfWrapped(const NSError& error) {
    if (error.domain() != kCFErrorDomainCFNetwork) return error.description();
    if (error.code() == kCFHostErrorHostNotFound) return "Host not found: DNS lookup failed.";
    if (error.code() != kCFHostErrorUnknown) return error.description();

    const int64_t failure = Value(error.userInfo())[kCFGetAddrInfoFailureKey].int64();
    const char* explanation = failure == kCFResolverNoSuchName ? " No hostname nor servname provided, or not known." : "";
    return format("getaddrinfo returned error %zd.", failure) + explanation;
}

PNTError PNTError::errorWithNSError(const NSError& error) {
    return {PNTErrorTypeNetwork, error.code(), descriptionOfWrapped(error), error};
}
PNTError PNTError::errorWithNSError(const PNTError& error) { return {PNTErrorTypeNetwork, error.code(), error.description(), error}; }

std::string PNTError::description() const {
    return format("%@ (desc: %@, underlying: %@)", NSError::description(), errorDescription_, underlyingError_);
}

bool PNTError::mayBeTcpError() const {
    if (!underlyingError_ || underlyingError_.domain() != kCFErrorDomainCFNetwork) return true;
    const int64_t code = underlyingError_.code();
    return code != kCFURLErrorNetworkConnectionLost && code != kCFURLErrorDNSLookupFailed && code != kCFURLErrorNotConnectedToInternet;
}

}  // namespace dulm
