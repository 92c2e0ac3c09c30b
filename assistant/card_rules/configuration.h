#pragma once
#include "messages/assistant/configuration.proto.h"
#include "messages/assistant/sport_score_entry.proto.h"

namespace dulm {

// The parts of an account's settings that are more than a switch: video providers, the TV line-up, teams and stocks.

using HXBTvVideoConfiguration = HXBTarnwellConfiguration_TvVideoConfiguration;
using HXBVodProvider = HXBTarnwellConfiguration_TvVideoConfiguration_VodProvider;
using HXBVodProviderValue = HXBTarnwellConfiguration_TvVideoConfiguration_VodProvider_Provider;
using HXBTeam = HXBTarnwellConfiguration_Sports_SportTeamPlayer;
using HXBStock = HXBTarnwellConfiguration_StockQuotes_StockData;

std::optional<HXBVodProviderValue> VODProviderValueFromPrefsString(std::string_view key);  // none for any other setting's key
std::shared_ptr<HXBVodProvider> VODProviderWithProvider(const HXBTvVideoConfiguration& configuration, HXBVodProviderValue provider);
void addVODProviderWithProvider(HXBTvVideoConfiguration& configuration, HXBVodProviderValue provider);  // unless it is there
void removeVODProviderWithProvider(HXBTvVideoConfiguration& configuration, HXBVodProviderValue provider);

void clearTVLineup(HXBTvVideoConfiguration& configuration);  // leaves one of empty texts, which tells the server to forget its own
bool isTVLineupValid(const HXBTvVideoConfiguration& configuration);

// By the server's identifier where either has one, else by name.
bool isSameTeam(const HXBTeam& team, const HXBTeam& other);
bool isSameStock(const HXBStock& stock, const HXBStock& other);

}  // namespace dulm
