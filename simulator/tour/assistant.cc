/*
 * Opts the signed-in user in to the assistant and checks that settings travel both ways. First the
 * server's configuration has to come and a push has to be answered. Then a home address is found
 * by two requests, a suggestion for some typed text and the details of that place. It is stored
 * together with a switched-off setting, and the service's own report must show both.
 */
#include "assistant/client/account_preferences.h"
#include "foundation/config/preference_keys.h"
#include "platform/system/user_notifications.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

static JEUTarnwellClient::Response askAssistant(const HXBRequestPayload& payload) {
    // Shared with the callback, so that an answer which comes after the wait has been given up
    // still has somewhere to go.
    const auto outcome = std::make_shared<std::optional<JEUTarnwellClient::Response>>();
    make<JEUTarnwellClient>()->sendTarnwellRequestWithPayload(payload, [outcome](auto& response) { *outcome = response; });
    if (!waitUntil([&] { return outcome->has_value(); })) return wentWrong("a request to the assistant doesn't end");
    // The first star opens the pointer, the second the optional. What is left may still be an
    // error from the request, which callers have to check.
    return **outcome;
}

/// The address of the first place that the assistant suggests.
static Seen addressFor(const std::string& typed) {
    const auto search = make<HXBRequestPayload>();
    search->placeAutocompleteQuery()->setQuery(typed);
    const auto found = askAssistant(*search);
    if (!found) return found.error();
    const auto suggestions = (*found)->placeAutocompleteResponse()->suggestionArray();
    if (suggestions.empty()) return wentWrong("no place is suggested");

    // A suggestion is used only for its reference; the address comes with the details, so a second
    // request is needed.
    const auto lookUp = make<HXBRequestPayload>();
    lookUp->placeDetailsQuery()->setReference(suggestions[0]->reference());
    const auto details = askAssistant(*lookUp);
    if (!details) return details.error();
    return (*details)->placeDetailsResponse()->location()->address();
}

static Result<> pushArrives() {
    auto& notifications = UserNotifications::current();
    if (!waitUntil([&] { return notifications.isRegisteredForRemoteNotifications(); })) return wentWrong("pushes aren't asked for");
    const auto isTaken = std::make_shared<bool>(false);
    // The result that the application reports doesn't matter here, only that it calls back at all.
    notifications.deliverPush({{"card_type", 43}, {"card_id", "1"}}, [isTaken](UIBackgroundFetchResult) { *isTaken = true; });
    // An empty error stands for success in this kind of result.
    return waitUntil([&] { return *isTaken; }) ? NSError() : wentWrong("a push is never answered");
}

Seen assistant() {
    const auto account = JEUAccount::currentAccount();
    if (!account) return wentWrong("nobody is signed in");
    account->setOptedInToVey(true);
    const auto preferences = JEUVeyAccountPreferences::ofAccount(account);
    if (!preferences || !waitUntil([&] { return preferences->hasServerConfiguration(); })) return wentWrong("the settings don't come");

    if (const auto pushed = pushArrives(); !pushed) return pushed.error();

    const Seen home = addressFor("clockmaker");
    if (!home) return home;
    preferences->setObject(false, kJEUPrefQuembaVeyStocks);
    preferences->setObject(*home, kJEUPrefQuembaVeyTrafficLocationsHome);
    preferences->saveAccountConfigurationIfNeeded();
    const bool isSaved = waitUntil([&] {
        // The report is kept by user, so only this account's entry is compared. It is asked for
        // again on each try, and old values simply keep the wait going.
        const Value kept = reportOf("assistant")[account->identityUserID()];
        return kept["home"] == Value(*home) && kept["settings"][kJEUPrefQuembaVeyStocks] == Value(false);
    });
    if (!isSaved) return wentWrong("the settings aren't saved");
    return "the user opts in, switches stocks off and finds home, and the service keeps both: " + *home;
}

}  // namespace dulm::tour
