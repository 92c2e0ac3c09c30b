#pragma once
#include <functional>

#include "platform/base/result.h"

namespace dulm {

class BVKSessionFetcher;

inline constexpr const char* kBVKOAuth2ErrorDomain = "com.quemba.BVKOAuth2";
enum BVKOAuth2Error : int64_t {
    BVKOAuth2ErrorEmptyToken = -1,
    BVKOAuth2ErrorWindowClosed = -1000,
    BVKOAuth2ErrorAuthorizationFailed = -1001,  // no token to sign with, or a sign-in that brought no code
    BVKOAuth2ErrorTokenUnavailable = -1003,     // credentials that can't authorise were to be saved
    BVKOAuth2ErrorUnauthorizableRequest = -1004,
};

// Keys in the user info of errors and notifications.
inline constexpr const char* kBVKOAuth2ErrorMessageKey = "error";  // the server's word for what went wrong
inline constexpr const char* kBVKOAuth2ErrorObjectKey = "kBVKOAuth2ErrorObjectKey";
inline constexpr const char* kBVKOAuth2ErrorRequestKey = "request";
inline constexpr const char* kBVKOAuth2ErrorJSONKey = "json";  // the body of the server's refusal

inline constexpr const char* kBVKOAuth2InvalidGrant = "invalid_grant";  // the server has done with a refresh token for good

/// Called once, with what was asked for or with the reason why not.
template <class T>
using ResultCallback = std::function<void(const Result<T>&)>;
using ErrorCallback = std::function<void(const NSError&)>;  // an empty error: all went well

/// The same error with the body under "json", if that is a JSON object with something in it.
NSError errorWithJSONBody(const NSError& error, const Data& body);
/// What a server that answered 400 called the fault; empty after any other error.
std::string oauthErrorOf(const NSError& error);
/// For the error of a request whose address holds a token: such an error repeats the address.
NSError errorWithoutSecrets(const NSError& error);

}  // namespace dulm
