#pragma once
#include "sso/oauth2/errors.h"
#include "sso/resources.h"

namespace dulm {

inline constexpr const char* kSSOErrorDomain = "com.quemba.sso";
inline constexpr const char* kSSOKeychainErrorDomain = "com.quemba.sso.keychain";  // its codes are the keychain's
inline constexpr const char* kSSODebugDescriptionKey = "DebugDescription";

enum class SSOErrorCode : int64_t {
    NothingToStore = -201,
    InvalidCredentials = -202,
    IncorrectState = -203,
    CanceledWithDismissal = -204,  // the user closed the page
    MismatchedEmail = -205,
    UnexpectedResponse = -206,
    NoProfileImage = -207,
    InsecureRequest = -208,
    IdentityMissing = -209,
    NoProfile = -210,
    NoCoverImage = -211,
    CanceledWithoutDismissal = -212,  // the pages are still there
};

/// Makes the library's errors, and tells what can be done about any error of a sign-in.
class SSOError {
public:
    enum Category { Other = 0, SignInAgain = 1, Retry = 2, Canceled = 3 };
    static Category errorCategoryForError(const NSError& error);
    static bool isCanceledError(const NSError& error) { return errorCategoryForError(error) == Canceled; }

    static NSError error(SSOErrorCode code, Dictionary userInfo = {}) {
        return NSError(kSSOErrorDomain, int64_t(code), std::move(userInfo));
    }
    static NSError error(SSOErrorCode code, SSOStringID description, const std::string& debugDescription = "");
    static NSError unexpectedResponse(const std::string& debugDescription = "");
    static bool is(const NSError& error, SSOErrorCode code);
};

}  // namespace dulm
