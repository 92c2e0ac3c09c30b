#include "simulator/services/assistant_service.h"

#include "foundation/config/hosts.h"
#include "messages/assistant/entry.proto.h"
#include "messages/assistant/place_entries.proto.h"
#include "messages/assistant/sport_score_entry.proto.h"
#include "platform/base/format.h"
#include "platform/base/text.h"
#include "simulator/services/accounts_service.h"

namespace dulm::services {

constexpr const char* cardsOnAtFirst[] = {"NotificationsEnabled", "Weather", "Traffic", "Flights", "Sports", "Stocks", "WhatToWatchTV"};
constexpr struct {
    const char *name, *town;
    double latitude, longitude;
} knownPlaces[] = {
    {"1 Harbour Road", "Marlin Bay", 47.3661, 8.5412},
    {"12 Harbour View", "Marlin Bay", 47.3648, 8.5467},
    {"8 Clockmaker Lane", "Oakhollow", 47.3779, 8.5403},
    {"40 Orchard Street", "Oakhollow", 47.3902, 8.5158},
};
constexpr struct {
    const char* name;
    HXBSport sport;
} knownTeams[] = {{"Marlin Bay Rovers", HXBSport::Soccer},
                  {"Marlin Bay Gulls", HXBSport::Baseball},
                  {"Oakhollow Owls", HXBSport::Hockey},
                  {"Oakhollow Giants", HXBSport::Basketball}};
constexpr const char* knownCarriers[] = {"Antenna", "Cable", "Satellite"};

// Settings

std::shared_ptr<HXBTarnwellConfiguration> AssistantService::firstSettings() {
    const auto configuration = make<HXBTarnwellConfiguration>();
    for (const char* card : cardsOnAtFirst) {
        const auto setting = make<HXBTarnwellConfiguration_Setting>();
        setting->setKey(std::string("kJEUPrefQuembaVey") + card);
        setting->setBoolValue(true);
        configuration->settingArray().add(setting);
    }
    return configuration;
}

static std::string nameOfTeam(const HXBTarnwellConfiguration_Sports_SportTeamPlayer& team) {
    return team.hasKnowledgeBaseId() ? team.knowledgeBaseId() : format("%d/%@/%@", int32_t(team.sport()), team.team(), team.player());
}

static std::string nameOfStock(const HXBTarnwellConfiguration_StockQuotes_StockData& stock) {
    return stock.hasGin() ? std::to_string(stock.gin()) : format("%@:%@", stock.exchange(), stock.symbol());
}

/// Each change puts an end to what has its name, and comes first in the list unless it is one that `goes`.
template <class List>
static void changeAssistantList(const List& list, const List& changes, auto nameOf, auto goes) {
    for (auto&& change : changes) {
        const auto before = list.vector();
        list.removeAll();
        if (!goes(*change)) list.add(change);
        for (const auto& one : before)
            if (nameOf(*one) != nameOf(*change)) list.add(one);
    }
}

static void changeAssistantSettings(HXBTarnwellConfiguration& kept, const HXBTarnwellConfiguration& changes) {
    const auto isDeleted = [](auto& one) { return one.deleted(); };
    const auto video = changes.tvVideoConfiguration();
    changeAssistantList(
        kept.settingArray(), changes.settingArray(), [](auto& one) { return one.key(); },
        [](auto& one) { return !one.hasBoolValue() && !one.hasIntValue() && !one.hasStringValue(); });
    changeAssistantList(kept.sports()->sportTeamPlayerArray(), changes.sports()->sportTeamPlayerArray(), nameOfTeam,
                        [](auto& one) { return one.hidden(); });
    changeAssistantList(kept.stockQuotes()->stockDataArray(), changes.stockQuotes()->stockDataArray(), nameOfStock, isDeleted);
    changeAssistantList(
        kept.tvVideoConfiguration()->vodProviderArray(), video->vodProviderArray(), [](auto& one) { return one.provider(); }, isDeleted);
    if (video->hasTvLineup()) kept.tvVideoConfiguration()->setTvLineup(video->tvLineup());
}

static std::shared_ptr<HXBEntryTree> treeOfPlaces(const std::map<HXBLocation_Alias, std::string>& places) {
    const auto tree = make<HXBEntryTree>();
    for (const auto& [alias, address] : places) {
        const auto entry = make<HXBEntry>();
        entry->setType(HXBEntryType::FrequentPlace);
        entry->frequentPlaceEntry()->frequentPlace()->location()->setAlias(alias);
        entry->frequentPlaceEntry()->frequentPlace()->location()->setAddress(address);
        if (!address.empty()) tree->root()->entryArray().add(entry);
    }
    return tree;
}

Value AssistantService::kept() const {
    Dictionary all;
    for (const auto& [userID, account] : accounts_)
        all[userID] = Dictionary{{"isOptedIn", account.isOptedIn},
                                 {"settings", account.configuration->data()},
                                 {"places", treeOfPlaces(account.places)->data()}};
    return all;
}

void AssistantService::restore(const Value& kept) {
    const auto* all = kept.getIf<Dictionary>();
    for (const auto& [userID, said] : all ? *all : Dictionary()) {
        const auto *settings = said["settings"].getIf<Data>(), *places = said["places"].getIf<Data>();
        if (!settings || !places) continue;
        Account account{.isOptedIn = said["isOptedIn"].boolean(), .configuration = parseFromData<HXBTarnwellConfiguration>(*settings)};
        for (auto&& entry : parseFromData<HXBEntryTree>(*places)->root()->entryArray()) {
            const auto place = entry->frequentPlaceEntry()->frequentPlace()->location();
            account.places[place->alias()] = place->address();
        }
        accounts_[userID] = std::move(account);
    }
}

void AssistantService::optIn(const User& user, bool optsIn) {
    Account& account = accounts_[user.id];
    if (std::exchange(account.isOptedIn, optsIn) != optsIn) say(user.email + (optsIn ? " has opted in" : " has opted out"));
}

void AssistantService::change(const User& user, const HXBTarnwellConfiguration& changes) {
    changeAssistantSettings(*accounts_[user.id].configuration, changes);
}

/// The error's code; 0 for none. Who has opted out on another device hears just that.
int32_t AssistantService::answerSettings(const User& user, const HXBRequestPayload& asked, HXBResponsePayload& answer) {
    const auto query = asked.configurationQuery();
    if (query->hasOptInToTarnwell())
        optIn(user, query->optInToTarnwell());
    else if (!accounts_.contains(user.id))
        optIn(user, true);  // it was said to services that have forgotten it, or to another home's
    Account& account = accounts_[user.id];
    if (!account.isOptedIn && !query->hasOptInToTarnwell()) return answer.configurationResponse()->setOptInToTarnwell(false), 0;

    const auto actions = asked.actionsQuery()->executedUserActionArray();
    for (auto&& done : actions)
        if (done->action()->type() != HXBAction_Type::EditPlace || !done->editedPlace()->hasAlias()) return unknownAction;

    for (auto&& done : actions) account.places[done->editedPlace()->alias()] = trim(done->editedPlace()->address());
    changeAssistantSettings(*account.configuration, *asked.configurationQuery()->tarnwellConfiguration());
    if (asked.hasConfigurationQuery()) answer.configurationResponse()->setTarnwellConfiguration(account.configuration);
    if (asked.hasConfigurationQuery()) answer.configurationResponse()->setOptInToTarnwell(account.isOptedIn);
    for (auto&& interest : asked.entryQuery()->interestArray())
        if (interest->targetDisplay() == HXBInterest_TargetDisplay::Settings)
            answer.entryResponse()->entryTreeArray().add(treeOfPlaces(account.places));
    return 0;
}

// What it knows of the world

static void listKnownTeams(HXBSportsTeams& teams) {
    for (const auto& known : knownTeams) {
        const auto team = make<HXBTarnwellConfiguration_Sports_SportTeamPlayer>();
        team->setSport(known.sport);
        team->setTeam(known.name);
        team->setKnowledgeBaseId(format("/team/%d", teams.sportTeamPlayerArray().size()));
        teams.sportTeamPlayerArray().add(team);
    }
}

static void listKnownLineups(const std::string& zipcode, HXBTvLineupResponse& answer) {
    if (zipcode.size() < 4) return;
    for (const char* carrier : knownCarriers) {
        const auto lineup = make<HXBTarnwellConfiguration_TvLineup>();
        lineup->setDisplayString(format("%@ (%@)", carrier, zipcode));
        lineup->setLineupId(format("%@-%@", zipcode, lowercaseAscii(carrier)));
        lineup->setZipcode(zipcode);
        answer.tvLineupArray().add(lineup);
    }
}

static void suggestKnownPlaces(const std::string& typed, HXBPlaceAutocompleteResponse& answer) {
    for (const auto& known : knownPlaces) {
        if (lowercaseAscii(format("%@, %@", known.name, known.town)).find(lowercaseAscii(typed)) == std::string::npos) continue;
        const auto suggestion = make<HXBPlaceSuggestion>();
        suggestion->setDescription_p(known.name);
        suggestion->setSubDescription(known.town);
        suggestion->reference()->setToken(format("place:%@", known.name));
        answer.suggestionArray().add(suggestion);
    }
}

static bool describeKnownPlace(const HXBPlaceReference& reference, HXBLocation& location) {
    for (const auto& known : knownPlaces) {
        if (reference.token() != format("place:%@", known.name)) continue;
        location.setAddress(format("%@, %@", known.name, known.town));
        location.setLat(known.latitude);
        location.setLng(known.longitude);
    }
    return location.hasAddress();
}

/// The error's code; 0 for none.
static int32_t answerLookUps(const HXBRequestPayload& asked, HXBResponsePayload& answer) {
    if (asked.hasPlaceDetailsQuery() &&
        !describeKnownPlace(*asked.placeDetailsQuery()->reference(), *answer.placeDetailsResponse()->location()))
        return AssistantService::unknownPlace;
    if (asked.hasPlaceAutocompleteQuery()) suggestKnownPlaces(asked.placeAutocompleteQuery()->query(), *answer.placeAutocompleteResponse());
    if (!asked.fetchStaticEntitiesQuery()->entityKindArray().empty())
        listKnownTeams(*answer.fetchStaticEntitiesResponse()->sportsEntities());
    if (asked.hasTvLineupQuery()) listKnownLineups(asked.tvLineupQuery()->zipcode(), *answer.tvLineupResponse());
    return 0;
}

// The door

bool AssistantService::serves(const Request& request) const {
    return request.host == hosts::apis && request.path == "/tarnwell/v1/request";
}

ServerAnswer AssistantService::answer(const Request& request) {
    const auto asked = make<HXBRequestPayload>();
    try {
        asked->mergeFromData(Data(request.body));
    } catch (const NSException&) { return textAnswer(400, "That is no request."); }
    if (request.method != "POST" || !asked->hasClientDescription() || !asked->sensorSignals()->hasLocale())
        return textAnswer(400, "Who is asking?");

    const auto answer = make<HXBResponsePayload>();
    if (asked->hasUnregisterPushesQuery()) {  // to know the token is proof enough
        ++endedPushes_;
    } else {
        const Access access = userOf(all(), request, hosts::https(hosts::apis, "/auth/quembavey"));
        if (!access) return access.refusal;
        int32_t error = answerLookUps(*asked, *answer);
        if (!error && (asked->hasConfigurationQuery() || asked->hasEntryQuery() || asked->hasActionsQuery()))
            error = answerSettings(*access.user, *asked, *answer);
        if (error) answer->clear();
        if (error) answer->setErrorCode(error);
    }
    return textAnswer(200, answer->data().string(), "application/x-protobuf");
}

static Dictionary reportOfAssistantSettings(const HXBTarnwellConfiguration& configuration) {
    Dictionary settings;
    Array teams, stocks, providers;
    for (auto&& one : configuration.settingArray())
        settings[one->key()] = one->hasStringValue() ? Value(one->stringValue()) : Value(one->intValue() + one->boolValue());
    for (auto&& one : configuration.sports()->sportTeamPlayerArray()) teams.emplace_back(one->team());
    for (auto&& one : configuration.stockQuotes()->stockDataArray()) stocks.emplace_back(one->symbol());
    for (auto&& one : configuration.tvVideoConfiguration()->vodProviderArray()) providers.emplace_back(int32_t(one->provider()));
    const std::string lineup = configuration.tvVideoConfiguration()->tvLineup()->lineupId();
    return {{"settings", settings}, {"teams", teams}, {"stocks", stocks}, {"providers", providers}, {"lineup", lineup}};
}

Value AssistantService::report() const {
    Dictionary all{{"endedPushes", endedPushes_}};
    for (const auto& [userID, account] : accounts_) {
        Dictionary one = reportOfAssistantSettings(*account.configuration);
        one["isOptedIn"] = account.isOptedIn;
        for (const auto& [alias, address] : account.places) one[alias == HXBLocation_Alias::Home ? "home" : "work"] = address;
        all[userID] = one;
    }
    return all;
}

}  // namespace dulm::services
