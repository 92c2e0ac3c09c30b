#pragma once
#include "sso/oauth2/sign_in_internal.h"

namespace dulm {

/// The sign-in behind the library's embedded page. Two have to be ready, the screen and whoever knows the page's address, and either
/// may be first: so the page loads at the second of any two calls of `startSigningIn` and `beginSignIn`. Lives on the main thread.
class SSOBVKOAuth2SignIn : public BVKOAuth2SignInInternal {
public:
    using BVKOAuth2SignInInternal::BVKOAuth2SignInInternal;

    bool startSigningIn() override;
    void beginSignIn() { startSigningIn(); }
    Dictionary parametersForWebRequest() const override { return {}; }  // the advised address has them all
    std::shared_ptr<NSMutableURLRequest> mutableURLRequestWithURL(const NSURL& url, const std::string& paramString) const override;

private:
    bool shouldBeginSignIn_ = false;
};

}  // namespace dulm
