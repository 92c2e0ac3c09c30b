#include "sso/web_sign_in.h"

#include "sso/service.h"

namespace dulm {

bool SSOBVKOAuth2SignIn::startSigningIn() {
    if (!std::exchange(shouldBeginSignIn_, true)) return true;
    return BVKOAuth2SignInInternal::startSigningIn();
}

std::shared_ptr<NSMutableURLRequest> SSOBVKOAuth2SignIn::mutableURLRequestWithURL(const NSURL& url, const std::string& paramString) const {
    auto request = BVKOAuth2SignInInternal::mutableURLRequestWithURL(url, paramString);
    request->cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    request->setValue(SSOService::deviceIdentifier(), "X-IOS-Device-ID");
    request->setValue("embedded", "X-Browser-View");
    return request;
}

}  // namespace dulm
