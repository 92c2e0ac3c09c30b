// The road of an authorised request, from the stored identity to the server and back.

#include <gmock/gmock.h>

#include "accounts/authorization.h"
#include "accounts/testing/accounts_world.h"
#include "platform/system/system_log.h"
#include "sso/identity_private.h"

namespace dulm {
namespace {

using services::sampleUser;
using services::secondUser;
using services::User;
using testing::ElementsAre;
using testing::HasSubstr;

// Each test gets its own simulated world. ask() returns at once, and its outcome fills in while
// run() lets the world's time pass. Both helpers use the current account's authoriser, so somebody
// must be signed in before they are called.
struct Road : testing::Test, AccountsWorld {
    std::shared_ptr<Outcome> ask() { return askWhoAmI(JEUAccount::currentAccount()->authorization()); }
    std::string whoAmI() {
        const auto outcome = ask();
        run(1min);
        return outcome->text();
    }
    /// Refreshes of the login token, and tokens issued for it, since the last call.
    std::pair<int64_t, int64_t> trades() {
        // The last reading is put aside and the difference returned: after (2, 3), a reading of
        // (3, 4) gives (1, 1). A call whose result is dropped just sets a new starting point.
        const std::pair now(count("refreshes"), count("issuedTokens"));
        const auto before = std::exchange(tradesSoFar, now);
        return {now.first - before.first, now.second - before.second};
    }
    std::pair<int64_t, int64_t> tradesSoFar;
};

TEST_F(Road, LeadsFromAStoredIdentityToTheServerAlsoAfterARestart) {
    signIn();
    for (int launch = 0; launch < 2; ++launch) {
        // After two hours the tokens held so far are of no more use. The call of trades() then
        // drops what signing in or the last round has cost.
        run(2h);
        trades();
        // All three are asked before time moves on, so they wait for the same tokens: one refresh
        // and one issued token must serve them all.
        const std::shared_ptr<Outcome> three[] = {ask(), ask(), ask()};
        run();
        for (auto& outcome : three) EXPECT_THAT(outcome->text(), HasSubstr(sampleUser().email));
        EXPECT_THAT(trades(), testing::Pair(1, 1));

        whoAmI();
        EXPECT_THAT(trades(), testing::Pair(0, 0));
        // The client still believes in its cached token, so the request has to recover from the
        // server's refusal, at the price of one refresh and one new token.
        accountsService()->expireAccessTokens();  // earlier than it had said
        EXPECT_THAT(whoAmI(), HasSubstr(sampleUser().email));
        EXPECT_THAT(trades(), testing::Pair(1, 1));
        relaunch();
    }
    // This time no two hours have passed since the relaunch, so the stored login token must still
    // hold. Only refreshes are checked; a new access token may be issued.
    whoAmI();
    EXPECT_EQ(trades().first, 0) << "the login token has outlived the program";
}

TEST_F(Road, AnAuthoriserStaysWithItsAccountUntilThatIsForgotten) {
    {
        const auto ada = signIn();
        const auto adas = ada->authorization();
        EXPECT_EQ(ada->authorization(), adas);
        signIn(secondUser());
        // Once another account is current, the old one hands out no authoriser, but the one
        // already held goes on signing for its own user: late is asked with it and answered during
        // whoAmI().
        EXPECT_EQ(ada->authorization(), nullptr);
        const auto late = askWhoAmI(adas);
        EXPECT_THAT(whoAmI(), HasSubstr(secondUser().email));
        EXPECT_THAT(late->text(), HasSubstr(sampleUser().email));

        authService().forgetIdentity(ada->identity(), {});
        run();
        const size_t sent = network->heard().size();
        const auto refused = askWhoAmI(adas);
        run();
        EXPECT_EQ(refused->error, NSError(kJEUAuthorizationErrorDomain, 1));
        EXPECT_EQ(network->heard().size(), sent);
        EXPECT_FALSE(adas->canAuthorize());

        // Made before the sign-in, so that it catches the notification. That sign-in goes through
        // the SSO service alone: the second user stays current, while the old authoriser can work
        // again.
        Posted available(kJEUAuthorizationAvailabilityDidChange);
        PhoneWithServices::signIn(*authService().ssoService, sampleUser());
        const auto again = askWhoAmI(adas);
        run();
        EXPECT_THAT(again->text(), HasSubstr(sampleUser().email));
        EXPECT_EQ(available.count(), 1u);
    }
    relaunch();
    EXPECT_THAT(whoAmI(), HasSubstr(secondUser().email));
}

TEST_F(Road, BareTokensAreKeptForOneAccountAndRenewedWhenAsked) {
    const std::string scope = JEUAuthService::allScopes()[10];
    const Heard<std::string> ofGuest, ofNoScope, first, second;
    authService().getAuthTokenForScope(scope, ofGuest);
    authService().getAuthTokenForScope("", ofNoScope);
    signIn();
    EXPECT_THAT((std::vector{ofGuest.code(), ofNoScope.code()}), ElementsAre(-209, 1));

    authService().getAuthTokenForScope(scope, first);
    run(1000s);
    authService().getAuthTokenForScope(scope, second);
    EXPECT_EQ(second.value(), first.value());
    // The two thresholds lie either side of the point where a token about 1000 seconds old is due
    // for renewal: 2290 must leave the first token in the cache, 2310 must replace it.
    for (const double threshold : {2290, 2310}) {
        authService().refreshAuthTokenForScope(scope, threshold);
        run(1s);
        EXPECT_EQ(authService().getValidCachedAuthTokenForScopeIfAvailable(scope) == first.value(), threshold < 2300);
    }
    // Tokens are kept apart by account: the second user finds none for the scope, and the first
    // finds a valid one again on returning. Forgetting the identity drops its tokens, so signing
    // in anew starts without one.
    signIn(secondUser());
    EXPECT_FALSE(authService().hasValidTokenForScope(scope));
    signIn();
    EXPECT_TRUE(authService().hasValidTokenForScope(scope));
    authService().forgetIdentity(identityOf(sampleUser()), {});
    run();
    signIn();
    EXPECT_FALSE(authService().hasValidTokenForScope(scope));
    authService().refreshAuthTokenForScope(scope, 0);
    run();
    EXPECT_TRUE(authService().hasValidTokenForScope(scope));
    run(1h);
    EXPECT_FALSE(authService().hasValidTokenForScope(scope));
}

TEST_F(Road, ALateTokenOfTheFormerAccountDoesNotTakeThePlaceOfTheNewOnes) {
    const std::string scope = JEUAuthService::allScopes()[10];
    signIn();
    // The first account's token is held up for 40 seconds. The switch comes after about one second
    // and the new account's token within five more, while the late one is still on its way; the
    // last minute lets it arrive.
    accountsService()->misbehave({.kind = services::Fault::Delay, .delay = 40s, .path = "/oauth2/v2/IssueToken"});
    const Heard<std::string> late;
    authService().getAuthTokenForScope(scope, late);
    run(1s);
    signIn(secondUser());
    authService().refreshAuthTokenForScope(scope, 0);
    run(5s);
    EXPECT_EQ(late.calls(), 0);
    EXPECT_TRUE(authService().hasValidTokenForScope(scope));
    run(1min);
    EXPECT_TRUE(late.value() != "");
    EXPECT_TRUE(authService().hasValidTokenForScope(scope));
}

TEST(AccountAuthoriser, HoldsRequestsBackUntilTheLibraryHasAnswered) {
    using Answer = ResultCallback<std::shared_ptr<SSOAuthorization>>;
    // Collects the callbacks instead of answering, so that the test decides when and how the
    // library replies.
    struct SlowService : JEUAuthService {
        using JEUAuthService::JEUAuthService;
        void requestAuthenticationWithIdentity(const SSOIdentity::Ref&, Answer callback) override { asked.push_back(callback); }
        std::vector<Answer> asked;
    };
    struct Module : JEUAccountsModule {
        void configure() override {
            JEUAccountsModule::configure();
            // Bound after the base class's own objects, because authService() has to return this
            // service: the static_cast below is unchecked.
            bindObject<JEUAuthService>(make<SlowService>(make<SSOService>(make<JEUAuthConfiguration>())));
        }
    };
    PhoneWithServices world;
    BXRServiceLocator::sharedInstance().configureWithModules({make<Module>()});
    auto& service = static_cast<SlowService&>(AccountsWorld::authService());
    const auto identity = world.signIn(*service.ssoService, sampleUser());
    const auto authorizer = make<JEUAuthorization>(identity->userID());

    const Heard<> failed, stopped, served;
    authorizer->authorizeRequest(requestTo(), failed);
    // A second request joins the question that is already open, so the library is asked once. It
    // has no callback, and the failure must get past that too.
    authorizer->authorizeRequest(requestTo(), nullptr);
    ASSERT_EQ(service.asked.size(), 1u);
    service.asked[0](NSError("test", 7));
    EXPECT_EQ(failed.code(), 7);

    const auto unwanted = requestTo();
    const auto insecure = requestTo("http://a.test/");
    authorizer->authorizeRequest(unwanted, stopped);
    // Coming after the failure, these two lead to a second question. The setting for all requests
    // is made while the plain http one already waits, and must still count for it; the stopped one
    // must end without a callback.
    authorizer->authorizeRequest(insecure, served);
    authorizer->stopAuthorizationForRequest(unwanted);
    authorizer->setShouldAuthorizeAllRequests(true);
    EXPECT_TRUE(authorizer->isAuthorizingRequest(insecure) && !authorizer->isAuthorizingRequest(unwanted));
    ASSERT_EQ(service.asked.size(), 2u);
    service.asked[1](service.ssoService->authorizationForIdentity(identity, {"s"}));
    world.run();
    EXPECT_EQ(served.code(), 0);
    EXPECT_EQ(stopped.calls(), 0u);
    EXPECT_TRUE(authorizer->isAuthorizedRequest(insecure));
}

/// Days in the life of a phone with two users, whose servers refuse, delay, garble and revoke, and which is killed now and then.
class HardLife : AccountsWorld {
public:
    struct Totals {
        int answered = 0, failed = 0, cutOff = 0, signedOut = 0;
    };
    HardLife(int seed, Totals& totals) : AccountsWorld(seed), totals_(totals) {}

    void live() {
        // The sample user signs in last because current_ starts out pointing to that user. Faults
        // begin only after both sign-ins.
        signIn(secondUser());
        signIn(sampleUser());
        watchRequests();
        services.setFaultsInHundred(25);
        for (int step = 0; step < 40; ++step) {
            doSomething();
            // Three steps in four last under three seconds, so that actions overlap with requests
            // under way; the rest last up to 89 minutes, long enough for tokens to run out.
            run(randomBelow(4) ? 1ms * randomBelow(3000) : 1min * randomBelow(90));
            checkWhoIsSignedIn();
        }
        // Gives the last requests time to end, as checkRequests(false) accepts none without a
        // completion.
        run(1h);
        checkRequests(false);
        checkThatAllIsWellOnceTheServersAre();
        checkForSecrets();
    }

private:
    struct Asked {
        const User* user;
        std::shared_ptr<Outcome> outcome;
    };

    void doSomething() {
        const User& somebody = randomBelow(2) ? sampleUser() : secondUser();
        UIApplication& application = UIApplication::sharedApplication();
        const uint32_t roll = randomBelow(100);
        if (roll < 55) return sendRequests();
        if (roll < 70) return switchTo(somebody);
        if (roll < 78) return accountsService()->expireAccessTokens();
        if (roll < 84) return application.enterBackground();
        if (roll < 90) return application.enterForeground();
        if (roll < 97) return crash();
        accountsService()->revokeEverythingOf(somebody);
        revoked_.insert(&somebody);
        sendRequests();
    }

    void sendRequests() {
        const auto account = JEUAccount::currentAccount();
        // One to four requests, or none for a guest. Each carries the expected user's id in its
        // address, for watchRequests() to compare with the token's owner.
        for (uint32_t left = account ? 1 + randomBelow(4) : 0; left > 0; --left) {
            const auto fetcher = BVKSessionFetcher::fetcherWithURLString(whoAmIURL() + "&for=" + current_->id);
            fetcher->setAuthorizer(account->authorization());
            fetcher->setRetryEnabled(randomBelow(2));
            const auto outcome = std::make_shared<Outcome>();
            asked_.push_back({current_, outcome});
            (randomBelow(2) ? mainQueue() : phone->global)->async([fetcher, outcome] {
                // The count is read from the old outcome before that is replaced, so a second
                // completion shows up as 2 instead of passing unnoticed.
                fetcher->beginFetchWithCompletionHandler([outcome](auto& data, auto& error) {
                    *outcome = {outcome->calls + 1, data, error};
                });
            });
        }
    }

    void switchTo(const User& user) {
        if (!identityOf(user)) {
            ++totals_.signedOut;
            if (!PhoneWithServices::signIn(*authService().ssoService, user)) return;
            revoked_.erase(&user);
        }
        manager().updateCurrentAccountWithIdentity(identityOf(user), JEUAccountSource::Tests);
        current_ = &user;
    }

    void crash() {
        // The kill comes 0 to 2 milliseconds after the requests, to catch them half done. Checking
        // them before the relaunch empties asked_, so that only requests of the killed program are
        // excused for having no completion.
        sendRequests();
        run(1ms * randomBelow(3));
        checkForSecrets();
        phone->kill();
        checkRequests(true);
        launchAgain();
        watchRequests();
    }

    /// On the wire, so that it also sees those that the server refuses.
    void watchRequests() {
        network->on(whoAmIURL(), [this](const ServerRequest& sent) {
            const services::Request request(sent);
            const std::string token = request.bearerToken().value_or("");
            EXPECT_NE(token, "") << "left unsigned";
            const std::string meantFor = request.query.at("for");
            // emplace() keeps the first user seen with a token: if it came first with id A and now
            // comes with B, the stored id stays A and the comparison fails.
            EXPECT_EQ(usersOfTokens_.emplace(token, meantFor).first->second, meantFor) << "left with another account's token";
            return services.answer(sent);
        });
    }

    void checkWhoIsSignedIn() {
        for (const User& user : services::allUsers())
            EXPECT_TRUE(identityOf(user) || revoked_.contains(&user)) << user.email << " was forgotten";
        const std::string currentID = manager().currentAccountID();
        EXPECT_TRUE(currentID == current_->id || (currentID.empty() && revoked_.contains(current_))) << "the current account has changed";
        EXPECT_EQ(JEUAccount::isSignedIn(), !currentID.empty());
    }

    void checkRequests(bool wasKilled) {
        for (auto& [user, outcome] : std::exchange(asked_, {})) {
            EXPECT_TRUE(outcome->calls == 1 || (wasKilled && outcome->calls == 0)) << "ended " << outcome->calls << " times";
            const User& other = user == &sampleUser() ? secondUser() : sampleUser();
            EXPECT_THAT(outcome->text(), Not(testing::AnyOf(HasSubstr(other.email), HasSubstr(other.id))));
            if (outcome->error) expectNoSecretIn(outcome->error.description() + describe(outcome->error.userInfo()));
            ++(outcome->calls == 0 ? totals_.cutOff : outcome->error ? totals_.failed : totals_.answered);
        }
    }

    void checkThatAllIsWellOnceTheServersAre() {
        services.setFaultsInHundred(0);
        for (const User& user : services::allUsers()) {
            // A revoked user may still have an identity here, and then switchTo() does not sign
            // in. The first request can reveal the loss, and the second round signs in afresh.
            for (int tries = revoked_.contains(&user) ? 2 : 1; tries > 0; --tries) {  // the first may only find out
                switchTo(user);
                sendRequests();
                run(10min);
            }
            EXPECT_THAT(asked_.back().outcome->text(), HasSubstr(user.email));
        }
    }

    /// All of the simulated services' tokens and codes begin with their kind and "/Wy".
    static void expectNoSecretIn(const std::string& text) {
        for (const std::string& secret :
             {std::string("/Wy"), std::string("%2FWy"), authService().ssoService->configuration->libraryClientSecret()})
            EXPECT_EQ(text.find(secret), std::string::npos) << text;
    }

    void checkForSecrets() {
        // The searches below prove something only if the tokens really carry the mark, so that is
        // checked first.
        for (auto& [token, user] : usersOfTokens_) ASSERT_THAT(token, HasSubstr("/Wy"));
        for (auto& line : log->lines()) expectNoSecretIn(line);
        for (auto& line : SystemLog::system().lines()) expectNoSecretIn(line.message);
        for (auto& entry : authService().identities())
            expectNoSecretIn(format("%@ %@", entry.second, SSOIdentityPrivate::of(entry.second)->auth()));
        NSFileManager& files = NSFileManager::defaultManager();
        auto look = [&](const std::string& path, const FileAttributes&) {
            const std::string bytes = files.read(path).valueOr({}).string();
            for (auto* kind : {"access/Wy", "refresh%2FWy", "refresh/Wy"}) EXPECT_EQ(bytes.find(kind), std::string::npos) << path;
            return NSFileManager::Next::Enter;
        };
        files.walk(home.path, look, [](auto&, auto&) { return true; });
    }

    Totals& totals_;
    const User* current_ = &sampleUser();
    std::set<const User*> revoked_;
    std::vector<Asked> asked_;
    // Token to user id, kept across kills, so that a token cannot change hands between launches
    // either.
    std::map<std::string, std::string> usersOfTokens_;
};

TEST(HardLife, EveryRequestEndsOnceAndSignedRightAndNobodyIsSignedOutByAPassingFault) {
    HardLife::Totals totals;
    const int lives = seeds(30);
    for (int seed = 0; seed < lives && !HasFailure(); ++seed) HardLife(seed, totals).live();
    std::printf("%d answered, %d failed, %d cut off by a kill; %d sign-outs\n", totals.answered, totals.failed, totals.cutOff,
                totals.signedOut);
    // A run that never met one of these outcomes has tested too little, but with fewer than 20
    // lives that may be chance and is let pass.
    const bool hasMetEverything = totals.answered > 0 && totals.failed > 0 && totals.cutOff > 0 && totals.signedOut > 0;
    EXPECT_TRUE(hasMetEverything || lives < 20);
}

}  // namespace
}  // namespace dulm
