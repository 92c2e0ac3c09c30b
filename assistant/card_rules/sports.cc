#include "assistant/card_rules/sports.h"

#include "assistant/card_rules/support.h"
#include "foundation/categories/date_text.h"

namespace dulm {

using GameStatus = HXBSportScoreEntry_StatusCode;

constexpr int64_t firstExtraInning = 10, soccerShootoutPeriod = 5;
constexpr const char *gameDayTemplate = "MMMM d", *gameTimeTemplate = "jmmv";

constexpr VeyText hockeyPeriodNames[] = {{"SPORT_PERIOD_FIRST_PERIOD", "First period"},
                                         {"SPORT_PERIOD_SECOND_PERIOD", "Second period"},
                                         {"SPORT_PERIOD_THIRD_PERIOD", "Third period"}};
constexpr VeyText halfNames[] = {{"SPORT_PERIOD_FIRST_HALF", "First half"}, {"SPORT_PERIOD_SECOND_HALF", "Second half"}};
constexpr VeyText quarterNames[] = {{"SPORT_PERIOD_FIRST_QUARTER", "First quarter"},
                                    {"SPORT_PERIOD_SECOND_QUARTER", "Second quarter"},
                                    {"SPORT_PERIOD_THIRD_QUARTER", "Third quarter"},
                                    {"SPORT_PERIOD_FOURTH_QUARTER", "Fourth quarter"}};
constexpr VeyText inningNames[] = {
    {"SPORT_PERIOD_INNING_1", "1st Inning"},   {"SPORT_PERIOD_INNING_2", "2nd Inning"},   {"SPORT_PERIOD_INNING_3", "3rd Inning"},
    {"SPORT_PERIOD_INNING_4", "4th Inning"},   {"SPORT_PERIOD_INNING_5", "5th Inning"},   {"SPORT_PERIOD_INNING_6", "6th Inning"},
    {"SPORT_PERIOD_INNING_7", "7th Inning"},   {"SPORT_PERIOD_INNING_8", "8th Inning"},   {"SPORT_PERIOD_INNING_9", "9th Inning"},
    {"SPORT_PERIOD_INNING_10", "10th Inning"}, {"SPORT_PERIOD_INNING_11", "11th Inning"},
};
constexpr const char* nearDayKeys[] = {"SPORT_YESTERDAY", "SPORT_TODAY", "SPORT_TOMORROW"};
constexpr const char* sportBackgrounds[] = {"bg_vey_sports_basketball", "bg_vey_sports_football", "bg_vey_sports_baseball",
                                            "bg_vey_sports_hockey",     "bg_vey_sports_soccer",   "bg_vey_sports_rugby",
                                            "bg_vey_sports_cricket"};
constexpr VeyText statHeadings[] = {
    // In the order of SportStat.
    {"SPORT_STATS_HEADER_WINS", "W"},          {"SPORT_STATS_HEADER_LOSSES", "L"},
    {"SPORT_STATS_HEADER_TIES", "T"},          {"SPORT_STATS_HEADER_WIN_PERCENTAGE", "PCT"},
    {"SPORT_STATS_HEADER_GAMES_BACK", "GB"},   {"SPORT_STATS_HEADER_GAMES_PLAYED", "P"},
    {"SPORT_STATS_HEADER_TEAM_POINTS", "PTS"}, {"SPORT_STATS_HEADER_STREAK", "STRK"},
    {"SPORT_STATS_HEADER_CONFERENCE", "CONF"}, {"SPORT_STATS_HEADER_LAST_TEN_RECORD", "L10"},
    {"SPORT_STATS_HEADER_RANK", "#"},
};

// How the game stands

bool isInProgress(const HXBGame& game) { return game.statusCode() == GameStatus::InProgress || game.statusCode() == GameStatus::Suspended; }
bool isDone(const HXBGame& game) { return game.statusCode() == GameStatus::Done; }

bool willStartLater(const HXBGame& game) {
    const GameStatus status = game.statusCode();
    return status == GameStatus::Delayed || status == GameStatus::NotStarted || status == GameStatus::Postponed;
}

static std::shared_ptr<HXBSportScoreEntry_SportEntity> teamAt(const HXBGame& game, size_t index) {
    return index < game.sportEntityArray().size() ? game.sportEntityArray()[index] : nullptr;
}

std::shared_ptr<HXBSportScoreEntry_SportEntity> firstSportEntity(const HXBGame& game) { return teamAt(game, 0); }
std::shared_ptr<HXBSportScoreEntry_SportEntity> secondSportEntity(const HXBGame& game) { return teamAt(game, 1); }

bool anyScoresExist(const HXBGamePeriod& period) {
    const auto scores = period.scoreArray();
    return std::any_of(scores.begin(), scores.end(), [](const std::string& score) { return !score.empty(); });
}

bool isInProgress(const HXBGamePeriod& period) { return period.timeSeconds() > 0 || anyScoresExist(period); }

int64_t currentPeriodIndex(const HXBGame& game) {
    const auto periods = game.periodArray();
    return std::count_if(periods.begin(), periods.end(), [](const auto& period) { return isInProgress(*period); }) - 1;
}

/// Counted from 1; 0 when there is none.
static size_t positionOfCurrentPeriod(const HXBGame& game) {
    if (!isInProgress(game)) return 0;
    const auto periods = game.periodArray();
    size_t begun = 0;
    while (begun < periods.size() && (!periods[begun]->scoreArray().empty() || periods[begun]->timeSeconds() > 0)) ++begun;
    return begun;
}

static int64_t numberOfPeriodAt(const HXBGame& game, size_t position) {
    const auto period = game.periodArray()[position - 1];
    return period->hasNumber() ? period->number() : int64_t(position);
}

std::shared_ptr<HXBGamePeriod> currentPeriod(const HXBGame& game) {
    const size_t position = positionOfCurrentPeriod(game);
    return position ? game.periodArray()[position - 1] : nullptr;
}

std::optional<int64_t> currentPeriodNumber(const HXBGame& game) {
    const size_t position = positionOfCurrentPeriod(game);
    return position ? std::optional(numberOfPeriodAt(game, position)) : std::nullopt;
}

// The status line

static std::string finalStatusText(const HXBGame& game, const std::string& day) {
    using Type = HXBSportScoreEntry_Period_PeriodType;
    if (const size_t periods = game.periodArray().size()) {
        const int64_t number = numberOfPeriodAt(game, periods);
        const Type type = game.periodArray()[periods - 1]->periodType();
        const bool isBaseball = game.sport() == HXBSport::Baseball;
        if (isBaseball && number >= firstExtraInning) return VeyText{"SPORT_SCORE_FINAL_EXTRA_INNINGS", "Final/%d, %@"}(number, day);
        if (!isBaseball && type == Type::Shootouts) return VeyText{"SPORT_SCORE_FINAL_SHOOTOUT", "Final SO, %@"}(day);
        if (!isBaseball && type == Type::Overtime) return VeyText{"SPORT_SCORE_FINAL_OVERTIME", "Final OT, %@"}(day);
    }
    return VeyText{"SPORT_SCORE_FINAL", "Final, %@"}(day);
}

static std::string runningStatusText(const HXBGame& game, const std::string& day) {
    const int64_t index = currentPeriodIndex(game);
    if (index < 0) return day;
    const auto period = game.periodArray()[size_t(index)];
    const int64_t number = currentPeriodNumber(game).value_or(index + 1);  // none when the first period came empty
    if (!period->hasTimeSeconds()) return periodString(game, number);
    const int64_t seconds = period->timeSeconds();
    const std::string clock = game.sport() == HXBSport::Soccer ? soccerTimeFromPeriod(number, seconds) : elapsedTimeString(seconds);
    return VeyText{"SPORT_SCORE_IN_PROGRESS", "%@, %@"}(periodString(game, number), clock);
}

std::string statusText(const HXBGame& game) {
    const Date start = dateOfSeconds(game.startTimeSeconds());
    const std::string day = dateStringForDate(start, game.statusCode() == GameStatus::NotStarted);
    switch (game.statusCode()) {
        case GameStatus::Done:
            return finalStatusText(game, day);
        case GameStatus::InProgress:
            return runningStatusText(game, day);
        case GameStatus::NotStarted:
            return day;
        case GameStatus::Postponed:
            return VeyText{"SPORT_POSTPONED_FORMAT", "Postponed, %@"}(day);
        case GameStatus::Suspended:
            return VeyText{"SPORT_SUSPENDED_FORMAT", "Suspended, %@"}(day);
        case GameStatus::Withdrawn:
            return VeyText{"SPORT_WITHDRAWN_FORMAT", "Withdrawn, %@"}(day);
        case GameStatus::Tbd:
            return longDateStringForDate(start, false);
        default:
            return stringWithDateStyle(start, NSDateFormatter::ShortStyle, NSDateFormatter::ShortStyle);
    }
}

// Dates, periods and clocks

std::string dateStringForDate(Date date, bool includeTime) {
    const int days = numberOfDaysFromDate(NSCalendar::currentCalendar(), Date::now(), date);
    if (days < -1 || days > 1) return longDateStringForDate(date, includeTime);
    const std::string key = nearDayKeys[days + 1];
    return includeTime ? VeyText{key + "_TIME"}(stringWithFormatTemplate(date, gameTimeTemplate)) : VeyText{key}();
}

std::string longDateStringForDate(Date date, bool includeTime) {
    return stringWithFormatTemplate(date, std::string(gameDayTemplate) + (includeTime ? gameTimeTemplate : ""));
}

static std::optional<std::string> numberedName(std::span<const VeyText> names, int64_t number) {
    return number >= 1 && number <= std::ssize(names) ? std::optional(names[size_t(number - 1)]()) : std::nullopt;
}

std::optional<std::string> nameForInning(int64_t number) { return numberedName(inningNames, number); }

std::string periodString(const HXBGame& game, int64_t number) {
    const auto orOvertime = [&](std::span<const VeyText> names) {
        return numberedName(names, number).value_or(VeyText{"SPORT_PERIOD_OVERTIME", "Overtime"}());
    };
    switch (game.sport()) {
        case HXBSport::Baseball:
            return nameForInning(number).value_or(VeyText{"SPORT_PERIOD_BASEBALL_12_PLUS", "Inning %d"}(number));
        case HXBSport::Hockey:
            return orOvertime(hockeyPeriodNames);
        case HXBSport::Soccer:
        case HXBSport::Rugby:
            return orOvertime(halfNames);
        case HXBSport::Basketball:
            return game.isNcaa() ? orOvertime(halfNames) : orOvertime(quarterNames);
        case HXBSport::Football:
            return orOvertime(quarterNames);
        default:
            return VeyText{"SPORT_PERIOD_DEFAULT_FORMAT", "Period %d"}(number);
    }
}

std::string elapsedTimeString(int64_t seconds) {
    if (seconds >= 3600) return format("%02ld:%02ld:%02ld", seconds / 3600, seconds / 60 % 60, seconds % 60);
    return format("%02ld:%02ld", seconds / 60, seconds % 60);
}

std::string soccerTimeFromPeriod(int64_t period, int64_t elapsedSeconds) {
    if (period >= soccerShootoutPeriod) return VeyText{"SPORT_SCORE_SOCCER_SHOOTOUT", "SO"}();
    const int64_t regularEnd = 60 * (period <= 2 ? 45 * period : 90 + 15 * (period - 2));
    if (elapsedSeconds <= regularEnd) return soccerTimeString(elapsedSeconds);
    return VeyText{"SPORT_SCORE_SOCCER_TIME_EXTRA", "%@+%@"}(soccerTimeString(regularEnd), soccerTimeString(elapsedSeconds - regularEnd));
}

std::string soccerTimeString(int64_t seconds) { return VeyText{"SPORT_SCORE_SOCCER_TIME", "%2d:%2d"}(seconds / 60, seconds % 60); }

// The rest of the card

std::string shortPeekContent(const HXBGame& game) {
    const auto name = [](const auto& team) { return team ? team->name() : std::string(); };
    return VeyText{"VEY_SPORT_SCORE_SHORT_PEEK", "%@ vs. %@"}(name(firstSportEntity(game)), name(secondSportEntity(game)));
}

std::optional<std::string> subtitleText(const HXBGame& game) {
    if (game.hasTournamentRound()) return game.tournamentRound();
    if (game.hasLocation()) return game.location();
    return std::nullopt;
}

std::string backgroundResourceName(const HXBGame& game) {
    const auto sport = size_t(game.sport());
    return sport < std::size(sportBackgrounds) ? sportBackgrounds[sport] : "";
}

/// Empty when the team has none.
static std::string statValue(const HXBSportScoreEntry_TeamStats& stats, SportStat stat) {
    const auto whole = [](bool isThere, int32_t value) { return isThere ? std::to_string(value) : ""; };
    const auto overall = stats.overallRecord();
    const auto conference = stats.conferenceRecord();
    switch (stat) {
        case SportStat::Wins:
            return whole(overall->hasWins(), overall->wins());
        case SportStat::Losses:
            return whole(overall->hasLosses(), overall->losses());
        case SportStat::Ties:
            return whole(overall->hasTies(), overall->ties());
        case SportStat::WinPercentage:
            return stats.hasWinFraction() ? format("%.3f", stats.winFraction()) : "";
        case SportStat::GamesBack:
            return stats.gamesBack() != 0 ? decimalText(stats.gamesBack(), 0, 1) : "";
        case SportStat::GamesPlayed:
            return whole(stats.hasGamesPlayed(), stats.gamesPlayed());
        case SportStat::TeamPoints:
            return whole(stats.hasTeamPoints(), stats.teamPoints());
        case SportStat::Streak:
            return stats.streak();
        case SportStat::Conference:
            return stats.hasConferenceRecord() ? format("%d-%d", conference->wins(), conference->losses()) : "";
        case SportStat::LastTenRecord:
            return stats.lastTenRecord();
        case SportStat::Rank:
            return whole(overall->hasPosition(), overall->position());
    }
    return "";
}

void addStat(const HXBGame& game, SportStat stat, std::vector<SportStatRow>& rows) {
    const auto valueOf = [&](const auto& team) { return team ? statValue(*team->teamStats(), stat) : ""; };
    const std::string first = valueOf(firstSportEntity(game));
    const std::string second = valueOf(secondSportEntity(game));
    if (first.empty() && second.empty()) return;
    rows.push_back({statHeadings[size_t(stat)](), first.empty() ? "-" : first, second.empty() ? "-" : second});
}

}  // namespace dulm
