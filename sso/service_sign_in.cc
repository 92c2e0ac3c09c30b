// The interactive sign-in:
//
//     idle → waiting for advice ─┬→ embedded page, in the delegate's hands ─┬→ finished, once
//                                ├→ external browser (externalAuthState)   ─┤
//                                └→ error dialog                           ─┘

#include "fetcher/session/secrets.h"
#include "foundation/categories/collections.h"
#include "sso/error.h"
#include "sso/identity_private.h"
#include "sso/oauth2/form.h"
#include "sso/oauth2/sign_in_internal.h"
#include "sso/service.h"

namespace dulm {

void SSOServiceExternalAuthState::invokeCallback(const Result<SSOIdentity::Ref>& outcome) {
    if (auto callback = std::exchange(signInCallback, nullptr)) mainQueue()->async([callback, outcome] { callback(outcome); });
}

NSError SSOService::errorForCancelWithDismissal(bool dismissed) {
    return SSOError::error(dismissed ? SSOErrorCode::CanceledWithDismissal : SSOErrorCode::CanceledWithoutDismissal);
}

bool SSOService::isSignInCancelledError(const NSError& error) { return SSOError::is(error, SSOErrorCode::CanceledWithDismissal); }

NSError SSOService::errorFromAuthAdvice(const SSOAuthAdvice& advice) {
    if (advice.error.empty()) return {};
    const NSError error = advice.error == "invalid_token"
                              ? SSOError::error(SSOErrorCode::InvalidCredentials, SSOStringID::ErrorAccountUnknownError)
                              : SSOError::unexpectedResponse();
    Dictionary userInfo = error.userInfo();
    userInfo.emplace("OAuth2ErrorCode", advice.error);
    if (!advice.errorDescription.empty()) userInfo.emplace("AuthAdviceErrorDescription", advice.errorDescription);
    if (advice.errorURI) userInfo.emplace("NSURL", advice.errorURI.absoluteString());
    return NSError(error.domain(), error.code(), std::move(userInfo));
}

void SSOService::reauthenticateIdentity(const SSOIdentity& identity, const UIDelegate& delegate, SignInCallback callback) {
    removeCachedAuthorizersForIdentity(identity);
    reauthenticateUser(identity.userEmail(), delegate, std::move(callback));
}

/// What all ways to the end of one sign-in share. They refer to it weakly, and the process holds it until then: else its delegate and it
/// would hold each other when the process ends first.
struct SSOService::RunningSignIn : NSObject {
    RunningSignIn(SSOService::UIDelegate delegate, SSOService::SignInCallback callback)
        : delegate(std::move(delegate)), callback(std::move(callback)) {}
    SSOService::UIDelegate delegate;  // null once it has ended
    SSOService::SignInCallback callback;

    void didMake() override { Process::current().hold(strong(this)); }
    bool hasEnded() const { return !delegate; }
    void finish(SSOService& service, const Result<SSOIdentity::Ref>& outcome) {
        const auto told = std::exchange(delegate, nullptr);
        const auto done = std::exchange(callback, nullptr);
        Process::current().letGo(this);
        if (!told || !done) return;
        told->serviceWillInvokeSignInCallback(service);
        done(outcome);
    }
};

void SSOService::signInWithUserEmail(const std::string& email, const UIDelegate& delegate, SignInCallback callback) {
    livesOn(mainQueue());
    if (const auto other = waitingForAdvice_.lock(); other && !other->hasEnded()) {
        // The delegate hears nothing: it may be showing the first sign-in.
        if (callback) mainQueue()->async([callback] { callback(errorForCancelWithDismissal(false)); });
        return;
    }
    const auto running = make<RunningSignIn>(delegate, std::move(callback));
    waitingForAdvice_ = running;
    RunningSignIn* const signIn = running.get();
    const SignInCallback finish =
        weakly(this, weakly(signIn, [=, this](const Result<SSOIdentity::Ref>& outcome) { signIn->finish(*this, outcome); }));
    const auto identity = make<SSOIdentityPrivate>(configuration);

    const auto pageFinished = [=, this](const Dictionary& userProfile, const BVKOAuth2Authentication::Ref& auth, const NSError& error) {
        if (signIn->hasEnded()) return;
        const bool wasClosed = error && error.domain() == kBVKOAuth2ErrorDomain && error.code() == BVKOAuth2ErrorWindowClosed;
        if (error) return finish(wasClosed ? errorForCancelWithDismissal(true) : error);
        if (auth) auth->setScope(legacyLoginScope());
        identity->setAuth(auth);
        const auto admitted = admitIdentity(identity, email);
        if (admitted) identity->saveServiceBits(Value(userProfile)["services"]);
        finish(admitted);
    };
    const SSOServiceSignInUIDelegate::ResultHandler handler = weakly(this, weakly(signIn, pageFinished));
    mainQueue()->async(weakly(this, [=, this] { delegate->willBeginSignInWithCallback(*this, handler); }));

    const auto follow = [=, this](const Result<SSOAuthAdvice>& advice) {
        waitingForAdvice_.reset();
        followAdvice(advice, email, signIn->delegate, finish);
    };
    identity->requestAuthAdviceReauthenticating(email, weakly(this, weakly(signIn, follow)));
}

void SSOService::followAdvice(const Result<SSOAuthAdvice>& advice, const std::string& email, const UIDelegate& delegate,
                              const SignInCallback& finish) {
    if (const NSError error = advice ? errorFromAuthAdvice(*advice) : advice.error()) {
        const std::string title =
            SSOResources::resources().stringForID(advice ? SSOStringID::ErrorServerError : SSOStringID::ErrorNetworkError);
        return delegate->showDialogWithTitle(*this, title, error, [finish] { finish(errorForCancelWithDismissal(false)); });
    }
    if (advice->adviceCode == SSOAuthAdvice::External) {
        if (externalAuthState_) finishExternalSignInWithError(errorForCancelWithDismissal(false));  // one that the user left in the browser
        externalAuthState_ = std::make_shared<SSOServiceExternalAuthState>(SSOServiceExternalAuthState{advice->verifier, email, finish});
    } else if (advice->adviceCode != SSOAuthAdvice::Embedded) {
        return finish(SSOError::unexpectedResponse("Received unexpected advice code."));
    }
    delegate->startSignInWithAuthAdvice(*this, *advice);
}

Result<SSOIdentity::Ref> SSOService::admitIdentity(const Listed& identity, const std::string& expectedEmail) {
    if (expectedEmail.empty() || SSOUtilities::isEmail(identity->userEmail(), expectedEmail)) return writeAndAuthorizeIdentity(identity);
    const std::string text = SSOResources::resources().stringForID(SSOStringID::ErrorMismatchedEmail);
    const Dictionary userInfo{{NSError::localizedDescriptionKey, format(text, identity->userEmail(), expectedEmail)}};
    return SSOError::error(SSOErrorCode::MismatchedEmail, userInfo);
}

// Back from the external browser

bool SSOService::handleExternalAuthOpenURL(const NSURL& url) {
    if (!configuration->enableSafariVC || !externalAuthState_) return false;
    if (!url.absoluteString().starts_with(configuration->callbackURLString())) return false;
    continueAuthenticationForURL(url, std::exchange(externalAuthState_, nullptr));
    return true;
}

void SSOService::continueAuthenticationForURL(const NSURL& url, const std::shared_ptr<SSOServiceExternalAuthState>& state) {
    const auto code = stringForKey(dictionaryWithResponseString(url.query()), "authorization_code");
    if (!code) {
        const std::string details = format("Unable to handle URL: %@", withoutSecrets(url.absoluteString()));
        return state->invokeCallback(SSOError::error(SSOErrorCode::UnexpectedResponse, SSOStringID::ErrorInternal, details));
    }
    if (state->verifier.empty()) {
        const std::string details = "Callback received while in incorrect state";
        return state->invokeCallback(SSOError::error(SSOErrorCode::IncorrectState, SSOStringID::ErrorInternal, details));
    }
    returnedAuthState_ = state;
    const auto identity = make<SSOIdentityPrivate>(configuration);
    identity->authenticateWithCode(*code, state->verifier, [self = strong(this), identity, state](const NSError& error) {
        if (!state->signInCallback) return;  // given up meanwhile
        if (error) return state->invokeCallback(error);
        state->invokeCallback(self->admitIdentity(identity, state->expectedEmail));
    });
}

bool SSOService::finishExternalSignInWithError(const NSError& error) {
    const auto waiting = std::exchange(externalAuthState_, nullptr);
    const auto state = waiting ? waiting : returnedAuthState_.lock();
    if (!state || !state->signInCallback) return false;
    state->invokeCallback(error ? error : errorForCancelWithDismissal(true));
    return true;
}

}  // namespace dulm
