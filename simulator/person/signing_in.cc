/*
 * Plays a person who signs in, with page fetches in place of screens. The advice selects an
 * embedded or an external sign-in, and both hand their first page to goThroughPages, which fetches
 * it, lets fillIn answer its form, posts the answers and repeats until there is nothing left to
 * answer. The cookies and the note that the address was given last across these fetches, so one
 * object fits one sign-in.
 */
#include "simulator/person/signing_in.h"

#include "foundation/categories/url_arguments.h"
#include "simulator/services/users.h"
#include "sso/web_sign_in.h"

namespace dulm {

std::vector<SignInStep> signInSteps(const std::string& email) {
    // An empty text means a tap without typing. "Next" comes twice, since the address and the
    // password have a page each.
    return {{"Email address", email}, {"Next", ""}, {"Password", services::everybodysPassword}, {"Next", ""}, {"Allow", ""}};
}

void PersonSigningIn::showDialogWithTitle(SSOService&, const std::string& title, const NSError&, Job acknowledged) {
    dialogsSeen.push_back(title);
    // Queued and not called directly, so the service gets out of this call before its own
    // continuation runs.
    mainQueue()->async(std::move(acknowledged));
}

void PersonSigningIn::startSignInWithAuthAdvice(SSOService& service, const SSOAuthAdvice& advice) {
    if (advice.adviceCode == SSOAuthAdvice::External)
        useExternalBrowser(service, advice.URI);
    else
        useEmbeddedPage(service, advice.URI);
}

void PersonSigningIn::useEmbeddedPage(SSOService& service, const NSURL& page) {
    const SSOConfiguration& configuration = *service.configuration;
    const auto authentication = SSOBVKOAuth2SignIn::signInClass().standardQuembaAuthenticationForScope("", configuration.libraryClientID(),
                                                                                                       configuration.libraryClientSecret());
    authentication->setFetcherService(configuration.fetcherService);

    // The delegate is needed to build the sign-in, so its callbacks can't capture it yet; they
    // share this slot, which is filled afterwards. It is weak because the sign-in holds the
    // callbacks.
    const auto running = std::make_shared<std::weak_ptr<SSOBVKOAuth2SignIn>>();
    BVKOAuth2SignIn::Delegate delegate;
    delegate.webRequest = [self = strong(this), running](const std::shared_ptr<NSURLRequest>& request) {
        if (!request) return;
        // Locked now, so the sign-in stays alive until the last page has arrived.
        self->goThroughPages(request, [self, signIn = running->lock()](const NSError& error, auto&) {
            const bool hasEnded = error ? signIn->loadFailedWithError(error) : signIn->cookiesChanged(*self->cookies_);
            // Pages that end without the awaited cookie, as for an unknown address, count as a
            // closed window.
            if (!hasEnded) signIn->windowWasClosed();
        });
    };
    // Takes the handler out of the member, so clearing the member later doesn't touch this one.
    delegate.finished = [handler = std::exchange(handler_, nullptr), running](auto& signedIn, auto& error) {
        handler(running->lock()->userProfile(), signedIn, error);
    };
    const auto signIn = make<SSOBVKOAuth2SignIn>(authentication, page, delegate);
    *running = signIn;
    // The scope and the slot are set before the sign-in begins, since its callbacks read the slot.
    signIn->shouldUseLoginScope = true;
    signIn->beginSignIn();
    signIn->startSigningIn();
}

void PersonSigningIn::useExternalBrowser(SSOService& service, const NSURL& page) {
    goThroughPages(make<NSMutableURLRequest>(page), [service = strong(&service)](auto&, const NSURL& back) {
        // Without a redirect the address is empty; one that the service doesn't accept ends the
        // sign-in as cancelled.
        if (!service->handleExternalAuthOpenURL(back))
            service->finishExternalSignInWithError(SSOService::errorForCancelWithDismissal(true));
    });
}

/// Of the hidden field; empty when the page has none of that name.
static std::string valueOfHiddenField(const std::string& html, const std::string& name) {
    // Matches the exact markup and attribute order that the accounts service writes.
    const std::string before = "<input type=\"hidden\" name=\"" + name + "\" value=\"";
    const size_t field = html.find(before);
    if (field == std::string::npos) return "";
    const size_t value = field + before.size();
    return html.substr(value, html.find('"', value) - value);
}

/// None when there is no form, or when the page doesn't know the person.
std::optional<Dictionary> PersonSigningIn::fillIn(const std::string& html) {
    // Asked first, because the password page also carries the address in a hidden "email" field.
    if (html.find("name=\"password\"") != std::string::npos)
        return Dictionary{{"email", email_}, {"password", services::everybodysPassword}};
    if (const std::string proof = valueOfHiddenField(html, "proof"); !proof.empty())
        return Dictionary{{"proof", proof}, {"answer", "Allow"}};
    if (html.find("name=\"email\"") == std::string::npos || std::exchange(hasSaidWho_, true)) return {};
    return Dictionary{{"email", email_}};
}

void PersonSigningIn::goThroughPages(const std::shared_ptr<NSURLRequest>& page, PageCallback done) {
    const auto fetcher = BVKSessionFetcher::fetcherWithRequest(page);
    fetcher->setCookieStorage(cookies_);
    // Redirects aren't followed, so the Location header of the answer can be read below.
    fetcher->setWillRedirectBlock([](auto&, auto&, auto& follow) { follow(nullptr); });
    // A plain pointer to the fetcher, since an owning one would make the fetcher hold itself
    // through its handler.
    fetcher->beginFetchWithCompletionHandler([self = strong(this), page, ended = fetcher.get(), done](auto& html, auto& error) {
        const auto answers = error ? std::nullopt : self->fillIn(html.value_or(Data()).string());
        if (!answers) return done(error, NSURL::fromString(ended->responseHeaders().value("Location").value_or("")));
        // Posts to the page's own address, whose query carries the client and the scope on. A
        // known person takes four fetches: one GET, then posts of address, password and consent.
        const auto next = make<NSMutableURLRequest>(page->URL);
        next->HTTPMethod = "POST";
        next->setValue("application/x-www-form-urlencoded", "Content-Type");
        next->HTTPBody = Data(bvk_httpArgumentsString(*answers));
        self->goThroughPages(next, done);
    });
}

}  // namespace dulm
