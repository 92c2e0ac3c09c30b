/*
 * Runs the client against the simulated assistant and accounts services. The tests cover the
 * queries and their answers, the settings and the opt-in that travel with a request, when the
 * position is sent, and the error type of each failure. Most go through ClientWorld::ask, which
 * sends a payload written as text, lets simulated time pass and returns what was heard;
 * lastRequest parses what the server was sent.
 */
#include <gmock/gmock.h>

#include "assistant/client/testing/assistant_world.h"
#include "assistant/location/location_manager.h"
#include "foundation/config/preference_keys.h"
#include "message_runtime/testing/from_text.h"
#include "platform/location/location_service.h"

namespace dulm {
namespace {

using services::Fault;
constexpr const char* teamsQuery = "fetch_static_entities_query { entity_kind: SPORTS }";

struct ClientWorld : AssistantWorld {
    Heard<std::shared_ptr<HXBResponsePayload>> ask(const std::string& payload,
                                                   const JEUAccount::Ref& account = JEUAccount::currentAccount()) {
        const Heard<std::shared_ptr<HXBResponsePayload>> heard;
        make<JEUTarnwellClient>(account)->sendTarnwellRequestWithPayload(*fromText<HXBRequestPayload>(payload), heard);
        // Nothing may be heard before the send has returned, even when the request can't be
        // signed.
        EXPECT_EQ(heard.calls(), 0u);
        // Long enough for an ignored request to end in its network error.
        run(2min);
        return heard;
    }
    std::shared_ptr<HXBRequestPayload> lastRequest() {
        return parseFromData<HXBRequestPayload>(Data(requestsFor("/tarnwell/").back().body));
    }
};

TEST(TarnwellClient, FindsPlacesTeamsAndLineupsAndTakesChangesAlong) {
    ClientWorld world;
    // Only sets the preference. The place query that follows has nothing to do with weather, yet
    // must carry the change to the server and leave none pending.
    world.preferences()->setObject(false, kJEUPrefQuembaVeyWeather);
    const auto suggestions = world.ask(R"(place_autocomplete_query { query: "harbour" })").value()->placeAutocompleteResponse();
    ASSERT_EQ(suggestions->suggestionArray().size(), 2u);
    EXPECT_EQ(world.atServer("settings")[kJEUPrefQuembaVeyWeather], Value(false));
    EXPECT_FALSE(world.preferences()->hasPendingChanges());

    const auto account = JEUAccount::currentAccount();
    // A lone 0xff byte is a number cut short and no valid message, so only the real suggestion
    // added next may be counted.
    account->addRecentPlaceSuggestion(Data("\xff"));
    account->addRecentPlaceSuggestion(suggestions->suggestionArray()[1]->data());
    ASSERT_EQ(account->recentPlaceSuggestions().size(), 1u);
    const std::string token = Value(account->recentPlaceSuggestions()[0]).object<HXBPlaceSuggestion>()->reference()->token();
    const auto details = world.ask(format(R"(place_details_query { reference { token: "%@" } })", token)).value();
    EXPECT_EQ(details->placeDetailsResponse()->location()->address(), "12 Harbour View, Marlin Bay");

    EXPECT_FALSE(world.ask(teamsQuery).value()->fetchStaticEntitiesResponse()->sportsEntities()->sportTeamPlayerArray().empty());
    EXPECT_FALSE(world.ask(R"(tv_lineup_query { zipcode: "8001" })").value()->tvLineupResponse()->tvLineupArray().empty());
}

TEST(TarnwellClient, ChangesBringAlongAnOptInThatTheServerHasMissed) {
    ClientWorld world;
    const auto account = world.signIn(services::secondUser());
    // The service refuses the opt-in, so the preferences are left without the server's
    // configuration. The later query must make up for that on its own.
    world.assistantService()->misbehave({.kind = Fault::Refuse});
    account->setOptedInToVey(true);
    world.run();
    ASSERT_FALSE(world.preferences()->hasServerConfiguration());
    world.preferences()->setObject(false, kJEUPrefQuembaVeyWeather);
    // Code 0 stands for no error.
    EXPECT_EQ(world.ask(teamsQuery).code(), 0);
    EXPECT_TRUE(world.preferences()->hasServerConfiguration());
}

TEST(TarnwellClient, TellsWhereThePhoneIsOnlyForAUserWhoReportsThat) {
    ClientWorld world;
    LocationService::current().moveTo({47.5, 8.5}, 65.8);
    JEULocationManager::sharedLocationManager().setEnabled(true);
    world.run();
    for (const bool reports : {false, true}) {
        JEUAccount::currentAccount()->setLocationReportingEnabled(reports);
        world.ask(teamsQuery);
        const auto entries = world.lastRequest()->sensorSignals()->timestampedLocationArray();
        // There is one entry either way. Without reporting it holds no place, so latitude and
        // accuracy read as 0.
        ASSERT_EQ(entries.size(), 1u);
        EXPECT_EQ(entries[0]->location()->lat(), reports ? 47.5 : 0);
        // The accuracy of 65.8 set above arrives as whole meters, cut and not rounded.
        EXPECT_EQ(entries[0]->accuracyMeters(), reports ? 65 : 0);
    }
    EXPECT_EQ(world.lastRequest()->clientDescription()->sessionId(), JEUAccount::currentAccount()->lastUsedVeySession()->sessionId);

    // The word counts that holds when the request leaves, however long its token takes.
    world.run(2h);
    world.accountsService()->misbehave({.kind = Fault::Delay, .delay = 20s});
    JEUVeyAccountPreferences::ofAccount(JEUAccount::currentAccount())->fetchSettings();
    world.run(1s);
    // One second in, the token is still about 19 seconds away, so this comes before the request
    // leaves.
    JEUAccount::currentAccount()->setLocationReportingEnabled(false);
    const size_t before = world.requestsFor("/tarnwell/").size();
    world.run(30s);
    // Exactly one more request shows that it hadn't left when reporting was switched off;
    // otherwise the latitude below would prove nothing.
    ASSERT_EQ(world.requestsFor("/tarnwell/").size(), before + 1);
    EXPECT_EQ(world.lastRequest()->sensorSignals()->timestampedLocationArray()[0]->location()->lat(), 0);
}

TEST(TarnwellClient, EachFailureHasItsType) {
    ClientWorld world;
    const std::pair<Fault::Kind, const char*> cases[] = {
        {Fault::Refuse, "Server"}, {Fault::Ignore, "Network"}, {Fault::Garble, "Bad Response"}};
    // A refusal is the server's own failure, silence looks like a broken network, and a garbled
    // body can't be parsed.
    for (const auto& one : cases) {
        world.assistantService()->misbehave({.kind = one.first});
        EXPECT_EQ(JEUVeyError::logType(world.ask(teamsQuery).error()), one.second);
    }
    // Here the server does answer, but with an error for a query that names no place.
    EXPECT_EQ(world.ask("place_details_query { }").code(), JEUVeyError::Server);

    const auto first = JEUAccount::currentAccount();
    world.signIn(services::secondUser());
    const size_t requests = world.requestsFor("/tarnwell/").size();
    // The first account is still known but no longer current, and a query for teams is no opt-in,
    // so it gets no authorizer.
    EXPECT_EQ(world.ask(teamsQuery, first).code(), JEUVeyError::NotSignedIn);
    // The failure is found on the phone: nothing has been sent.
    EXPECT_EQ(world.requestsFor("/tarnwell/").size(), requests);
}

}  // namespace
}  // namespace dulm
