#pragma once
#include <array>

#include "messages/assistant/sport_score_entry.proto.h"

namespace dulm {

// The texts of a game's card, in the phone's time zone. A team or a period that isn't there is null.

using HXBGame = HXBSportScoreEntry;
using HXBGamePeriod = HXBSportScoreEntry_Period;

bool isInProgress(const HXBGame& game);  // also while it is suspended
bool isDone(const HXBGame& game);
bool willStartLater(const HXBGame& game);
std::shared_ptr<HXBSportScoreEntry_SportEntity> firstSportEntity(const HXBGame& game);
std::shared_ptr<HXBSportScoreEntry_SportEntity> secondSportEntity(const HXBGame& game);

bool anyScoresExist(const HXBGamePeriod& period);
bool isInProgress(const HXBGamePeriod& period);                     // or over
int64_t currentPeriodIndex(const HXBGame& game);                    // by counting those; -1 before the first
std::shared_ptr<HXBGamePeriod> currentPeriod(const HXBGame& game);  // the last before one that has nothing
std::optional<int64_t> currentPeriodNumber(const HXBGame& game);

std::string statusText(const HXBGame& game);  // "Second half, 61:12", "Final, Yesterday"
std::string dateStringForDate(Date date, bool includeTime);
std::string longDateStringForDate(Date date, bool includeTime);  // never "Today"
std::string periodString(const HXBGame& game, int64_t number);
std::optional<std::string> nameForInning(int64_t number);  // of the first eleven
std::string elapsedTimeString(int64_t seconds);            // "01:02:05"
std::string soccerTimeFromPeriod(int64_t period, int64_t elapsedSeconds);
std::string soccerTimeString(int64_t seconds);

std::string shortPeekContent(const HXBGame& game);
std::optional<std::string> subtitleText(const HXBGame& game);
std::string backgroundResourceName(const HXBGame& game);  // empty for a sport without a picture

enum class SportStat { Wins, Losses, Ties, WinPercentage, GamesBack, GamesPlayed, TeamPoints, Streak, Conference, LastTenRecord, Rank };
using SportStatRow = std::array<std::string, 3>;                                     // the heading, then each team's value
void addStat(const HXBGame& game, SportStat stat, std::vector<SportStatRow>& rows);  // unless neither team has one

}  // namespace dulm
