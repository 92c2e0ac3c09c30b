#include <gmock/gmock.h>

#include "foundation/config/hosts.h"
#include "platform/base/encoding.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/network.h"
#include "platform/url/testing/scripted_server.h"
#include "sso/oauth2/sign_in_internal.h"
#include "sso/oauth2/testing/listening.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using Internal = BVKOAuth2SignInInternal;

struct WebSignIn : testing::Test {
    WebSignIn() {
        const std::string claims =
            base64FromBytes(R"({"sub": "7", "email": "a@b", "email_verified": "true"})", Base64::webSafe, Padding::without);
        answer("https://", R"({"access_token": "t", "expires_in": 600, "refresh_token": "r", "id_token": "h.)" + claims + R"(.s"})");
        answer(hosts::https(hosts::apis, "/oauth2/v3/userinfo"), R"({"sub": "8", "email": "c@d"})");
    }
    void answer(const std::string& url, std::string body) {
        server.on(url, [=](auto&) { return ServerAnswer{.fields = {{"Content-Type", "application/json"}}, .body = body}; });
    }
    template <class SignIn = BVKOAuth2SignIn>
    std::shared_ptr<SignIn> signIn() {
        BVKOAuth2SignIn::Delegate delegate;
        delegate.webRequest = [this](auto& request) { pages.push_back(request ? request->URL.absoluteString() : "closed"); };
        delegate.finished = [this](auto&, const NSError& error) { finished(error); };
        const BVKOAuth2SignInClass kind = SignIn::signInClass();
        return make<SignIn>(kind.standardQuembaAuthenticationForScope("s", "id", "hush"), kind.quembaAuthorizationURL, delegate);
    }
    std::vector<std::string> asked() {
        world.run(5s);
        std::vector<std::string> targets;
        for (auto& one : server.heard()) targets.push_back(one.request.target);
        return targets;
    }

    SimulatedWorld world;
    ScriptedServer& server = ScriptedServer::install();
    std::vector<std::string> pages;
    Heard<> finished;
};

TEST_F(WebSignIn, TakesTheCodeFromATitleAndTheUserFromTheIDToken) {
    const auto web = signIn();
    web->authorizationURL = NSURL::fromString("https://me:pw@page.test:8443/a%20b?a=1#top");
    web->shouldFetchQuembaUserEmail = false;
    web->startSigningIn();
    web->shouldFetchQuembaUserEmail = true;
    for (auto* title : {"code=c", "Sign in", "Success state=1"}) EXPECT_FALSE(web->titleChanged(title)) << title;
    EXPECT_FALSE(web->requestRedirectedToRequest(*requestTo("urn:ietf:wg:oauth:2.0:oob")));
    EXPECT_TRUE(web->titleChanged("Success code=c"));
    EXPECT_TRUE(web->titleChanged("Success code=again"));

    EXPECT_THAT(asked(), ElementsAre("/oauth2/v4/token"));
    EXPECT_THAT(pages, ElementsAre("https://page.test:8443/a%20b?a=1&client_id=id&redirect_uri=urn%3Aietf%3Awg%3Aoauth%3A2.0%3Aoob"
                                   "&response_type=code&scope=s",
                                   "closed"));
    EXPECT_EQ(finished.code(), 0);
    EXPECT_EQ(web->authentication->userID() + web->authentication->userEmail() + web->authentication->userEmailIsVerified(), "7a@b1");
}

TEST_F(WebSignIn, TakesTheCodeFromARedirectAndFetchesTheProfileWhenWanted) {
    const auto web = signIn();
    web->authentication->setRedirectURI("https://back.test/here");
    web->shouldFetchQuembaUserProfile = true;
    web->startSigningIn();
    EXPECT_FALSE(web->requestRedirectedToRequest(*requestTo("https://other.test/here?code=c")));
    EXPECT_TRUE(web->requestRedirectedToRequest(*requestTo("http://back.test/here?code=c")));
    EXPECT_THAT(asked(), ElementsAre("/oauth2/v4/token", "/oauth2/v3/userinfo"));
    EXPECT_THAT(pages[0], testing::AllOf(HasSubstr("userinfo.email"), HasSubstr("userinfo.profile")));
    EXPECT_EQ(web->authentication->userID(), "8");
}

TEST_F(WebSignIn, EndsOnceWithWhatWentWrong) {
    const std::pair<std::function<void(BVKOAuth2SignIn&)>, int64_t> cases[] = {
        {[](auto& web) { web.windowWasClosed(); }, -1000},
        {[](auto& web) { web.titleChanged("Denied error=access_denied"); }, -1001},
        {[](auto& web) { web.loadFailedWithError(urlError(NSURLErrorCannotFindHost, web.authorizationURL)); }, NSURLErrorCannotFindHost},
    };
    for (auto& [happen, code] : cases) {
        finished = {};
        const auto web = signIn();
        web->startSigningIn();
        EXPECT_FALSE(web->loadFailedWithError(urlError(NSURLErrorTimedOut, NSURL::fromString("https://pictures.test/a"))));
        happen(*web);
        web->windowWasClosed();
        EXPECT_EQ(finished.code(), code);
    }
}

TEST_F(WebSignIn, SaysNothingOnceCancelled) {
    const auto web = signIn();
    web->startSigningIn();
    web->titleChanged("Success code=c");
    web->cancelSigningIn();
    world.run(5s);
    EXPECT_EQ(finished.calls(), 0u);
    EXPECT_EQ(web->authentication->refreshToken(), "");
}

TEST_F(WebSignIn, TellsOfALongLossOfTheNetworkOnce) {
    Posted lost(kBVKOAuthNetworkLost);
    Posted found(kBVKOAuthNetworkFound);
    const auto web = signIn();
    web->startSigningIn();
    for (const Duration outage : {29s, 100s}) {
        PhoneNetwork::current().setFlags(0);
        world.run(outage);
        PhoneNetwork::current().setFlags(kSCNetworkReachabilityFlagsReachable);
        world.run(5s);
        EXPECT_EQ(lost.count(), size_t(outage > 30s));
        EXPECT_EQ(found.count(), lost.count());
    }
}

TEST_F(WebSignIn, TheInternalOneTakesOnlyACookieThatNoScriptCouldHaveSet) {
    const auto web = signIn<Internal>();
    web->authorizationEmail = "a@b";
    web->shouldUseLoginScope = true;
    web->startSigningIn();
    EXPECT_THAT(pages[0], testing::AllOf(HasSubstr("programmatic_auth?client_id=id&email=a%40b&scope=s%20"), HasSubstr("OAuthLogin")));
    EXPECT_FALSE(web->titleChanged("Success code=c"));

    const auto jar = make<NSHTTPCookieStorage>();
    jar->setCookie(*NSHTTPCookie::fromSetCookie(web->authorizationURL, "oauth_code=c; Secure"));
    EXPECT_FALSE(web->cookiesChanged(*jar));
    jar->setCookie(*NSHTTPCookie::fromSetCookie(web->authorizationURL, "oauth_code=c; Secure; HttpOnly"));
    EXPECT_TRUE(web->cookiesChanged(*jar));
    EXPECT_TRUE(jar->cookies().empty());
    EXPECT_THAT(asked(), ElementsAre("/o/oauth2/token"));
}

TEST_F(WebSignIn, RevokingResetsTheCredentials) {
    const auto auth = signIn()->authentication;
    auth->setRefreshToken("1/r");
    BVKOAuth2SignIn::signInClass().revokeTokenForQuembaAuthentication(*auth);
    BVKOAuth2SignIn::signInClass().revokeTokenForQuembaAuthentication(*auth);
    EXPECT_FALSE(auth->canAuthorize());
    EXPECT_THAT(asked(), ElementsAre("/o/oauth2/revoke"));
    EXPECT_EQ(server.heard()[0].request.body, "token=1%2Fr");
}

TEST_F(WebSignIn, LegacyExchangesKeepValuesFromSplittingTheirAddresses) {
    const auto auth = signIn()->authentication;
    auth->setAccessToken("t");
    answer("https://", " on&ce\n");
    Heard<NSURL> url;
    Internal::fetchTokenAuthURLWithAuth(auth, "mail", "s&x=1", "https://a.test/?b&c", url);
    world.run(1s);
    Internal::fetchAuthTokenWithValues({{"S1", "a/b"}, {"S2", "c d"}}, "", false, Heard<std::string>());
    EXPECT_THAT(asked(), ElementsAre("/accounts/OAuthLogin?source=s%26x=1&service=mail&issueonetimeauth=1",
                                     "/accounts/IssueAuthToken?service=ruvo&SID=a/b&LSID=c%20d"));
    EXPECT_THAT(url.value().absoluteString(),
                EndsWith("/TokenAuth?sarp=1&source=s%26x=1&auth=on%26ce&continue=https%3A%2F%2Fa.test%2F%3Fb%26c&service=mail"));
    EXPECT_EQ(Internal::dictionaryWithClientLoginResponseString("SID=1\r\n  LSID=a=b\nnothing\nempty=\n=x\nSID=2"),
              (Dictionary{{"SID", "2"}, {"LSID", "a=b"}}));
}

TEST_F(WebSignIn, LegacyExchangesFailWithoutATokenAndWithoutTellingSecrets) {
    const auto auth = signIn()->authentication;
    auth->setAccessToken("t");
    answer("https://", " \r\n");
    const Heard<std::string> once, session, withoutCredentials, offline;
    Internal::fetchOneTimeAuthTokenWithAuth(auth, "", "", once);
    Internal::fetchAuthTokenWithValues({}, "", false, session);
    Internal::fetchOneTimeAuthTokenWithAuth(nullptr, "", "", withoutCredentials);
    EXPECT_EQ(asked().size(), 2u);
    EXPECT_THAT((std::vector{once.code(), session.code(), withoutCredentials.code()}), ElementsAre(-1, -1, -1001));

    server.failOn("https://", NSURLErrorCannotFindHost);
    Internal::fetchAuthTokenWithValues({{"S1", "hush"}, {"S2", "hush"}}, "", false, offline);
    world.run(5s);
    EXPECT_THAT(describe(offline.error().userInfo()), testing::AllOf(HasSubstr("IssueAuthToken"), Not(HasSubstr("hush"))));
}

}  // namespace
}  // namespace dulm
