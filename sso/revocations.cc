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

static std::string tokenOf(const std::string& order) { return order.substr(0, order.find(' ')); }

void SSORevocations::revoke(const std::string& token, const std::string& userID, const SSOIdentity::Ref& leaver) {
    const std::string order = token + " " + userID;
    if (token.empty() || std::count(orders_.begin(), orders_.end(), order)) return;
    if (const auto& lastWordsOf = shared<SSOLastWords>().of) lastWords_[order].words = lastWordsOf(leaver);
    orders_.push_back(order);
    save();
    sendNext();
}

void SSORevocations::save() {
    if (takeFormer() && SSOKeychain::setTokensToRevoke(orders_)) return saving_.stop();
    saving_.later(mainQueue(), weakly(this, [this] { save(); }));
}

/// Before they are known, nothing may take their place.
bool SSORevocations::takeFormer() {
    if (knowsFormer_) return true;
    const auto former = SSOKeychain::tokensToRevoke();
    if (!former) return false;
    orders_.insert(orders_.end(), former->begin(), former->end());
    for (const std::string& order : *former)
        if (const std::string token = tokenOf(order); token != order)
            mainQueue()->async(std::bind(finishForgetting_, order.substr(token.size() + 1), token));
    return knowsFormer_ = true;
}

void SSORevocations::sendNext() {
    if (!takeFormer()) retry_.later(mainQueue(), weakly(this, [this] { sendNext(); }));
    if (orders_.empty() || std::exchange(isSending_, true)) return;
    const std::string order = orders_.front();
    if (const auto words = lastWords_[order].words; !words.empty())  // a copy: who answers at once takes the word away
        return words.back()(weakly(this, [this, order](const NSError& error) { wasHeard(order, error); }));
    const std::string url =
        format("https://%@/o/oauth2/revoke?token=%@", BVKOAuth2SignInInternal::authorizationHost(), escapedWhereNeeded(tokenOf(order)));
    const auto request = make<NSMutableURLRequest>(NSURL::fromString(url));
    request->cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    const auto fetcher = SSOService::fetcherWithRequest(request, *configuration_);
    SSOService::setFetcherToCallBackOnMainQueue(*fetcher);
    fetcher->setComment("SSO RevokeLoginToken");
    fetcher->beginFetchWithCompletionHandler(weakly(this, [this, order](auto&, const NSError& error) { wasAnswered(order, error); }));
}

void SSORevocations::wasHeard(const std::string& order, const NSError& error) {
    isSending_ = false;
    auto& [words, triesLeft] = lastWords_[order];
    if (error && --triesLeft > 0) return tryAgainLater(order);
    words.pop_back();
    sendNext();
}

void SSORevocations::wasAnswered(const std::string& order, const NSError& error) {
    constexpr int wasGoneAlready = 400;
    isSending_ = false;
    if (error && !(error.domain() == BVKSessionFetcherStatusDomain && error.code() == wasGoneAlready)) return tryAgainLater(order);
    std::erase(orders_, order);
    lastWords_.erase(order);
    retry_.stop();
    save();
    sendNext();
}

void SSORevocations::tryAgainLater(const std::string& order) {
    std::erase(orders_, order);
    orders_.push_back(order);  // the next may fare better
    retry_.later(mainQueue(), weakly(this, [this] { sendNext(); }));
}

}  // namespace dulm
