#pragma once
#include "platform/url/url.h"

namespace dulm {

/// How the accounts service wants a sign-in to proceed. What it didn't say as a text is empty.
struct SSOAuthAdvice {
    enum Code : int64_t { Unknown = 0, Keychain = 1, Embedded = 2, External = 3 };
    explicit SSOAuthAdvice(Dictionary reply);

    Dictionary json;
    Code adviceCode = Unknown;
    NSURL URI;             // the page to show
    std::string verifier;  // for the exchange of the code that the external browser brings
    std::string clientState;
    std::string error, errorDescription;
    NSURL errorURI;
};

}  // namespace dulm
