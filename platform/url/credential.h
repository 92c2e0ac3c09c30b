#pragma once
#include <vector>

#include "platform/url/request.h"

namespace dulm {

inline constexpr const char *NSURLAuthenticationMethodServerTrust = "NSURLAuthenticationMethodServerTrust",
                            *NSURLAuthenticationMethodHTTPBasic = "NSURLAuthenticationMethodHTTPBasic",
                            *NSURLAuthenticationMethodHTTPDigest = "NSURLAuthenticationMethodHTTPDigest";

using OSStatus = int32_t;
enum SecTrustResultType : uint32_t {
    kSecTrustResultInvalid = 0,
    kSecTrustResultProceed = 1,                  // the user wants it so
    kSecTrustResultUnspecified = 4,              // valid, and nobody said anything
    kSecTrustResultRecoverableTrustFailure = 5,  // not trusted; somebody who knows better may
};

/// The certificate that a server has shown, and what the system's own check says of it.
class SecTrust : public NSObject {
public:
    SecTrust(Data certificate, SecTrustResultType result) : certificate(std::move(certificate)), result(result) {}
    const Data certificate;  // in DER form
    const SecTrustResultType result;
};
/// 0 when the check could be made.
OSStatus SecTrustEvaluate(const std::shared_ptr<SecTrust>& trust, SecTrustResultType& result);

/// What answers a challenge: a name and a password, or trust in a certificate.
class NSURLCredential : public NSObject {
public:
    NSURLCredential(std::string user, std::string password) : user(std::move(user)), password(std::move(password)) {}
    explicit NSURLCredential(std::shared_ptr<SecTrust> trust) : trust(std::move(trust)) {}
    const std::string user, password;
    const std::shared_ptr<SecTrust> trust;
};

struct NSURLProtectionSpace {
    std::string host;
    int port = 0;
    std::string protocol, realm;
    std::string authenticationMethod;
    bool isProxy = false;
    std::shared_ptr<SecTrust> serverTrust;
};

struct NSURLAuthenticationChallenge {
    NSURLProtectionSpace protectionSpace;
    int previousFailureCount = 0;
    std::shared_ptr<const NSURLResponse> failureResponse;
    NSError error;
};

enum NSURLSessionAuthChallengeDisposition {
    NSURLSessionAuthChallengeUseCredential = 0,
    NSURLSessionAuthChallengePerformDefaultHandling = 1,
    NSURLSessionAuthChallengeCancelAuthenticationChallenge = 2,
    NSURLSessionAuthChallengeRejectProtectionSpace = 3,
};

}  // namespace dulm
