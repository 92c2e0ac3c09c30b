/*
 * Checks how form fields are encoded, and how a BVKOAuth2Authentication gets, renews, uses and
 * stores its tokens, against a scripted token server in simulated time. The fixture starts with a
 * refresh token but no access token. Tests of a refresh queue their requests first, then run the
 * world, and after that read what the handlers heard and which header the requests carry. Where
 * the token in hand settles the matter, no run is needed.
 */
#include "sso/oauth2/authentication.h"

#include <gmock/gmock.h>

#include "platform/dispatch/testing/world.h"
#include "platform/url/testing/scripted_server.h"
#include "sso/oauth2/form.h"
#include "sso/oauth2/testing/listening.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

constexpr const char* tokenURL = "https://tokens.test/token";

struct OAuth2 : testing::Test {
    OAuth2() {
        auth->setRefreshToken("1/r");
        answer(200, R"({"access_token": "fresh", "expires_in": "3600"})");
    }
    // The delay of one second leaves a gap in which further requests can join a refresh or be
    // stopped. The lambda copies its arguments because it runs long after this call has returned.
    void answer(int status, std::string body, std::string type = "application/json") {
        server.on(tokenURL, [=](auto&) {
            return ServerAnswer{.status = status, .fields = {{"Content-Type", type}}, .body = body, .delay = 1s};
        });
    }
    // Callers read the returned Heard after the world has run, so its copies must share what the
    // handler was told.
    Heard<> authorize(const std::shared_ptr<NSMutableURLRequest>& request) {
        Heard<> heard;
        auth->authorizeRequest(request, heard);
        return heard;
    }

    // Five seconds outlast the server's one, so the code returned is the outcome of the refresh
    // and not a state halfway.
    int64_t refreshed() {
        auth->primeForRefresh();
        const auto heard = authorize(requestTo());
        world.run(5s);
        return heard.code();
    }

    // Members are built in this order and destroyed in reverse, so the authentication comes after
    // the world and the server and goes before them.
    SimulatedWorld world;
    ScriptedServer& server = ScriptedServer::install();
    BVKOAuth2Authentication::Ref auth =
        BVKOAuth2Authentication::authenticationWithServiceProvider("Quemba", NSURL::fromString(tokenURL), "back:here", "client", "hush");
};

TEST(OAuth2Form, EncodesAndDecodes) {
    // Sorting without regard to case gives A, b, C; by bytes, "b" would come last.
    EXPECT_EQ(encodedQueryParametersForDictionary({{"b", "x y"}, {"A", "1&2"}, {"C", "é~+"}}), "A=1%262&b=x%20y&C=%C3%A9~%2B");
    // The first "=" splits a pair, so the value of "c" keeps its own. "%4" lacks a digit, "%ff"
    // isn't UTF-8 and the last "%" has nothing behind it: those pairs vanish and the others stay.
    EXPECT_EQ(dictionaryWithResponseString("a=1+1&b&c=x%3Dy=&bad=%4&worse=%ff&%"), (Dictionary{{"a", "1+1"}, {"b", ""}, {"c", "x=y="}}));
    EXPECT_EQ(escapedWhereNeeded("1/a-b_c.d*e=:@"), "1/a-b_c.d*e=:@");
    EXPECT_EQ(escapedWhereNeeded("a&b#c+d%e f\né"), "a%26b%23c%2Bd%25e%20f%0A%C3%A9");
}

TEST_F(OAuth2, RefreshesOnlyWithLessThanAMinuteLeft) {
    // No time passes here, so 61 seconds are just over the limit of a minute and 59 just under it.
    // A token already past its end or without a stated lifetime is due as well.
    auth->setKeysForResponseString("access_token=old&expires_in=61");
    EXPECT_FALSE(auth->shouldRefreshAccessToken());
    for (auto* reply : {"access_token=old&expires_in=59", "access_token=old&expires_in=-5", "access_token=old"}) {
        auth->setKeysForResponseString(reply);
        EXPECT_TRUE(auth->shouldRefreshAccessToken()) << reply;
    }
    // With no refresh token there is nothing to renew with, so a refresh isn't due however old the
    // access token is.
    auth->setRefreshToken("");
    EXPECT_FALSE(auth->shouldRefreshAccessToken());
}

TEST_F(OAuth2, ManyRequestsWaitForOneRefreshAndAreSignedInOrder) {
    Posted refreshed(kBVKOAuth2AccessTokenRefreshed);
    std::vector<std::string> signedRequests;
    for (int i = 0; i < 3; ++i) {
        const auto request = requestTo();
        // The handler runs only during the world's run below, so it holds the index and the
        // request by value; the vector outlives that run.
        auth->authorizeRequest(request, [&, i, request](auto&) { signedRequests.push_back(format("%d %@", i, signatureOf(request))); });
        EXPECT_TRUE(auth->isAuthorizingRequest(request));
    }
    world.run(5s);
    EXPECT_THAT(signedRequests, ElementsAre("0 Bearer fresh", "1 Bearer fresh", "2 Bearer fresh"));
    ASSERT_EQ(server.heard().size(), 1u);
    EXPECT_EQ(server.heard()[0].request.method, "POST");
    EXPECT_EQ(server.heard()[0].request.body, "client_id=client&client_secret=hush&grant_type=refresh_token&refresh_token=1%2Fr");
    // The reply arrives after one second and the run lasts five, so four of the 3600 seconds are
    // gone.
    EXPECT_NEAR(auth->expirationDate()->sinceNow(), 3596, 1);
    EXPECT_EQ(refreshed.count(), 1u);
}

TEST_F(OAuth2, ACodeIsTradedWithTheAddedFields) {
    auth->setRefreshToken("");
    auth->setCode("c");
    auth->setAdditionalTokenRequestParameters({{"x", "all"}, {"y", "all"}});
    auth->setAdditionalGrantTypeRequestParameters(
        {{"authorization_code", Dictionary{{"y", "code"}}}, {"refresh_token", Dictionary{{"z", "no"}}}});
    answer(200, "access_token=a&refresh_token=new", "application/x-www-form-urlencoded; charset=utf-8");
    Posted changed(kBVKOAuth2RefreshTokenChanged);
    authorize(requestTo());
    world.run(5s);
    // The fields for this grant type win over the general ones, so "y" is "code" while "x" stays
    // "all". "z" belongs to the other grant type and isn't sent.
    EXPECT_EQ(server.heard()[0].request.body,
              "client_id=client&client_secret=hush&code=c&grant_type=authorization_code&redirect_uri=back%3Ahere&x=all&y=code");
    // The same refresh token a second time is no change. The count of one comes from the server's
    // reply alone, as the listener was set up after the token had been emptied.
    auth->setKeysForResponseString("refresh_token=new");
    EXPECT_EQ(changed.count(), 1u);
}

TEST_F(OAuth2, SignsOnlyWhatIsSafe) {
    auth->setKeysForResponseString("access_token=t&expires_in=600");
    // Of these, only plain http is refused, with BVKOAuth2ErrorUnauthorizableRequest. The scheme
    // is compared without regard to case, and an address without a scheme is signed.
    const std::pair<const char*, int64_t> cases[] = {{"http://a.test/", -1004}, {"HTTPS://a.test/", 0}, {"file:///a", 0}, {"", 0}};
    for (auto& [url, code] : cases) {
        const auto request = requestTo(url);
        // The code is read without a run: 600 seconds are left, so no refresh is needed and the
        // handler is called before authorizeRequest returns.
        EXPECT_EQ(authorize(request).code(), code) << url;
        EXPECT_EQ(signatureOf(request), code ? "" : "Bearer t") << url;
    }
    auth->setShouldAuthorizeAllRequests(true);
    EXPECT_TRUE(auth->authorizeRequest(requestTo("http://a.test/")));
    // After a reset there is neither an access token nor anything to get one with, so the failure
    // comes at once, too.
    auth->reset();
    EXPECT_EQ(authorize(requestTo()).code(), -1001);
}

TEST_F(OAuth2, ARefusedRefreshFailsThoseWhoWaitUnlessATokenIsLeft) {
    answer(400, R"({"error": "invalid_grant"})");
    Posted failed(kBVKOAuth2AccessTokenRefreshFailed);
    const auto first = authorize(requestTo());
    world.run(5s);
    EXPECT_EQ(oauthErrorOf(first.error()), "invalid_grant");
    EXPECT_EQ(failed.last("error"), "invalid_grant");

    // No expiry date is set, so this token may still be good and the request goes out with it in
    // spite of the server's refusal.
    auth->setAccessToken("old");
    const auto request = requestTo();
    const auto second = authorize(request);
    world.run(5s);
    EXPECT_EQ(second.code(), 0);
    EXPECT_EQ(signatureOf(request), "Bearer old");

    // One second past its end the token no longer counts as a fallback, and the server's refusal
    // reaches the handler.
    auth->setExpirationDate(Date::now() - 1);
    const auto third = authorize(requestTo());
    world.run(5s);
    EXPECT_EQ(oauthErrorOf(third.error()), "invalid_grant") << "nobody takes the old one any more";
}

TEST_F(OAuth2, AReplyWithoutTokensChangesNothing) {
    auth->setKeysForResponseString("access_token=old&expires_in=100");
    // Of 100 seconds 50 are left, which is under a minute, so a refresh is due and must still be
    // due after the two useless replies. The null must not wipe out "1/r".
    world.run(50s);
    auth->setKeysForResponseString("<html>Welcome to our hotel</html>");
    auth->setKeysForResponseJSONData(Data(R"({"refresh_token": null})"));
    EXPECT_TRUE(auth->shouldRefreshAccessToken());
    EXPECT_EQ(auth->refreshToken(), "1/r");
}

TEST_F(OAuth2, OnlyTokensComeFromTheirServerAndOnlyInItsFormats) {
    auth->setUserEmail("ada@quemba.test");
    auth->setUserID("7");
    const std::string before = auth->persistenceResponseString();
    const std::string form = "access_token=a&refresh_token=1/s&scope=x&email=b&userID=8&serviceProvider=c";
    // The body is the same well-formed one that is accepted further down, so the content type
    // alone decides here.
    for (auto* type : {"text/html", "text/plain", ""}) {
        answer(200, form, type);
        EXPECT_EQ(refreshed(), -1001) << type;
        EXPECT_EQ(auth->persistenceResponseString(), before) << type;
    }
    answer(200, form, "application/x-www-form-urlencoded");
    EXPECT_EQ(refreshed(), 0);
    // The refresh token and the scope come from the reply; email, userID and serviceProvider keep
    // the values they had before it.
    EXPECT_EQ(auth->persistenceResponseString(), "email=ada%40quemba.test&refresh_token=1%2Fs&scope=x&serviceProvider=Quemba&userID=7");
    answer(200, R"({"access_token": "b", "email": "b", "userID": 8, "serviceProvider": "c"})");
    EXPECT_EQ(refreshed(), 0);
    EXPECT_EQ(auth->userEmail() + auth->userID() + auth->serviceProvider(), "ada@quemba.test7Quemba");
}

TEST_F(OAuth2, ALateRefusalKeepsTheNewerToken) {
    auth->setKeysForResponseString("access_token=old&expires_in=600");
    const auto first = requestTo(), second = requestTo();
    authorize(first);
    authorize(second);
    // Both requests carry "old", which is still the current token, so this refusal discards it and
    // the next authorization has to fetch "fresh".
    EXPECT_TRUE(auth->replaceRefused(first));
    authorize(first);
    world.run(5s);
    // This request was signed with "old", so its refusal says nothing against "fresh". True means
    // that another try is worthwhile.
    EXPECT_TRUE(auth->replaceRefused(second));
    EXPECT_EQ(auth->accessToken(), "fresh");
    // By now the first request carries "fresh" itself, so this refusal does hit the current token.
    EXPECT_TRUE(auth->replaceRefused(first));
    EXPECT_EQ(auth->accessToken(), "");
}

TEST_F(OAuth2, TheRefreshStopsWithItsLastRequest) {
    const auto first = requestTo();
    const auto second = requestTo();
    const Heard<> heard[] = {authorize(first), authorize(second)};
    // The second request still waits, so the fetch goes on; once that one is stopped too, no token
    // arrives and neither handler is called.
    auth->stopAuthorizationForRequest(first);
    EXPECT_TRUE(auth->refreshFetcher());
    auth->stopAuthorizationForRequest(second);
    world.run(5s);
    EXPECT_EQ(heard[0].calls() + heard[1].calls(), 0u);
    EXPECT_EQ(auth->accessToken(), "");

    // A stopped request leaves nothing behind that would block it: the same one can be authorized
    // again and starts a new refresh.
    const auto later = authorize(first);
    world.run(5s);
    EXPECT_EQ(later.code(), 0);
}

TEST_F(OAuth2, IsStoredWithoutItsAccessTokenAndDescribedWithoutAnySecret) {
    auth->setKeysForResponseString("access_token=AAA&code=CCC&email=a%40b&userID=7&isVerified=1&scope=s");
    EXPECT_EQ(auth->persistenceResponseString(), "email=a%40b&isVerified=1&refresh_token=1%2Fr&scope=s&serviceProvider=Quemba&userID=7");
    EXPECT_THAT(auth->description(), HasSubstr(R"({accessToken="_snip_", refreshToken="_snip_", code="_snip_"})"));
    EXPECT_THAT(auth->description(), Not(HasSubstr("1/r")));
}

}  // namespace
}  // namespace dulm
