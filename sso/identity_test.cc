#include <gmock/gmock.h>

#include "platform/system/device.h"
#include "platform/system/system_log.h"
#include "sso/error.h"
#include "sso/oauth2/form.h"
#include "sso/testing/sso_world.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Key;
using testing::Not;

constexpr const char* issueToken = "/oauth2/v2/IssueToken";

struct Identity : testing::Test, SSOWorld {
    Heard<SSOAccessToken> askForToken() {
        Heard<SSOAccessToken> heard;
        ada->requestAccessTokenForScopes({"https://s.test/a", "b"}, heard);
        phone->run(1h, [&] { return heard.calls() > 0; });
        return heard;
    }
    static Value item(const std::string& account, const std::string& name) {
        Value found;
        SSOKeychain::secItemCopyMatching(SSOKeychain::queryMatchingID(account, name), &found);
        return found;
    }
    const SSOIdentityPrivate::Ref ada = signIn();
};

TEST(SSOUtilities, ComparesAddressesAndHashesUserIDs) {
    const std::string consumer = std::string("@") + hosts::consumerMailDomains[0];
    const std::tuple<std::string, std::string, bool> cases[] = {
        {"A.da" + consumer, "ad.a" + consumer, true},
        {"ada", "A.da" + consumer, true},
        {"Ada@x.test", "ada@X.test", true},
        {"a.da@x.test", "ada@x.test", false},
        {"ada", "ada@x.test", false},
        {"", "", false},
        {consumer, "." + consumer, false},
    };
    for (auto& [a, b, same] : cases) EXPECT_EQ(SSOUtilities::isEmail(a, b), same) << a << " " << b;
    EXPECT_EQ(SSOUtilities::hashedString("12345"), "QqHsFE8oIuNoP-fwSTyatg");  // as another program computes it
    EXPECT_THAT(SSOUtilities::arrayWithScopes({{"b", "", "a"}, {"a", "c"}}), ElementsAre("b", "a", "c"));
}

TEST(SSOErrors, TellWhatCanBeDone) {
    auto status = [](int code, const char* word = "") {
        return NSError(BVKSessionFetcherStatusDomain, code, {{"json", Dictionary{{"error", word}}}});
    };
    const std::pair<NSError, int> cases[] = {
        {status(401), 1},
        {status(403), 1},
        {status(400, "invalid_grant"), 1},
        {status(400, "other"), 0},
        {status(500), 2},
        {status(503), 0},
        {NSError(kSSOErrorDomain, -202), 1},
        {NSError(kSSOErrorDomain, -204), 3},
        {NSError(kSSOErrorDomain, -212), 3},
        {NSError(kSSOErrorDomain, -208), 2},
        {urlError(NSURLErrorTimedOut), 2},
        {NSError("other", -204), 0},
    };
    for (auto& [error, category] : cases) EXPECT_EQ(SSOError::errorCategoryForError(error), category) << error.description();
}

TEST(SSOResources, HasEveryTextAndPicture) {
    SimulatedWorld world;
    SSOResources& resources = SSOResources::resources();
    for (int id = 0; id <= 54; ++id) EXPECT_THAT(resources.stringForID(SSOStringID(id)), Not(HasSubstr("SSOAuth")));
    EXPECT_THROW(resources.stringForID(SSOStringID(55)), NSException);
    ASSERT_TRUE(resources.checkImage() && resources.closeImage() && resources.dropDownImage() && resources.defaultAvatar());

    const auto icon = resources.defaultAvatar()->imageScaledToSize({24, 24}, 2);
    const auto square = SSOResources::iconInSquareFromIcon(*icon)->bitmap();
    EXPECT_THAT((std::vector{square->at(15, 40) >> 24, square->at(17, 40) >> 24, square->at(64, 40) >> 24}), ElementsAre(0, 255, 0));

    resources.setBundleName("Missing");
    EXPECT_EQ(resources.stringForID(SSOStringID::ErrorKeychain), "SSOAuthErrorKeychain");
    EXPECT_FALSE(resources.checkImage());
}

TEST_F(Identity, AsksForATokenWithItsLoginToken) {
    service->configuration->enableMDM = true;
    EXPECT_EQ(askForToken().code(), 0);
    const ServerRequest sent = requestsFor(issueToken).back();
    EXPECT_EQ(sent.fields.value("Authorization"), "Bearer " + ada->auth()->accessToken());
    EXPECT_THAT(*sent.fields.value("User-Agent"), HasSubstr("com.quemba.dulm eVK/1.0 "));
    EXPECT_EQ(sent.body, "app_id=com.quemba.dulm&client_id=12-app.apps.test&device_id=" + UIDevice::current().identifierForVendor +
                             "&hl=en&lib_ver=1.0&passcode_present=YES&response_type=token&scope=https%3A%2F%2Fs.test%2Fa%20b");
}

TEST_F(Identity, TokensExpireALittleEarly) {
    const std::pair<const char*, double> cases[] = {{R"(, "expiresIn": 3600)", 3300}, {R"(, "expiresIn": "1000")", 900}, {"", 3240}};
    for (auto& [lifetime, seconds] : cases) {
        answer(issueToken, format(R"({"token": "t"%@})", lifetime));
        EXPECT_NEAR(askForToken().value().expirationDate.sinceNow(), seconds, 0.1);
    }
}

TEST_F(Identity, RepliesThatAreNoGoodAreErrorsWithoutSecrets) {
    for (auto* reply : {"", "[]", "{", R"({"token": ""})", R"({"id_token": "hush"})"}) {
        answer(issueToken, reply);
        const auto heard = askForToken();
        EXPECT_EQ(heard.code(), -206) << reply;
        EXPECT_THAT(describe(heard.error().userInfo()), Not(HasSubstr("hush")));
    }
    network->on(hosts::https(hosts::accounts), [](auto&) { return services::textAnswer(200, "SID=1\n"); });
    const Heard<std::string> serviceToken;
    ada->requestTokenForService("mail", serviceToken);
    run();
    EXPECT_EQ(serviceToken.code(), -206);
}

TEST_F(Identity, GetsCodesServiceTokensAndAddressesThatSignIn) {
    const Heard<SSOAuthorizationCode> own, foreign;
    const Heard<std::string> token;
    const Heard<NSURL> url;
    service->requestAuthorizationCodeWithIdentity(ada, {"a", "b"}, "server", "", {}, own);
    run();
    EXPECT_EQ(requestsFor(issueToken).back().body,
              "app_id=com.quemba.dulm&audience=server&client_id=12-app.apps.test&hl=en&response_type=code&scope=a%20b");
    service->requestAuthorizationCodeWithIdentityForClient(ada, "c", "other", "other.app", {}, foreign);
    service->requestServiceTokenWithIdentity(ada, "mail", token);
    run();
    service->requestTokenAuthURLForIdentity(ada, NSURL::fromString("https://a.test/"), "", "", url);
    run();
    EXPECT_THAT((std::vector{own.code(), foreign.code(), token.code()}), testing::Each(0));
    EXPECT_THAT(requestsFor("OAuthLogin?").back().target, HasSubstr("service=ruvo"));
    EXPECT_THAT(dictionaryWithResponseString(url.value().query()), ElementsAre(Key("auth"), Key("continue"), Key("sarp"), Key("source")));
}

TEST_F(Identity, ItsAuthoriserAsksOnceForAllWhoWait) {
    const auto authorizer = service->authorizationForIdentity(ada, {"a", "b"});
    EXPECT_EQ(authorizer, service->authorizationForIdentity(ada, {"b", "a"}));
    EXPECT_NE(authorizer, service->authorizationForIdentity(ada, {"a"}));
    run();
    const int64_t before = count("issuedTokens");
    const std::vector requests{requestTo(), requestTo(), requestTo(), requestTo("HTTPS://a.test/")};
    const Heard<> heard[4];
    for (size_t i = 0; i < requests.size(); ++i) authorizer->authorizeRequest(requests[i], heard[i]);
    authorizer->stopAuthorizationForRequest(requests[1]);
    EXPECT_EQ(heard[3].code(), -208);
    run();
    EXPECT_EQ(count("issuedTokens"), before + 1);
    EXPECT_THAT((std::vector{heard[0].calls(), heard[1].calls(), heard[2].calls()}), ElementsAre(1, 0, 1));
    EXPECT_EQ(signatureOf(requests[2]), "Bearer " + authorizer->accessToken());
    EXPECT_EQ(signatureOf(requests[1]) + signatureOf(requests[3]), "");

    for (const auto& [wait, issued] : {std::pair(3290s, 1), std::pair(10s, 2)}) {
        run(wait);
        authorizer->authorizeRequest(requestTo(), nullptr);
        run(1s);
        EXPECT_EQ(count("issuedTokens"), before + issued);
    }
}

TEST_F(Identity, IsStoredAsOtherApplicationsReadIt) {
    const Value stored = item(ada->userID(), "com.quemba.common.SSO");
    EXPECT_EQ(stored[kSecAttrAccessGroup], "DULM.com.quemba.common.SSO");
    EXPECT_EQ(stored[kSecAttrAccessible], kSecAttrAccessibleAfterFirstUnlockThisDeviceOnly);
    EXPECT_EQ(fromValue<Data>(stored[kSecValueData]).string(), "refreshToken=" + encodedOAuthValueForString(ada->refreshToken()) +
                                                                   "&userEmail=" + encodedOAuthValueForString(ada->userEmail()) +
                                                                   "&userID=" + ada->userID());
    EXPECT_FALSE(item(ada->userID(), "com.quemba.sso.optional.1.accessToken").isNull());
    EXPECT_EQ(ada->identityPropertyForKey("mail"), true);
    EXPECT_EQ(ada->identityPropertyForKey("video"), false);
    EXPECT_EQ(ada->hash(), 10472900u);

    auto restored = [&] { return make<SSOIdentityPrivate>(ada->configuration, stored); };
    EXPECT_TRUE(restored()->isEqual(*ada));
    EXPECT_EQ(restored()->auth()->accessToken(), ada->auth()->accessToken());
    run(2h);
    EXPECT_EQ(restored()->auth()->accessToken(), "");
    EXPECT_EQ(SSOKeychain::writeIdentity(*make<SSOIdentityPrivate>(ada->configuration)).error().code(), -201);
}

TEST_F(Identity, OldItemsAreMovedToTheLibrarysAccessibilityAndNeverLogged) {
    for (auto* account : {"9", "nobody"}) {
        Dictionary old = *SSOKeychain::deleteQueryMatchingID(account, "com.quemba.common.SSO");
        old.emplace(kSecValueData, Data(account == std::string("9") ? "refreshToken=hush&userID=9" : "hush"));
        ASSERT_EQ(SecItemAdd(old), errSecSuccess);
    }
    NSFileManager::defaultManager().setWriteFault([](auto&) { return ENOSPC; });
    const auto identities = *SSOKeychain::identitiesForConfiguration(ada->configuration);
    EXPECT_THAT(identities, ElementsAre(Key(ada->userID()), Key("9")));
    EXPECT_FALSE(identities.at("9")->hasValidAuth());
    EXPECT_THAT(SystemLog::system().lines().back().message, HasSubstr("Error updating keychain"));
    for (auto& line : SystemLog::system().lines()) EXPECT_THAT(line.message, Not(testing::ContainsRegex("hush|68757368")));

    NSFileManager::defaultManager().setWriteFault(nullptr);
    EXPECT_THAT(anotherService()->identities(), ElementsAre(Key(ada->userID())));
    EXPECT_EQ(item("9", "com.quemba.common.SSO")[kSecAttrAccessible], kSecAttrAccessibleAfterFirstUnlockThisDeviceOnly);
}

TEST_F(Identity, TheDeviceIdentifierLastsAsLongAsAnyIdentity) {
    const std::string first = SSOService::deviceIdentifier();
    UIDevice::current().identifierForVendor = "00000000-0000-0000-0000-000000000000";
    const auto ben = signIn(services::secondUser());
    ASSERT_TRUE(SSOKeychain::removeIdentity(*ada));
    EXPECT_EQ(SSOService::deviceIdentifier(), first);
    ASSERT_TRUE(SSOKeychain::removeIdentity(*ben));
    const std::string second = SSOService::deviceIdentifier();
    EXPECT_THAT(second, Not(testing::AnyOf(first, UIDevice::current().identifierForVendor)));

    allowComplaint("keychain");
    Keychain::keychain().folder = "/dev/null/locked";
    EXPECT_EQ(SSOService::deviceIdentifier(), second);
}

}  // namespace
}  // namespace dulm
