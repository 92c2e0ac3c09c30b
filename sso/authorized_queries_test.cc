// The road of an authorised call, from a stored identity to the calendar's answer.
#include <gtest/gtest.h>

#include "api_client/apis/services.h"
#include "sso/testing/sso_world.h"

namespace dulm {
namespace {

// Drives authorised calls against a simulated network and counts what reaches the servers. The
// fixture's helpers send three calendar queries at once and count the requests whose body names
// the calendar scope. One test lets the token expire, in a running application and after a
// relaunch, and expects one refresh to serve the three queries. The other has twenty fetches
// refused with one token and expects a single replacement.
struct AuthorizedQueries : testing::Test, SSOWorld {
    /// Three at once; answers how many of them got the day's events.
    int askThreeTimes() {
        const auto identity = service->identityForUserID(services::sampleUser().id);
        const auto calendar = make<PWXServiceCalendar>();
        calendar->setAuthorizer(service->authorizationForIdentity(identity, {hosts::https(hosts::apis, "/auth/calendar.readonly")}));
        int answered = 0;
        for (int i = 0; i < 3; ++i)
            calendar->executeQuery(PWXQueryCalendar::queryForEventsListWithCalendarId("primary"), [&](auto&, auto& object, auto&) {
                const auto events = std::dynamic_pointer_cast<PWXCalendarEvents>(object);
                if (events && events->summary() == services::sampleUser().email && !events->items().empty()) ++answered;
            });
        // The callbacks hold the counter by reference, so the queries have to finish within this
        // run, before the method returns.
        run(5min);
        return answered;
    }
    /// A launch also asks for a token of another scope, for the profile.
    int64_t calendarTokensAskedFor() {
        const auto heard = network->heard();
        return std::count_if(heard.begin(), heard.end(),
                             [](auto& one) { return one.request.body.find("calendar.readonly") != std::string::npos; });
    }
};

TEST_F(AuthorizedQueries, ThreeWaitForOneRefresh) {
    signIn();
    run();
    for (const bool isRelaunched : {false, true}) {
        SCOPED_TRACE(isRelaunched);
        run(2h);  // every token but the refresh token has expired
        if (isRelaunched) relaunch();
        // The counts go on growing from round to round, so each round notes them here and checks
        // the increase.
        const int64_t refreshes = count("refreshes"), asked = calendarTokensAskedFor();
        const size_t sent = requestsFor("/rpc").size();
        accountsService()->misbehave({.kind = services::Fault::Delay});

        EXPECT_EQ(askThreeTimes(), 3);
        EXPECT_EQ(count("refreshes"), refreshes + 1);
        EXPECT_EQ(calendarTokensAskedFor(), asked + 1);
        EXPECT_EQ(requestsFor("/rpc").size(), sent + 3) << "none left before the token was there";
    }
}

TEST_F(AuthorizedQueries, ARefusedTokenIsReplacedOnceHoweverManyWereSignedWithIt) {
    const auto signer = service->authorizationForIdentity(signIn(), {"s"});
    std::vector<std::string> signatures;  // in the order of their first use
    int refusals = 0, answers = 0;
    network->on("https://a.test/", [&](const ServerRequest& request) {
        const std::string signature = request.fields.value("Authorization").value_or("");
        // A new signature is stored before the comparison below, so signatures[0] exists by then
        // and stands for the refused token.
        if (!std::count(signatures.begin(), signatures.end(), signature)) signatures.push_back(signature);
        // The delays grow from 1 s for the first refusal to 20 s for the last, so late ones come
        // in when a new token may already be in use. Discarding that one too would show up as a
        // third signature.
        return signature == signatures[0] ? ServerAnswer{.status = 401, .delay = 1s * ++refusals} : ServerAnswer();
    });
    for (int i = 0; i < 20; ++i) {
        const auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://a.test/");
        fetcher->setAuthorizer(signer);
        fetcher->beginFetchWithCompletionHandler([&](auto&, auto& error) { answers += !error; });
    }
    run(5min);
    EXPECT_EQ(refusals, 20);
    EXPECT_EQ(answers, 20);
    EXPECT_EQ(signatures.size(), 2u);
}

}  // namespace
}  // namespace dulm
