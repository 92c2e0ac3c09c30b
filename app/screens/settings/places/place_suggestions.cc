/*
 * Supplies the suggestion list with places and with the texts of its rows. An empty search text is
 * answered at once with the account's recent places; any other text is sent to the server as an
 * autocomplete query. userInput_ holds the latest text, and an answer counts only while its own
 * text is still the latest. Picking a place adds it to the recent ones, which closes the circle.
 */
#include "app/screens/settings/places/place_suggestions.h"

#include "assistant/client/request_payload.h"
#include "assistant/client/tarnwell_client.h"
#include "foundation/logging/log.h"
#include "platform/system/phone_user.h"
#include "platform/text/strings_table.h"

namespace dulm {

std::optional<std::string> JEUPlacesSuggestionDelegate::promptText() {
    return localizedStringForKey("SUGGESION_PLACE_PROMPT_TEXT", "Search for a place");
}

// A value that is no place, or a place without a description, still gets a text, so its row is not
// blank.
std::optional<std::string> JEUPlacesSuggestionDelegate::textForObject(const Value& value) {
    const auto place = value.object<HXBPlaceSuggestion>();
    return place && !place->description_p().empty() ? place->description_p()
                                                    : localizedStringForKey("UNKNOWN_PLACE", "Unknown Place", "Vey");
}

std::optional<std::string> JEUPlacesSuggestionDelegate::subtextForObject(const Value& value) {
    const auto place = value.object<HXBPlaceSuggestion>();
    return place && !place->subDescription().empty() ? std::optional(place->subDescription()) : std::nullopt;
}

void JEUPlacesSuggestionDelegate::userDidType(const std::string& text, Suggestions onSuggestionsReady) {
    // Set before the branch, so that clearing the field also outdates the requests under way.
    userInput_ = text;
    if (text.empty()) {
        const auto account = JEUAccount::currentAccount();
        // Without an account the list is empty.
        const auto recent = account ? account->recentPlaceSuggestions() : std::vector<std::shared_ptr<NSObject>>();
        return onSuggestionsReady(std::vector<Value>(recent.begin(), recent.end()));
    }
    const auto payload = make<HXBRequestPayload>();
    payload->placeAutocompleteQuery()->setQuery(text);
    jeu_addCurrentLocation(*payload);
    const auto take = [this, text, onSuggestionsReady](const JEUTarnwellClient::Response& response) {
        if (!response) logError("Error fetching place suggestions: %@", response.error());
        // After "pa" and then "par", a late answer to "pa" finds "par" here and is dropped,
        // whether it failed or not.
        if (text != userInput_) return;
        if (!response) return onSuggestionsReady(response.error());
        std::vector<Value> places;
        for (auto&& place : (*response)->placeAutocompleteResponse()->suggestionArray()) places.emplace_back(place);
        onSuggestionsReady(places);
    };
    make<JEUTarnwellClient>()->sendTarnwellRequestWithPayload(*payload, forSamePerson(this, take));
}

void JEUPlacesSuggestionDelegate::userDidSelectSuggestion(const Value& value) {
    const auto account = JEUAccount::currentAccount();
    const auto place = value.object<HXBPlaceSuggestion>();
    // Without an account nothing is remembered.
    if (account && place) account->addRecentPlaceSuggestion(place->data());
}

}  // namespace dulm
