#include "net/http/auth/auth_challenge_controller.h"

#include "net/http/auth/auth_challenges.h"
#include "net/http/header_logging.h"
#include "net/http/http_request_headers.h"
#include "net/http/http_response_headers.h"
#include "net/runtime/logging.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/url/url_credentials.h"

namespace net {

static constexpr int kMostStaleAnswers = 3;  // a server that calls every answer stale would be tried for ever

enum AuthEvent { kAuthStarted, kAuthRejected, kAuthEventCount };
static constexpr int kCountedSchemes = int(AuthScheme::kNone);
const HistogramSite kAuthEvents = HistogramSite::Enumeration("Net.HttpAuthCount", kAuthEventCount* kCountedSchemes);
const HistogramSite kAuthTargets = HistogramSite::Enumeration("Net.HttpAuthTarget", 4 * kCountedSchemes);
const HistogramSite kIdentityFromURL = HistogramSite::Boolean("net.HttpIdentSrcURL");

static void CountAuthEvent(const AuthSchemeHandler& handler, AuthEvent event) {
    kAuthEvents.Add(event + kAuthEventCount * int(handler.scheme()));
}

AuthChallengeController::AuthChallengeController(AuthTarget target, const QURL& auth_url, HttpAuthCache* cache,
                                                 AuthSchemeHandlerFactory* handler_factory)
    : target_(target),
      auth_url_(auth_url),
      auth_origin_(auth_url.OriginOnly()),
      auth_path_(target == AuthTarget::kProxy ? "" : auth_url.Part(kPath)),  // a site may have the proxy's address
      cache_(cache),
      handler_factory_(handler_factory) {}

int AuthChallengeController::PrepareAuthToken(const HttpRequestInfo& request, CompletionCallback callback, const BoundNetLog& net_log) {
    if (!HasAuth() && !SelectPreemptiveAuth(net_log)) return OK;
    const bool is_default = identity_.source == IdentitySource::kDefaultCredentials;
    const auto finish = [self = shared_from_this(), callback = std::move(callback)](int result) {
        callback(self->TakeTokenResult(result));
    };
    return TakeTokenResult(handler_->ProduceToken(is_default ? nullptr : &identity_.credentials, request, finish, auth_token_));
}

// A scheme that can't work here is left aside from now on: the request goes out without it.
int AuthChallengeController::TakeTokenResult(int result) {
    switch (result) {
        case ERR_UNSUPPORTED_AUTH_SCHEME:
        case ERR_MISSING_AUTH_CREDENTIALS:
        case ERR_UNEXPECTED_SECURITY_LIBRARY_STATUS:
        case ERR_MISCONFIGURED_AUTH_ENVIRONMENT:
        case ERR_UNDOCUMENTED_SECURITY_LIBRARY_STATUS:
            DisableScheme(handler_->scheme());
            auth_token_.clear();
            return OK;
        default:
            return result;
    }
}

// Credentials that served a neighbouring path save a round.
bool AuthChallengeController::SelectPreemptiveAuth(const BoundNetLog& net_log) {
    if (!auth_url_.Part(kUsername).empty()) return false;
    HttpAuthCacheEntry* const entry = turn_.isOver() ? nullptr : cache_->LookupByPath(auth_origin_, auth_path_);
    if (!entry) return false;
    std::unique_ptr<AuthSchemeHandler> handler;
    const int nonce_count = entry->IncrementNonceCount();
    if (handler_factory_->CreatePreemptiveHandler(entry->challenge, target_, auth_origin_, nonce_count, net_log, handler) != OK)
        return false;
    handler_ = std::move(handler);
    identity_ = {IdentitySource::kPathLookup, false, entry->credentials};
    return true;
}

void AuthChallengeController::AddAuthHeader(HttpRequestHeaders& headers) {
    if (auth_token_.empty()) return;
    headers.PutHeader(AuthorizationHeaderName(target_), auth_token_);
    auth_token_.clear();
}

std::string AuthChallengeController::DescribeChallenges(const HttpResponseHeaders& headers) {
    std::string lines;
    for (const char* name : {"Proxy-Authenticate", "WWW-Authenticate", "Proxy-Support"}) {
        size_t iterator = 0;
        for (std::string value; headers.NextHeaderValue(iterator, name, value);)
            lines +=
                std::string("\n  Has header ") + name + ": " + StripSensitiveHeaderValueForLog(NetLogDetailLevel::Default(), name, value);
    }
    return lines;
}

int AuthChallengeController::HandleChallenge(const HttpResponseHeaders& headers, bool do_not_send_server_auth, bool establishing_tunnel,
                                             const BoundNetLog& net_log) {
    LogRecord(LogSeverity(-1)) << "The " << AuthTargetName(target_) << " " << auth_origin_.SpecOrEmpty() << " requested auth"
                               << DescribeChallenges(headers);
    if (HasAuth()) JudgeIdentity(headers);
    identity_.invalid = true;
    auth_info_ = nullptr;

    const bool may_answer = target_ == AuthTarget::kProxy || !do_not_send_server_auth;
    for (;;) {
        if (!handler_ && may_answer) {
            handler_ = SelectBestAuthChallenge(*handler_factory_, headers, target_, auth_origin_, disabled_schemes_, net_log);
            if (handler_) CountNewHandler();
        }
        if (!handler_) break;
        if (!handler_->WantsIdentity() || FindIdentity()) {
            identity_.invalid = false;
            return OK;
        }
        if (handler_->TakesUserCredentials()) {
            PublishChallengeInfo();
            return OK;
        }
        CountAuthEvent(*handler_, kAuthRejected);
        DisableScheme(handler_->scheme());
        DropHandler();
    }
    if (!establishing_tunnel) return OK;
    LogError(std::string("Can't perform auth to the ") + AuthTargetName(target_) + " " + auth_origin_.SpecOrEmpty() +
             " when establishing a tunnel" + DescribeChallenges(headers));
    return ERR_PROXY_AUTH_UNSUPPORTED;
}

void AuthChallengeController::JudgeIdentity(const HttpResponseHeaders& headers) {
    std::string challenge;
    switch (HandleAuthChallengeResponse(*handler_, headers, target_, disabled_schemes_, challenge)) {
        case AuthorizationResult::kAccept:
            return;
        case AuthorizationResult::kReject:
            CountAuthEvent(*handler_, kAuthRejected);
            return DropHandlerAndCredentials();
        case AuthorizationResult::kStale:
            if (++stale_answers_ <= kMostStaleAnswers &&
                cache_->RefreshStaleChallenge(auth_origin_, handler_->realm(), handler_->scheme(), challenge))
                return DropHandler();
            return DropHandlerAndCredentials();
        case AuthorizationResult::kInvalid:
            return DropHandlerAndCredentials();
        case AuthorizationResult::kDifferentRealm:
            // Those from a neighbouring path were only a guess, and are still right where they came from.
            if (identity_.source == IdentitySource::kPathLookup) return DropHandler();
            return DropHandlerAndCredentials();
    }
}

void AuthChallengeController::DropHandler() {
    handler_ = nullptr;
    identity_.credentials.Zap();
    identity_ = {};
}

void AuthChallengeController::DropHandlerAndCredentials() {
    cache_->Remove(auth_origin_, handler_->realm(), handler_->scheme(), identity_.credentials);
    DropHandler();
}

void AuthChallengeController::CountNewHandler() const {
    CountAuthEvent(*handler_, kAuthStarted);
    const int kind = (target_ == AuthTarget::kServer ? 2 : 0) + (auth_origin_.IsSecureScheme() ? 1 : 0);
    kAuthTargets.Add(kind + 4 * int(handler_->scheme()));
}

bool AuthChallengeController::FindIdentity() {
    if (target_ == AuthTarget::kServer && !auth_url_.Part(kUsername).empty() && !url_identity_used_) {
        identity_ = {IdentitySource::kUrl, false, {}};
        ExtractCredentialsFromURL(auth_url_, identity_.credentials.username, identity_.credentials.password);
        url_identity_used_ = true;
        kIdentityFromURL.Add(true);
        return true;
    }
    if (const auto* entry = turn_.isOver() ? nullptr : cache_->LookupByRealm(auth_origin_, handler_->realm(), handler_->scheme())) {
        identity_ = {IdentitySource::kRealmLookup, false, entry->credentials};
        return true;
    }
    if (!default_credentials_used_ && handler_->TakesDefaultCredentials()) {
        identity_ = {IdentitySource::kDefaultCredentials, false, {}};
        default_credentials_used_ = true;
        return true;
    }
    return false;
}

void AuthChallengeController::PublishChallengeInfo() {
    auth_info_ = std::make_shared<AuthChallengeInfo>(AuthChallengeInfo{
        .is_proxy = target_ == AuthTarget::kProxy,
        .challenger = {auth_origin_.HostWithoutBrackets(), uint16_t(auth_origin_.PortOrSchemeDefault())},
        .scheme = AuthSchemeName(handler_->scheme()),
        .realm = handler_->realm(),
    });
}

void AuthChallengeController::SupplyCredentials(const AuthCredentials& credentials) {
    if (identity_.invalid) identity_ = {IdentitySource::kUser, false, credentials};
    if (identity_.source == IdentitySource::kNone || identity_.source == IdentitySource::kDefaultCredentials || turn_.isOver()) return;
    cache_->Add(auth_origin_, handler_->realm(), handler_->scheme(), handler_->challenge(), identity_.credentials, auth_path_);
}

}  // namespace net
