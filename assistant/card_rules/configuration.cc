/*
 * Finds, changes and compares the video providers, TV line-up, teams and stocks in configuration
 * messages. A preference key becomes a provider value through a fixed table, and that value then
 * serves to find, add or remove an entry. Adding and removing both search with
 * VODProviderWithProvider, so they agree on which entry stands for a provider. The changes are
 * made in the caller's own message.
 */
#include "assistant/card_rules/configuration.h"

#include "assistant/card_rules/support.h"
#include "foundation/categories/collections.h"
#include "foundation/config/preference_keys.h"

namespace dulm {

constexpr struct {
    const char* key;
    HXBVodProviderValue provider;
} providerKeys[] = {
    {kJEUPrefQuembaVeyVODProviderNetflix, HXBVodProviderValue::Netflix},
    {kJEUPrefQuembaVeyVODProviderHuluPlus, HXBVodProviderValue::HuluPlus},
    {kJEUPrefQuembaVeyVODProviderHboGo, HXBVodProviderValue::Hbogo},
    {kJEUPrefQuembaVeyVODProviderAmazonPrime, HXBVodProviderValue::AmazonPrime},
    {kJEUPrefQuembaVeyVODProviderRedbox, HXBVodProviderValue::Redbox},
    {kJEUPrefQuembaVeyVODProviderBBCiPlayer, HXBVodProviderValue::BbcIplayer},
    {kJEUPrefQuembaVeyVODProviderItvPlayer, HXBVodProviderValue::ItvPlayer},
    {kJEUPrefQuembaVeyVODProviderSkyGo, HXBVodProviderValue::SkyGo},
    {kJEUPrefQuembaVeyVODProviderFourod, HXBVodProviderValue::Fourod},
    {kJEUPrefQuembaVeyVODProviderDemand5, HXBVodProviderValue::Demand5},
    {kJEUPrefQuembaVeyVODProviderLovefilm, HXBVodProviderValue::Lovefilm},
};

std::optional<HXBVodProviderValue> VODProviderValueFromPrefsString(std::string_view key) {
    // Compares the text of the keys and not their addresses, as one side is a string_view.
    for (const auto& row : providerKeys)
        if (key == row.key) return row.provider;
    return std::nullopt;
}

std::shared_ptr<HXBVodProvider> VODProviderWithProvider(const HXBTvVideoConfiguration& configuration, HXBVodProviderValue provider) {
    // One that this phone doesn't know has no value, and would read as the first.
    return firstMessageWhere(configuration.vodProviderArray(), [&](auto& one) { return one.hasProvider() && one.provider() == provider; });
}

void addVODProviderWithProvider(HXBTvVideoConfiguration& configuration, HXBVodProviderValue provider) {
    // Keeps repeated calls from piling up entries for the same provider.
    if (VODProviderWithProvider(configuration, provider)) return;
    const auto added = make<HXBVodProvider>();
    added->setProvider(provider);
    configuration.vodProviderArray().add(added);
}

void removeVODProviderWithProvider(HXBTvVideoConfiguration& configuration, HXBVodProviderValue provider) {
    const auto found = VODProviderWithProvider(configuration, provider);
    // Puts an array without the entry in the place of the old one. If there is no such entry, the
    // message stays as it was.
    if (found) configuration.setVodProviderArray(arrayByRemovingObject(configuration.vodProviderArray().vector(), found));
}

void clearTVLineup(HXBTvVideoConfiguration& configuration) {
    const auto lineup = make<HXBTarnwellConfiguration_TvLineup>();
    lineup->setDisplayString("");
    lineup->setLineupId("");
    lineup->setZipcode("");
    configuration.setTvLineup(lineup);
}

bool isTVLineupValid(const HXBTvVideoConfiguration& configuration) {
    // Looks at the content of the text, not its presence: clearTVLineup sets the fields too, but
    // to empty texts, and such a line-up must not pass.
    return !configuration.tvLineup()->displayString().empty() && configuration.tvLineup()->hasLineupId();
}

bool isSameTeam(const HXBTeam& team, const HXBTeam& other) {
    // One identifier is enough to leave the names out: a team that has one isn't matched to a team
    // without by equal sport, team and player.
    if (team.hasKnowledgeBaseId() || other.hasKnowledgeBaseId()) return team.knowledgeBaseId() == other.knowledgeBaseId();
    return team.sport() == other.sport() && team.team() == other.team() && team.player() == other.player();
}

bool isSameStock(const HXBStock& stock, const HXBStock& other) {
    if (stock.hasGin() || other.hasGin()) return stock.gin() == other.gin();
    // The same symbol at two exchanges makes two stocks.
    return stock.exchange() == other.exchange() && stock.symbol() == other.symbol();
}

}  // namespace dulm
