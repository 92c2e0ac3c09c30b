/*
 * Works through a queue of refresh tokens, one order at a time from the front, and keeps a copy of
 * the queue as text lines in the keychain. For an order that has words left, the last of them is
 * told first; once none are left, the token itself goes to the server. A success leads straight to
 * the next step, while a failure moves the order to the back and waits. Orders from an earlier
 * launch must be read before the keychain is written, since a write replaces the whole list.
 */
#include "sso/revocations.h"

#include "foundation/categories/collections.h"
#include "platform/system/network.h"
#include "platform/url/url_error.h"
#include "sso/keychain.h"
#include "sso/oauth2/form.h"
#include "sso/oauth2/sign_in_internal.h"
#include "sso/service.h"

namespace dulm {

SSORevocations::Order SSORevocations::Order::from(const std::string& line) {
    // The fields are told apart by position. "T 7 49 a b" is token T, user 7, 49 tries and the
    // words a and b. A shorter line leaves the defaults, so "T 7" has 50 tries and no words.
    std::vector<std::string> parts = split(line, " ");
    Order order{.token = parts[0]};
    if (parts.size() > 1) order.userID = parts[1];
    if (parts.size() > 2) order.triesLeft = integerFromText(parts[2]);
    if (parts.size() > 3) order.words.assign(parts.begin() + 3, parts.end());
    return order;
}

std::string SSORevocations::Order::line() const {
    // The tries count only for words, so they are left out when there are none. Without a user ID
    // the token stands alone, as anything after it would be read back as the ID.
    const std::string rest = words.empty() ? "" : format(" %d %@", triesLeft, join(words, " "));
    return userID.empty() ? token : token + " " + userID + rest;
}

void SSORevocations::didMake() {
    mainQueue()->async(weakly(this, [this] { sendNext(); }));
    // A change of network sends at once instead of waiting for the next retry.
    PhoneNetwork::current().whenNetworkChanges(strong(this), [this] { sendNext(); });
}

void SSORevocations::revoke(const std::string& token, const std::string& userID) {
    // A token that is already queued isn't queued again, so asking twice does no harm.
    if (token.empty() || std::ranges::count(orders_, token, &Order::token)) return;
    const auto& lastWordsOf = shared<SSOLastWords>().of;
    orders_.push_back({.token = token, .userID = userID, .words = lastWordsOf ? lastWordsOf(userID) : std::vector<std::string>()});
    // Saved before it is sent, so that the order outlives a program that ends before the answer.
    save();
    sendNext();
}

void SSORevocations::handOverLastWords(const std::string& userID, const std::function<void(const std::string& word)>& take) {
    for (Order& order : orders_) {
        if (order.userID != userID || order.words.empty()) continue;
        std::ranges::for_each(order.words, take);
        // Only the words go. The order stays in the queue, and its token is still revoked.
        order.words.clear();
        save();
    }
}

void SSORevocations::save() {
    const bool isWhole = takeFormer();
    std::vector<std::string> lines;
    for (const Order& order : orders_) lines.push_back(order.line());
    // If the former orders can't be read yet, nothing is written and the whole save is tried again
    // later. A write that succeeds ends these retries.
    if (isWhole && SSOKeychain::setTokensToRevoke(lines)) return saving_.stop();
    saving_.later(mainQueue(), weakly(this, [this] { save(); }));
}

/// Before they are known, nothing may take their place.
bool SSORevocations::takeFormer() {
    if (knowsFormer_) return true;
    const auto former = SSOKeychain::tokensToRevoke();
    // No list means that the keychain couldn't be read; an empty list is a valid answer and goes
    // on.
    if (!former) return false;
    for (const std::string& line : *former) {
        const Order& order = orders_.emplace_back(Order::from(line));
        // Posted rather than called, so the callback can't change the queue during this loop. The
        // bind copies both strings, because the reference to the order may dangle when the vector
        // grows.
        if (!order.userID.empty()) mainQueue()->async(std::bind(finishForgetting_, order.userID, order.token));
    }
    return knowsFormer_ = true;
}

void SSORevocations::sendNext() {
    if (!takeFormer()) retry_.later(mainQueue(), weakly(this, [this] { sendNext(); }));
    // The flag is set only when there is something to send, and it stays set until wasHeard or
    // wasAnswered. Calls in between, from a retry or a change of network, end here, so no two
    // orders are under way at once.
    if (orders_.empty() || std::exchange(isSending_, true)) return;
    const Order order = orders_.front();  // a copy: the answer may come at once
    if (const auto& tell = shared<SSOLastWords>().tell; tell && !order.words.empty()) {
        // A temporary identity with the order's user and token signs the word. The callback holds
        // on to it, to read back the refresh token it has by then.
        const auto leaver = make<SSOIdentityPrivate>(configuration_);
        leaver->auth()->setUserID(order.userID);
        leaver->auth()->setRefreshToken(order.token);
        return tell(order.words.back(), leaver, weakly(this, [this, leaver](auto& error) { wasHeard(leaver->refreshToken(), error); }));
    }
    const std::string url =
        format("https://%@/o/oauth2/revoke?token=%@", BVKOAuth2SignInInternal::authorizationHost(), escapedWhereNeeded(order.token));
    const auto request = make<NSMutableURLRequest>(NSURL::fromString(url));
    // A stored answer would make the token look revoked though the server had heard nothing.
    request->cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    const auto fetcher = SSOService::fetcherWithRequest(request, *configuration_);
    SSOService::setFetcherToCallBackOnMainQueue(*fetcher);
    fetcher->setComment("SSO RevokeLoginToken");
    fetcher->beginFetchWithCompletionHandler(weakly(this, [this](auto&, const NSError& error) { wasAnswered(error); }));
}

/// Whoever tells a word may have put its failure into an error of their own.
static bool hasReachedNobody(const NSError& error) {
    // The network error may be the error itself or lie one level below, as its underlying error;
    // both count.
    const auto below = Value(error.userInfo())[NSError::underlyingErrorKey];
    const auto* cause = below.getIf<NSError>();
    return error.domain() == NSURLErrorDomain || (cause && cause->domain() == NSURLErrorDomain);
}

void SSORevocations::wasHeard(const std::string& token, const NSError& error) {
    isSending_ = false;
    // Still the order that was sent: new and former orders are added at the back, and the front
    // moves only after an answer.
    Order& order = orders_.front();
    order.token = token;  // signing may have replaced it
    // A failure that reached nobody costs no try. Any other takes one, and when the count goes
    // from 1 to 0 the word is given up. The words may have been handed over in the meantime, hence
    // the check for an empty list.
    if (!error || (!hasReachedNobody(error) && --order.triesLeft <= 0))
        if (!order.words.empty()) order.words.pop_back();
    save();
    error ? tryAgainLater() : sendNext();
}

void SSORevocations::wasAnswered(const NSError& error) {
    constexpr int wasGoneAlready = 400;
    isSending_ = false;
    // Status 400 counts as done, otherwise a token the server no longer knows would be sent for
    // ever. Any other failure keeps the order.
    if (error && !(error.domain() == BVKSessionFetcherStatusDomain && error.code() == wasGoneAlready)) return tryAgainLater();
    orders_.erase(orders_.begin());
    retry_.stop();
    save();
    sendNext();
}

void SSORevocations::tryAgainLater() {
    // A, B, C becomes B, C, A, so one order that keeps failing doesn't hold up the rest.
    std::rotate(orders_.begin(), orders_.begin() + 1, orders_.end());  // the next may fare better
    retry_.later(mainQueue(), weakly(this, [this] { sendNext(); }));
}

}  // namespace dulm
