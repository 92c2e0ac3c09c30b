/*
 * Supplies the lists that the user keeps for the assistant: teams, stocks and a television lineup.
 * What is followed lives in the current account's preferences, which are looked up afresh for each
 * call, so a change of account takes effect without any notice to these objects. Suggestions come
 * from elsewhere: teams are fetched once and searched in memory, while stocks and lineups are
 * asked of a server for the typed text. Picking a suggestion hands the same kind of value back to
 * be stored.
 */
#include "app/screens/settings/lists/followed.h"

#include "assistant/client/vey_error.h"
#include "fetcher/session/session_fetcher.h"
#include "foundation/categories/url_arguments.h"
#include "foundation/config/hosts.h"
#include "foundation/logging/log.h"
#include "platform/storage/json.h"
#include "platform/text/strings_table.h"
#include "platform/text/unicode.h"

namespace dulm {

static std::string veyTextForList(const char* key, const char* text) { return localizedStringForKey(key, text, "Vey"); }

// Wraps the message pointers as they are, so that textForObject and its like can get the typed
// message back with object<>().
template <class Message>
static std::vector<Value> valuesOf(const PBArrayOf<std::shared_ptr<Message>>& messages) {
    std::vector<Value> values;
    for (auto&& message : messages) values.emplace_back(message);
    return values;
}

// In the account's settings

static std::shared_ptr<JEUVeyAccountPreferences> assistantPreferences() {
    // Null without preferences for the account, and also until the server's configuration has
    // arrived. The callers then show an empty list and drop what they were to write, so nothing is
    // stored before that.
    const auto preferences = JEUVeyAccountPreferences::ofAccount(JEUAccount::currentAccount());
    return preferences && preferences->hasServerConfiguration() ? preferences : nullptr;
}

size_t JEUAbstractVeyMultistringDelegate::userSubscriptionCount() {
    const auto preferences = assistantPreferences();
    return preferences ? preferences->preferenceCountForKey(preferenceKey) : 0;
}

Value JEUAbstractVeyMultistringDelegate::userSubscriptionAtIndex(size_t index) {
    const auto preferences = assistantPreferences();
    return preferences ? preferences->preferenceForKey(preferenceKey, index) : Value();
}

std::vector<Value> JEUAbstractVeyMultistringDelegate::userSubscriptions() {
    const auto preferences = assistantPreferences();
    // A value that is missing or isn't an array counts as an empty list.
    const Value list = preferences ? preferences->objectForKeyedSubscript(preferenceKey) : Value();
    return list.getIf<Array>() ? *list.getIf<Array>() : Array();
}

void JEUAbstractVeyMultistringDelegate::userDidRemoveSubscriptionAtIndex(size_t index) {
    if (const auto preferences = assistantPreferences()) preferences->removePreferenceForKey(preferenceKey, index);
}

void JEUAbstractVeyMultistringDelegate::userDidSelectSuggestion(const Value& suggestion) {
    // Goes in at the front, so the latest pick stands at index 0 and the others move down by one.
    if (const auto preferences = assistantPreferences()) preferences->insertPreference(suggestion, preferenceKey, 0);
}

// Teams

static std::optional<std::string> sportName(const HXBTeam& team) {
    constexpr std::pair<const char*, const char*> names[] = {
        {"SPORT_BASKETBALL", "Basketball"}, {"SPORT_FOOTBALL", "Football"}, {"SPORT_BASEBALL", "Baseball"}, {"SPORT_HOCKEY", "Hockey"},
        {"SPORT_SOCCER", "Soccer"},         {"SPORT_RUGBY", "Rugby"},       {"SPORT_CRICKET", "Cricket"},   {"SPORT_TENNIS", "Tennis"}};
    // The number of the sport is the index into names, so the order of the table matters: 2 gives
    // Baseball. The cast makes a negative number huge, so that one comparison catches both ends.
    const auto sport = uint32_t(team.sport());
    if (!team.hasSport() || sport >= std::size(names)) return std::nullopt;
    return veyTextForList(names[sport].first, names[sport].second);
}

// The team's name comes before the player's. There is a text for any value, even one that is no
// team, and the search below relies on that when it dereferences the result.
std::optional<std::string> JEUSettingsMultistringSportsDelegate::textForObject(const Value& value) {
    const auto team = value.object<HXBTeam>();
    if (team && team->hasTeam()) return team->team();
    return team && team->hasPlayer() ? team->player() : veyTextForList("UNKNOWN_SPORTS_TEAM", "Unknown Sports Team");
}

std::optional<std::string> JEUSettingsMultistringSportsDelegate::subtextForObject(const Value& value) {
    const auto team = value.object<HXBTeam>();
    return team ? sportName(*team) : std::nullopt;
}

bool JEUSettingsMultistringSportsDelegate::isSameValue(const Value& one, const Value& other) {
    const auto team = one.object<HXBTeam>(), otherTeam = other.object<HXBTeam>();
    return team && otherTeam && isSameTeam(*team, *otherTeam);
}

void JEUSettingsMultistringSportsDelegate::fetchTeams() {
    isFetching_ = true;
    const auto payload = make<HXBRequestPayload>();
    payload->fetchStaticEntitiesQuery()->entityKindArray().add(HXBFetchStaticEntitiesQuery_EntityKind::Sports);
    const auto take = [this](const JEUTarnwellClient::Response& response) {
        // Cleared before the waiting search is told, so that a search begun from its callback
        // after an error can fetch again.
        isFetching_ = false;
        // Taken out before it is called, since the call may lead back into userDidType, which may
        // leave a new one there.
        const auto typed = std::exchange(whenFetched_, nullptr);
        if (!response) {
            logError("Error fetching sports teams: %@", response.error());
            return typed ? typed(response.error()) : void();
        }
        // Made only once an answer is here. After an error teams_ stays empty, and the next text
        // typed starts another fetch.
        teams_.emplace();
        // Filed under name and sport together: a basketball team "Owls" goes in as "Owls
        // Basketball".
        for (const Value& team : valuesOf((*response)->fetchStaticEntitiesResponse()->sportsEntities()->sportTeamPlayerArray()))
            teams_->setObject(team, format("%@ %@", *textForObject(team), subtextForObject(team).value_or("")));
        if (typed) typed({});
    };
    // The handler uses a plain this; weakly guards it against an answer that outlives the
    // delegate.
    make<JEUTarnwellClient>()->sendTarnwellRequestWithPayload(*payload, weakly(this, take));
}

void JEUSettingsMultistringSportsDelegate::userDidType(const std::string& text, Suggestions onSuggestionsReady) {
    if (!teams_) {
        // Each text replaces the one that waited before it: when "o" and then "oa" are typed
        // before the teams are here, "oa" alone gets an answer. On success this runs userDidType
        // again, which now finds teams_; an empty error stands for success.
        whenFetched_ = [=, this](const NSError& error) { error ? onSuggestionsReady(error) : userDidType(text, onSuggestionsReady); };
        // A fetch that is under way, such as the one from didMake, serves this text too.
        return isFetching_ ? void() : fetchTeams();
    }
    const auto name = [this](const Value& team) { return lowercase(*textForObject(team) + " " + subtextForObject(team).value_or("")); };
    // Compares in lower case, so capitals don't affect the order; the sport decides between equal
    // names.
    const auto byName = [&](const Value& one, const Value& other) { return name(one) < name(other); };
    constexpr size_t mostHits = 16;
    onSuggestionsReady(teams_->objectsForKey(text, mostHits, byName).value_or(Array()));
}

// Stocks

std::optional<std::string> JEUSettingsMultistringStockDelegate::textForObject(const Value& value) {
    const auto stock = value.object<HXBStock>();
    const std::string symbol = stock ? stock->symbol() : "", name = stock ? stock->description_p() : "";
    if (symbol.empty() && name.empty()) return veyTextForList("UNKNOWN_STOCK", "Unknown Stock");
    // With one of the two empty, joining them gives the other without a dash. With both it reads
    // like "OAK+ — Oak & Sons".
    return symbol.empty() || name.empty() ? symbol + name : format("%@ — %@", symbol, name);
}

bool JEUSettingsMultistringStockDelegate::isSameValue(const Value& one, const Value& other) {
    const auto stock = one.object<HXBStock>(), otherStock = other.object<HXBStock>();
    return stock && otherStock && isSameStock(*stock, *otherStock);
}

static std::shared_ptr<HXBStock> stockFromMatch(const Value& match) {
    const auto stock = make<HXBStock>();
    const std::string symbol = match["t"].string(), name = match["n"].string(), exchange = match["e"].string(), id = match["id"].string();
    // Fields that the match lacks stay unset in the message instead of being set to empty text or
    // zero.
    if (!symbol.empty()) stock->setSymbol(symbol);
    if (!name.empty()) stock->setDescription_p(name);
    if (!exchange.empty()) stock->setExchange(exchange);
    if (!id.empty()) stock->setGin(uint64_t(match["id"].int64()));
    return stock;
}

static Result<std::vector<Value>> stocksFromAnswer(const std::optional<Data>& data, const NSError& error) {
    // A transport error comes first, and the body is then not looked at. A missing body is parsed
    // as empty data.
    const Result<Value> json = error ? Result<Value>(error) : valueFromJsonData(data.value_or(Data()));
    if (!json) {
        logError("%@", json.error());
        // The type tells the two failures apart: Network when no answer came, BadResponse when it
        // couldn't be parsed. The cause goes along.
        return JEUVeyError::errorWithType(error ? JEUVeyError::Network : JEUVeyError::BadResponse, json.error());
    }
    // An empty array is a good answer without hits; a missing one, or something else in its place,
    // is an error.
    const auto* matches = (*json)["matches"].getIf<Array>();
    if (!matches) {
        logError("Invalid response: %@", *json);
        return JEUVeyError::errorWithType(JEUVeyError::BadResponse);
    }
    std::vector<Value> stocks;
    for (const Value& match : *matches)
        if (match.getIf<Dictionary>()) stocks.emplace_back(stockFromMatch(match));
    return stocks;
}

void JEUSettingsMultistringStockDelegate::userDidType(const std::string& text, Suggestions onSuggestionsReady) {
    // Answers at once and spares the request.
    if (text.empty()) return onSuggestionsReady(std::vector<Value>());
    // Without escaping, the "&" in "k & s" would end the argument q.
    const std::string query = "/symbols/match?matchtype=matchpublic&q=" + bvk_stringByEscapingForURLArgument(text);
    BVKSessionFetcher::fetcherWithURLString(hosts::https(hosts::finance, query))
        ->beginFetchWithCompletionHandler([onSuggestionsReady](const std::optional<Data>& data, const NSError& error) {
            onSuggestionsReady(stocksFromAnswer(data, error));
        });
}

// Television

std::optional<std::string> JEUSettingsMultistringTVLineupDelegate::textForObject(const Value& value) {
    const auto lineup = value.object<HXBTarnwellConfiguration_TvLineup>();
    return lineup ? std::optional(lineup->displayString()) : std::nullopt;
}

std::optional<std::string> JEUSettingsMultistringTVLineupDelegate::subtextForObject(const Value& value) {
    const auto lineup = value.object<HXBTarnwellConfiguration_TvLineup>();
    return lineup ? std::optional(lineup->zipcode()) : std::nullopt;
}

void JEUSettingsMultistringTVLineupDelegate::userDidType(const std::string& text, Suggestions onSuggestionsReady) {
    const auto payload = make<HXBRequestPayload>();
    // Whatever is typed goes out as the zip code, with one request for each call; the server
    // decides what matches.
    payload->tvLineupQuery()->setZipcode(text);
    make<JEUTarnwellClient>()->sendTarnwellRequestWithPayload(*payload, [onSuggestionsReady](const JEUTarnwellClient::Response& response) {
        if (!response) {
            logError("Error fetching TV lineups: %@", response.error());
            return onSuggestionsReady(response.error());
        }
        onSuggestionsReady(valuesOf((*response)->tvLineupResponse()->tvLineupArray()));
    });
}

// The index doesn't matter, as there is one lineup at most. It is kept as a single object under a
// key of its own, not in a list under preferenceKey.
Value JEUSettingsMultistringTVLineupDelegate::userSubscriptionAtIndex(size_t) {
    if (const auto preferences = assistantPreferences()) return preferences->objectForKeyedSubscript(kJEUPrefQuembaVeyTVLineup);
    logError("Tried to access Vey preferences before server configuration arrived.");
    return {};
}

// Storing a null value is the removal: userSubscriptionCount then finds null and gives 0.
void JEUSettingsMultistringTVLineupDelegate::userDidRemoveSubscriptionAtIndex(size_t) { userDidSelectSuggestion({}); }

void JEUSettingsMultistringTVLineupDelegate::userDidSelectSuggestion(const Value& suggestion) {
    if (const auto preferences = assistantPreferences()) preferences->setObject(suggestion, kJEUPrefQuembaVeyTVLineup);
}

}  // namespace dulm
