#include "sso/revocations.h"

#include "foundation/categories/collections.h"
#include "sso/keychain.h"
#include "sso/oauth2/form.h"
#include "sso/oauth2/sign_in_internal.h"
#include "sso/service.h"

namespace dulm {

void SSORevocations::didMake() {
    mainQueue()->async(weakly(this, [this] { sendNext(); }));
}

void SSORevocations::revoke(const std::string& token) {
    if (token.empty() || std::count(tokens_.begin(), tokens_.end(), token)) return;
    tokens_.push_back(token);
    save();
    sendNext();
}

/// Refused, or not to be read yet: then they are sent only while this program runs.
void SSORevocations::save() {
    if (takeFormer()) (void)SSOKeychain::setTokensToRevoke(tokens_);
}

/// Before they are known, nothing may take their place.
bool SSORevocations::takeFormer() {
    if (knowsFormer_) return true;
    const auto former = SSOKeychain::tokensToRevoke();
    if (!former) return false;
    tokens_.insert(tokens_.end(), former->begin(), former->end());
    return knowsFormer_ = true;
}

void SSORevocations::sendNext() {
    if (!takeFormer()) retry_.later(mainQueue(), weakly(this, [this] { sendNext(); }));
    if (tokens_.empty() || std::exchange(isSending_, true)) return;
    const std::string token = tokens_.front();
    const std::string url =
        format("https://%@/o/oauth2/revoke?token=%@", BVKOAuth2SignInInternal::authorizationHost(), escapedWhereNeeded(token));
    const auto request = make<NSMutableURLRequest>(NSURL::fromString(url));
    request->cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    const auto fetcher = SSOService::fetcherWithRequest(request, *configuration_);
    SSOService::setFetcherToCallBackOnMainQueue(*fetcher);
    fetcher->setComment("SSO RevokeLoginToken");
    fetcher->beginFetchWithCompletionHandler(weakly(this, [this, token](auto&, const NSError& error) { wasAnswered(token, error); }));
}

void SSORevocations::wasAnswered(const std::string& token, const NSError& error) {
    constexpr int wasGoneAlready = 400;
    isSending_ = false;
    if (error && !(error.domain() == BVKSessionFetcherStatusDomain && error.code() == wasGoneAlready))
        return retry_.later(mainQueue(), weakly(this, [this] { sendNext(); }));
    retry_.stop();
    std::erase(tokens_, token);
    save();
    sendNext();
}

}  // namespace dulm
