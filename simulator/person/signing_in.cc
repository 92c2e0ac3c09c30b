#include "simulator/person/signing_in.h"

#include "sso/web_sign_in.h"

namespace dulm {

void PersonSigningIn::showDialogWithTitle(SSOService&, const std::string& title, const NSError&, Job acknowledged) {
    dialogsSeen.push_back(title);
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

    const auto running = std::make_shared<std::weak_ptr<SSOBVKOAuth2SignIn>>();
    BVKOAuth2SignIn::Delegate delegate;
    delegate.webRequest = [self = strong(this), running](const std::shared_ptr<NSURLRequest>& request) {
        if (!request) return;
        self->pickAccountOn(request, [self, signIn = running->lock()](const NSError& error, auto&) {
            const bool hasEnded = error ? signIn->loadFailedWithError(error) : signIn->cookiesChanged(*self->cookies_);
            if (!hasEnded) signIn->windowWasClosed();
        });
    };
    delegate.finished = [handler = std::exchange(handler_, nullptr), running](auto& signedIn, auto& error) {
        handler(running->lock()->userProfile(), signedIn, error);
    };
    const auto signIn = make<SSOBVKOAuth2SignIn>(authentication, page, delegate);
    *running = signIn;
    signIn->shouldUseLoginScope = true;
    signIn->beginSignIn();
    signIn->startSigningIn();
}

void PersonSigningIn::useExternalBrowser(SSOService& service, const NSURL& page) {
    pickAccountOn(make<NSMutableURLRequest>(page), [service = strong(&service)](auto&, const NSURL& back) {
        if (!service->handleExternalAuthOpenURL(back))
            service->finishExternalSignInWithError(SSOService::errorForCancelWithDismissal(true));
    });
}

std::shared_ptr<BVKSessionFetcher> PersonSigningIn::fetcherOfBrowser(const std::shared_ptr<NSURLRequest>& request) const {
    const auto fetcher = BVKSessionFetcher::fetcherWithRequest(request);
    fetcher->setCookieStorage(cookies_);
    fetcher->setWillRedirectBlock([](auto&, auto&, auto& follow) { follow(nullptr); });
    return fetcher;
}

/// Empty when the page has no link with that text.
static std::string targetOfLink(const std::string& html, const std::string& text) {
    const size_t end = html.find("\">" + text + "</a>");
    if (end == std::string::npos) return "";
    const size_t begin = html.rfind('"', end - 1) + 1;
    return replaceAll(html.substr(begin, end - begin), "&amp;", "&");
}

void PersonSigningIn::pickAccountOn(const std::shared_ptr<NSURLRequest>& page, PageCallback done) {
    fetcherOfBrowser(page)->beginFetchWithCompletionHandler([self = strong(this), page, done](auto& html, auto& error) {
        const std::string link = targetOfLink(html.value_or(Data()).string(), self->email_);
        if (error || link.empty()) return done(error, {});
        const auto fetcher = self->fetcherOfBrowser(make<NSMutableURLRequest>(page->URL.resolve(link)));
        fetcher->beginFetchWithCompletionHandler([ended = fetcher.get(), done](auto&, auto& linkError) {
            done(linkError, NSURL::fromString(ended->responseHeaders().value("Location").value_or("")));
        });
    });
}

}  // namespace dulm
