#include <gmock/gmock.h>

#include <filesystem>

#include "fetcher/session/session_fetcher_log.h"
#include "platform/base/encoding.h"
#include "platform/system/device.h"
#include "sso/error.h"
#include "sso/oauth2/form.h"
#include "sso/testing/sso_world.h"

namespace dulm {
namespace {

using services::sampleUser;
using services::secondUser;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Key;
using testing::Not;
using testing::SizeIs;

struct SignInService : testing::Test, SSOWorld {
    Heard<SSOIdentity::Ref> beginSignIn(const std::shared_ptr<PersonSigningIn>& person, const std::string& expectedEmail = "") {
        Heard<SSOIdentity::Ref> heard;
        service->signInWithUserEmail(expectedEmail, person, heard);
        return heard;
    }
    Heard<> forget(const SSOIdentity::Ref& identity) {
        Heard<> heard;
        service->forgetIdentity(identity, heard);
        return heard;
    }
    Heard<> authorize(const SSOIdentity::Ref& identity) {
        Heard<> heard;
        service->authorizationForIdentity(identity, {"s"})->authorizeRequest(requestTo(), heard);
        run();
        return heard;
    }
    /// The accounts service gives another refresh token, and takes the old one no longer.
    void replaceRefreshToken(const SSOIdentityPrivate::Ref& identity) {
        const Dictionary reply{{"access_token", identity->auth()->accessToken()}, {"expires_in", 600}, {"refresh_token", "renewed"}};
        network->on(identity->auth()->tokenURL().absoluteString(), [=](auto&) { return services::jsonAnswer(200, reply); });
        identity->auth()->primeForRefresh();
        authorize(identity);
    }
    /// Afterwards only the identity has the new refresh token: the disk was full for the keychain.
    SSOIdentityPrivate::Ref signInAndLoseNewToken() {
        const auto identity = signIn();
        run();
        NSFileManager::defaultManager().setWriteFault([](auto&) { return ENOSPC; });
        replaceRefreshToken(identity);
        NSFileManager::defaultManager().setWriteFault(nullptr);
        return identity;
    }
    /// The server has revoked it, and the keychain still has it.
    SSOIdentity::Ref signInAndForgetOnAFullDisk() {
        const auto identity = signIn();
        run();
        NSFileManager::defaultManager().setWriteFault([](auto&) { return ENOSPC; });
        forget(identity);
        run();
        NSFileManager::defaultManager().setWriteFault(nullptr);
        return identity;
    }
    static std::string refreshTokenInKeychain() {
        return SSOIdentityPrivate::of(anotherService()->identityForUserID(sampleUser().id))->refreshToken();
    }
    static std::vector<std::string> storedFor(const services::User& user) {
        Value found = Array();
        SecItemCopyMatching({{kSecAttrAccount, user.id}, {kSecReturnAttributes, true}, {kSecMatchLimit, kSecMatchLimitAll}}, &found);
        std::vector<std::string> names;
        for (auto& item : fromValue<Array>(found)) names.push_back(item[kSecAttrService].string());
        return names;
    }
    void useExternalBrowser() {
        service->configuration->enableSafariVC = true;
        UIDevice::current().systemVersion = "9.0";
    }
};

// Signing in

TEST_F(SignInService, SignsInAndRemembersOrderAndLastUse) {
    {
        Posted changes(kSSOAuthIdentityListDidChange);
        const auto ben = signIn(secondUser());
        const auto ada = signIn();
        EXPECT_EQ(changes.last("userIDsAdded"), Array{ada->userID()});
        EXPECT_THAT(service->identitiesSortedForDisplay(), ElementsAre(ben, ada));
        EXPECT_THAT(requestsFor("authadvice").back().body, HasSubstr("client_state=seen-"));
        EXPECT_EQ(requestsFor("programmatic_auth")[0].fields.value("X-IOS-Device-ID"), SSOService::deviceIdentifier());
        service->markIdentityAsSelected(*ada);
        run();
        service->markIdentityAsSelected(*ben);
    }
    relaunch();
    EXPECT_EQ(service->identitiesSortedForDisplay().at(0)->userID(), secondUser().id);
    EXPECT_EQ(service->recentlySelectedIdentity()->userEmail(), secondUser().email);
    EXPECT_EQ(service->identityForHashedUserID(SSOUtilities::hashedString(sampleUser().id))->userID(), sampleUser().id);
}

TEST_F(SignInService, SigningInAgainRenewsTheSameIdentityButTakesNoOtherAccount) {
    const auto ada = signIn();
    const std::string oldToken = ada->refreshToken();
    const auto again = beginSignIn(make<PersonSigningIn>(sampleUser().email), "AdaSample");
    run();
    EXPECT_EQ(again.value(), ada);
    EXPECT_NE(ada->refreshToken(), oldToken);

    const auto other = beginSignIn(make<PersonSigningIn>(secondUser().email), sampleUser().email);
    run();
    EXPECT_EQ(other.code(), -205);
    EXPECT_THAT(other.error().localizedDescription(), testing::ContainsRegex("ben@.*ada"));
    EXPECT_THAT(storedFor(secondUser()), IsEmpty());
}

TEST_F(SignInService, ASignInThatFailsEndsOnce) {
    struct Case {
        const char* advice;
        int status;
        int64_t code;
        std::vector<std::string> dialogs;
    };
    const Case cases[] = {
        {R"({"advice_code": "KEYCHAIN"})", 200, -206, {}},
        {R"({"advice_code": "EMBEDDED", "error": "invalid_token"})", 200, -212, {"Server error"}},
        {"{}", 500, -212, {"No connection to the server"}},
    };
    const auto closesThePage = beginSignIn(make<PersonSigningIn>("stranger"));
    const auto second = beginSignIn(make<PersonSigningIn>(sampleUser().email));
    run();
    EXPECT_EQ(closesThePage.code(), -204);
    EXPECT_EQ(second.code(), -212);
    for (auto& one : cases) {
        answer("/oauth2/v3/authadvice", one.advice, one.status);
        const auto person = make<PersonSigningIn>(sampleUser().email);
        const auto heard = beginSignIn(person);
        run();
        EXPECT_EQ(heard.code(), one.code) << one.advice;
        EXPECT_EQ(person->dialogsSeen, one.dialogs);
    }
    EXPECT_THAT(service->identities(), IsEmpty());
    EXPECT_EQ(SSOService::errorFromAuthAdvice(SSOAuthAdvice(Dictionary{{"error", "invalid_token"}})).code(), -202);
}

TEST_F(SignInService, SignsInThroughTheExternalBrowser) {
    useExternalBrowser();
    const auto ada = signIn();
    ASSERT_TRUE(ada);
    EXPECT_THAT(requestsFor("/oauth2/v4/token").at(0).body, HasSubstr("code_verifier="));
    run(2h);
    EXPECT_EQ(authorize(ada).code(), 0);
    EXPECT_THAT(requestsFor("/oauth2/v4/token").back().body, Not(HasSubstr("code_verifier=")));
}

TEST_F(SignInService, TakesFromTheBrowserOnlyWhatItWaitsFor) {
    struct StaysInTheBrowser : PersonSigningIn {
        using PersonSigningIn::PersonSigningIn;
        void startSignInWithAuthAdvice(SSOService&, const SSOAuthAdvice&) override {}
    };
    useExternalBrowser();
    answer("/oauth2/v3/authadvice", R"({"advice_code": "EXTERNAL"})");
    const std::string back = service->configuration->callbackURLString();
    EXPECT_EQ(back, "com.quemba.sso.12-app:/authCallback");
    for (const auto& [query, code] : {std::pair("?error=no", -206), std::pair("?authorization_code=c", -203)}) {
        const auto abandoned = beginSignIn(make<StaysInTheBrowser>(""));
        run();
        const auto heard = beginSignIn(make<StaysInTheBrowser>(""));
        run();
        EXPECT_FALSE(service->handleExternalAuthOpenURL(NSURL::fromString("other:/authCallback?authorization_code=c")));
        EXPECT_TRUE(service->handleExternalAuthOpenURL(NSURL::fromString(back + query)));
        EXPECT_FALSE(service->handleExternalAuthOpenURL(NSURL::fromString(back + query)));
        run();
        EXPECT_EQ(abandoned.code(), -212);
        EXPECT_EQ(heard.code(), code);
    }
}

TEST_F(SignInService, GivenUpAfterTheBrowserCameBackItStoresNothing) {
    useExternalBrowser();
    accountsService()->misbehave({.kind = services::Fault::Delay, .delay = 20s, .path = "/oauth2/v4/token"});
    const auto heard = beginSignIn(make<PersonSigningIn>(sampleUser().email));
    phone->run(1min, [&] { return !requestsFor("/oauth2/v4/token").empty(); });
    EXPECT_TRUE(service->finishExternalSignInWithError(SSOService::errorForCancelWithDismissal(true)));
    run(1min);
    EXPECT_EQ(heard.calls(), 1u);
    EXPECT_EQ(heard.code(), -204);
    EXPECT_THAT(storedFor(sampleUser()), IsEmpty());
}

TEST_F(SignInService, TheRecordOfFetchesHoldsNoTokenOrCode) {
    auto& record = shared<BVKSessionFetcherLog>();
    record.setLoggingEnabled(true);
    signIn(secondUser());
    useExternalBrowser();
    const auto ada = signIn();
    run(2h);
    authorize(ada);
    service->requestAuthorizationCodeWithIdentity(ada, {"s"}, "server", "", {}, Heard<SSOAuthorizationCode>());
    service->requestServiceTokenWithIdentity(ada, "mail", Heard<std::string>());
    service->requestTokenAuthURLForIdentity(ada, NSURL::fromString("https://a.test/"), "", "", Heard<NSURL>());
    run();
    forget(ada);
    run();

    std::string all;
    for (auto& name : *NSFileManager::defaultManager().list(record.logDirectoryForCurrentRun()))
        all += NSFileManager::defaultManager().read(pathAppending(record.logDirectoryForCurrentRun(), name)).valueOr({}).string();
    EXPECT_THAT(all, HasSubstr("OAuthLogin"));
    const std::string verifier = services::parametersFrom(requestsFor("/oauth2/v4/token").at(0).body).at("code_verifier");
    // The simulated services' tokens and codes all begin with their kind and "/Wy".
    for (const std::string& secret : {std::string("/Wy"), std::string("%2FWy"), verifier, service->configuration->libraryClientSecret()}) {
        const size_t found = all.find(secret);
        EXPECT_EQ(found, std::string::npos) << all.substr(found - std::min<size_t>(found, 100), 120);
    }
}

// The list

TEST_F(SignInService, FollowsWhatOtherApplicationsDoToTheKeychain) {
    const auto ada = signIn();
    Posted changes(kSSOAuthIdentityListDidChange);
    const auto elsewhere = SSOKeychain::identitiesForConfiguration(service->configuration)->at(ada->userID());
    elsewhere->auth()->setRefreshToken("renewed");
    ASSERT_TRUE(SSOKeychain::writeIdentity(*elsewhere));
    UIApplication::sharedApplication().enterBackground();
    EXPECT_EQ(service->identityForUserID(ada->userID()), ada);
    EXPECT_EQ(ada->refreshToken(), "renewed");
    EXPECT_EQ(changes.count(), 0u);

    ASSERT_TRUE(SSOKeychain::removeIdentity(*elsewhere));
    UIApplication::sharedApplication().enterForeground();
    EXPECT_THAT(service->identities(), IsEmpty());
    EXPECT_EQ(changes.last("userIDsRemoved"), Array{ada->userID()});

    PhoneWithServices::signIn(*anotherService(), secondUser());
    EXPECT_THAT(service->identities(), ElementsAre(Key(secondUser().id)));
}

TEST_F(SignInService, KeepsItsListWhileTheKeychainCannotBeRead) {
    const auto ada = signIn();
    expectComplaint("keychain");
    Keychain::keychain().folder = "/dev/null/locked";
    service->setAreIdentitiesStale(true);
    EXPECT_EQ(service->identitiesWithError().error().code(), errSecIO);
    EXPECT_TRUE(service->isValidIdentity(ada));
    EXPECT_FALSE(service->isValidUserID("other"));
    UIApplication::sharedApplication().enterBackground();
    EXPECT_TRUE(service->isValidUserID("other"));
}

TEST_F(SignInService, LearnsOfANewAddressAtARefresh) {
    const auto ada = signIn();
    const std::string claims = base64FromBytes(R"({"email": "new@x.test", "services": ["video"]})", Base64::webSafe);
    const Dictionary reply{{"access_token", ada->auth()->accessToken()}, {"expires_in", 600}, {"id_token", "h." + claims + ".s"}};
    network->on(ada->auth()->tokenURL().absoluteString(), [=](auto&) { return services::jsonAnswer(200, reply); });
    ada->auth()->primeForRefresh();
    authorize(ada);
    EXPECT_EQ(anotherService()->identityForUserID(ada->userID())->userEmail(), "new@x.test");
    EXPECT_EQ(ada->identityPropertyForKey("video"), true);
}

TEST_F(SignInService, KeepsTheRefreshTokenThatReplacesTheOldOne) {
    replaceRefreshToken(signIn());
    EXPECT_EQ(refreshTokenInKeychain(), "renewed");
}

TEST_F(SignInService, ARefreshTokenThatTheKeychainRefusedIsStoredLater) {
    const auto ada = signIn();
    run();
    NSFileManager::defaultManager().setWriteFault([](auto& path) { return path.ends_with("/items") ? ENOSPC : 0; });
    replaceRefreshToken(ada);
    service->setAreIdentitiesStale(true);
    EXPECT_EQ(service->identityForUserID(ada->userID()), ada);
    EXPECT_EQ(ada->refreshToken(), "renewed") << "the keychain still has the old one";
    EXPECT_NE(refreshTokenInKeychain(), "renewed");

    NSFileManager::defaultManager().setWriteFault(nullptr);
    run(2min);
    EXPECT_EQ(refreshTokenInKeychain(), "renewed");
}

TEST_F(SignInService, ARefreshTokenThatTheKeychainRefusedGivesWayToALaterSignIn) {
    const auto ada = signInAndLoseNewToken();
    const auto elsewhere = SSOKeychain::identitiesForConfiguration(service->configuration)->at(ada->userID());
    elsewhere->auth()->setRefreshToken("from a later sign-in");
    ASSERT_TRUE(SSOKeychain::writeIdentity(*elsewhere));
    run(2min);
    EXPECT_EQ(ada->refreshToken(), "from a later sign-in");
}

// Forgetting

TEST_F(SignInService, ForgetsByRevokingDeletingNotifyingAndAnswering) {
    const auto ada = signIn();
    service->markIdentityAsSelected(*ada);
    Posted changes(kSSOAuthIdentityListDidChange);
    std::vector<size_t> noticesAtCallback;
    for (int i = 0; i < 3; ++i)
        service->forgetIdentity(ada, [&](const NSError& error) { noticesAtCallback.push_back(error ? 99 : changes.count()); });
    run();
    EXPECT_THAT(noticesAtCallback, ElementsAre(1, 1, 1));
    EXPECT_EQ(changes.last("userIDsRemoved"), Array{sampleUser().id});
    EXPECT_EQ(count("revocations"), 1);
    EXPECT_THAT(storedFor(sampleUser()), IsEmpty());
    EXPECT_FALSE(ada->auth());
    EXPECT_EQ(ada->userID(), sampleUser().id);
}

TEST_F(SignInService, ForgetsAtOnceAndTellsTheServerWhenItCanBeReached) {
    for (const bool isKilled : {false, true}) {
        const auto ada = signIn();
        const auto before = count("revocations");
        network->failOn(hosts::https(hosts::accounts), NSURLErrorNotConnectedToInternet);
        const auto heard = forget(ada);
        run(1s);
        EXPECT_EQ(heard.code(), 0);
        EXPECT_THAT(service->identities(), IsEmpty());
        EXPECT_EQ(authorize(ada).code(), -202);
        if (isKilled) {
            phone->kill();
            launchAgain();
        } else {
            network->on(hosts::https(hosts::accounts), [this](auto& request) { return services.answer(request); });
        }
        run(5min);
        EXPECT_EQ(count("revocations"), before + 1);
        EXPECT_THAT(*SSOKeychain::tokensToRevoke(), IsEmpty());
    }
}

TEST_F(SignInService, TellsTheServerAlsoWhenTheKeychainCouldNotBeReadAtTheLaunch) {
    signIn(secondUser());
    signIn();
    network->failOn(hosts::https(hosts::accounts), NSURLErrorNotConnectedToInternet);
    forget(service->identityForUserID(sampleUser().id));
    run(1s);
    const std::string items = Keychain::keychain().folder + "/items";
    phone->kill();
    std::filesystem::rename(items, items + ".away");
    std::filesystem::create_directory(items);
    expectComplaint("keychain");
    launchAgain();
    run(1s);
    std::filesystem::remove(items);
    std::filesystem::rename(items + ".away", items);

    forget(service->identityForUserID(secondUser().id));
    run(1min);
    EXPECT_EQ(count("revocations"), 2);
    EXPECT_THAT(*SSOKeychain::tokensToRevoke(), IsEmpty());
}

TEST_F(SignInService, IsForgottenForAllAlsoWhenTheProgramDiesOnTheWay) {
    int writes = 0, writesToLive = 0;
    do {
        const int64_t before = count("revocations");
        {
            const auto ada = signIn();
            run();
            writesToLive = ++writes;
            NSFileManager::defaultManager().setWriteFault([&](auto&) {
                if (--writesToLive == 0) phone->kill();
                return 0;
            });
            forget(ada);
        }
        if (writesToLive > 0) break;
        launchAgain();
        Posted changes(kSSOAuthIdentityListDidChange);
        run();
        const bool isGone = service->identities().empty();
        EXPECT_EQ(changes.last("userIDsRemoved"), isGone ? Value(Array{sampleUser().id}) : Value()) << writes;
        EXPECT_EQ(count("revocations") > before, isGone) << writes;
    } while (!HasFailure());
    EXPECT_GT(writes, 3);
}

TEST_F(SignInService, ARevokedIdentityThatTheKeychainKeepsSendsNothingAndGoesLater) {
    const auto ada = signIn();
    run();
    NSFileManager::defaultManager().setWriteFault([](auto&) { return ENOSPC; });
    const auto refused = forget(ada);
    run();
    EXPECT_EQ(refused.code(), errSecIO);
    const size_t sent = network->heard().size();
    EXPECT_EQ(authorize(ada).code(), -202);
    EXPECT_EQ(network->heard().size(), sent);

    NSFileManager::defaultManager().setWriteFault(nullptr);
    run(1min);
    EXPECT_THAT(service->identities(), IsEmpty());
    EXPECT_THAT(storedFor(sampleUser()), IsEmpty());
}

TEST_F(SignInService, WhoIsForgottenOnAFullDiskIsGoneAlsoAfterAKill) {
    const auto ada = signIn();
    run();
    const std::string folder = Keychain::keychain().folder, reserve = folder + "/reserve";
    ASSERT_TRUE(NSFileManager::defaultManager().exists(reserve));
    NSFileManager::defaultManager().setWriteFault([=](const std::string& path) {  // its only room is what the keychain has put by
        return path.starts_with(folder) && !NSFileManager::defaultManager().exists(reserve) ? 0 : ENOSPC;
    });
    network->failOn(hosts::https(hosts::accounts), NSURLErrorNotConnectedToInternet);
    forget(ada);
    phone->kill();
    launchAgain();
    Posted changes(kSSOAuthIdentityListDidChange);
    run();
    EXPECT_THAT(service->identities(), IsEmpty());
    EXPECT_EQ(changes.last("userIDsRemoved"), Array{sampleUser().id}) << "so that nothing else of hers stays";
    EXPECT_EQ(count("revocations"), 1);
}

TEST_F(SignInService, WhatIsToBeRevokedIsWrittenDownAndCrossedOffAsSoonAsThereIsRoom) {
    network->failOn(hosts::https(hosts::accounts, "/o/oauth2/revoke"), NSURLErrorNotConnectedToInternet);
    signInAndForgetOnAFullDisk();
    run(2min);
    EXPECT_THAT(*SSOKeychain::tokensToRevoke(), SizeIs(1)) << "a kill would lose it";

    NSFileManager::defaultManager().setWriteFault([](auto&) { return ENOSPC; });
    network->on(hosts::https(hosts::accounts, "/o/oauth2/revoke"), [this](auto& request) { return services.answer(request); });
    run(10min);
    EXPECT_EQ(count("revocations"), 1);
    NSFileManager::defaultManager().setWriteFault(nullptr);
    run(2min);
    EXPECT_THAT(*SSOKeychain::tokensToRevoke(), IsEmpty());
}

TEST_F(SignInService, OneTokenThatTheServerWontRevokeHoldsUpNoOther) {
    const auto ada = signIn(), ben = signIn(secondUser());
    network->on(hosts::https(hosts::accounts, "/o/oauth2/revoke?token=") + escapedWhereNeeded(ada->refreshToken()),
                [](auto&) { return ServerAnswer{.status = 403}; });
    forget(ada);
    forget(ben);
    run(5min);
    EXPECT_EQ(count("revocations"), 1);
    EXPECT_THAT(*SSOKeychain::tokensToRevoke(), SizeIs(1));
}

TEST_F(SignInService, WhoSignsInAgainBeforeTheDiskHasRoomToForgetStays) {
    signInAndForgetOnAFullDisk();
    const auto again = signIn();
    run(2min);
    EXPECT_TRUE(service->isValidIdentity(again));
    EXPECT_EQ(authorize(again).code(), 0);
}

TEST_F(SignInService, WhoSignedInAgainAndOutAgainOnAFullDiskGoesAllTheSame) {
    signInAndForgetOnAFullDisk();
    signInAndForgetOnAFullDisk();
    service->setAreIdentitiesStale(true);  // as when the application comes back to the front
    EXPECT_THAT(service->identities(), SizeIs(1));
    run(2min);
    EXPECT_THAT(service->identities(), IsEmpty());
    EXPECT_THAT(storedFor(sampleUser()), IsEmpty());
}

TEST_F(SignInService, WhatTheDiskKeepsForMinutesGoesAsSoonAsThereIsRoom) {
    const auto ada = signIn();
    NSFileManager::defaultManager().setWriteFault([](auto&) { return ENOSPC; });
    forget(ada);
    for (int minute = 0; minute < 3; ++minute) {
        run(1min);
        service->setAreIdentitiesStale(true);  // as when the application comes back to the front
        EXPECT_THAT(service->identities(), SizeIs(1));
    }
    NSFileManager::defaultManager().setWriteFault(nullptr);
    run(2min);
    EXPECT_THAT(service->identities(), IsEmpty());
}

TEST_F(SignInService, DoesNotClaimToHaveForgottenWhatIsInAKeychainThatCannotBeRead) {
    const auto ada = signIn();
    run();
    expectComplaint("keychain");
    const std::string folder = std::exchange(Keychain::keychain().folder, "/dev/null/locked");
    const auto refused = forget(ada);
    run();
    EXPECT_EQ(refused.code(), errSecIO);

    Keychain::keychain().folder = folder;
    const auto done = forget(ada);
    run();
    EXPECT_EQ(done.code(), 0);
    EXPECT_THAT(storedFor(sampleUser()), IsEmpty());
}

TEST_F(SignInService, ForgettingAgainLeavesWhatAnotherApplicationHasStoredSince) {
    const auto ada = signInAndForgetOnAFullDisk();
    const auto elsewhere = PhoneWithServices::signIn(*anotherService(), sampleUser());

    forget(ada);
    run();
    EXPECT_TRUE(anotherService()->isValidIdentity(elsewhere));
}

TEST_F(SignInService, ForgetsAlsoWhatTheKeychainHasFromBeforeTheServerReplacedIt) {
    const auto ada = signInAndLoseNewToken();
    const auto done = forget(ada);
    run();
    EXPECT_EQ(done.code(), 0);
    EXPECT_THAT(storedFor(sampleUser()), IsEmpty());
}

TEST_F(SignInService, WhoLeavesASilentServiceCanBeginAnew) {
    struct Leaving : PersonSigningIn {
        using PersonSigningIn::PersonSigningIn;
        void willBeginSignInWithCallback(SSOService&, ResultHandler handler) override { leave = std::move(handler); }
        ResultHandler leave;
    };
    accountsService()->misbehave({.kind = services::Fault::Delay, .delay = 50s, .path = "/oauth2/v3/authadvice"});
    const auto person = make<Leaving>(sampleUser().email);
    const auto left = beginSignIn(person);
    run(1s);
    person->leave({}, nullptr, SSOService::errorForCancelWithDismissal(true));
    EXPECT_EQ(left.code(), -204);
    const auto next = beginSignIn(make<PersonSigningIn>(sampleUser().email));
    run(2min);
    EXPECT_EQ(next.code(), 0);
    EXPECT_EQ(left.calls(), 1u);
}

TEST_F(SignInService, ASlowRevocationLeavesTheNextSignInAlone) {
    const auto ada = signIn();
    accountsService()->misbehave({.kind = services::Fault::Delay, .delay = 30s, .path = "/o/oauth2/revoke"});
    const auto heard = forget(ada);
    const auto again = signIn();
    run(1min);
    EXPECT_EQ(heard.code(), 0);
    EXPECT_TRUE(anotherService()->isValidIdentity(again));
    EXPECT_EQ(authorize(again).code(), 0);
}

TEST_F(SignInService, ForgetsWhomTheServerRefusesAndServesTheirNextSignIn) {
    const auto ada = signIn();
    const auto ben = signIn(secondUser());
    accountsService()->revokeEverythingOf(sampleUser());
    EXPECT_EQ(SSOError::errorCategoryForError(authorize(ada).error()), SSOError::SignInAgain);
    EXPECT_THAT(service->identities(), ElementsAre(Key(ben->userID())));
    EXPECT_EQ(authorize(ada).code(), -202);
    EXPECT_EQ(authorize(signIn()).code(), 0);
}

}  // namespace
}  // namespace dulm
