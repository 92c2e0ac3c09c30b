#include "assistant/card_rules/sports.h"

#include <gmock/gmock.h>

#include "message_runtime/testing/from_text.h"
#include "platform/dispatch/testing/world.h"
#include "platform/text/region.h"

namespace dulm {
namespace {

TEST(Sports, TheStatusLine) {
    SimulatedWorld world;
    currentRegion() = Region{.locale = "en_GB"};
    const struct {
        const char* game;
        int days;
        const char* status;
    } cases[] = {
        {"sport: BASEBALL period { number: 11 }", -1, "Final/11, Yesterday"},
        {"sport: BASEBALL period { number: 9 period_type: OVERTIME }", 0, "Final, Today"},
        {"sport: HOCKEY period { } period { period_type: SHOOTOUTS }", -2, "Final SO, 1 June"},
        {"sport: SOCCER status_code: IN_PROGRESS period { score: '1' } period { time_seconds: 5700 }", 0, "Second half, 90:00+5:00"},
        {"sport: SOCCER status_code: IN_PROGRESS period { number: 3 time_seconds: 6300 }", 0, "Overtime, 105:00"},
        {"sport: SOCCER status_code: IN_PROGRESS period { number: 5 time_seconds: 1 }", 0, "Overtime, SO"},
        {"status_code: IN_PROGRESS period { number: 3 time_seconds: 3725 } period { }", 0, "Third quarter, 01:02:05"},
        {"status_code: IN_PROGRESS is_ncaa: true period { number: 2 time_seconds: 59 }", 0, "Second half, 00:59"},
        {"sport: BASEBALL status_code: IN_PROGRESS period { number: 12 score: '0' }", 0, "Inning 12"},
        {"sport: TENNIS status_code: IN_PROGRESS period { } period { score: '3' }", 0, "Period 1"},
        {"status_code: IN_PROGRESS period { score: '' }", 0, "Today"},
        {"status_code: NOT_STARTED", 1, "Tomorrow, 04:53 GMT"},
        {"status_code: POSTPONED", 1, "Postponed, Tomorrow"},
        {"status_code: TBD", 0, "3 June"},
        {"status_code: CANCELLED", 0, "03/06/2015, 04:53"},
    };
    for (const auto& one : cases) {
        std::string text = one.game;
        std::replace(text.begin(), text.end(), '\'', '"');
        const auto game = fromText<HXBGame>(text);
        game->setStartTimeSeconds(int64_t(Date::now().since1970()) + one.days * 86400);
        EXPECT_EQ(statusText(*game), one.status);
    }
}

TEST(Sports, StandingsLeaveOutWhatNeitherTeamHas) {
    SimulatedWorld world;
    const auto game = fromText<HXBGame>(R"(
        sport_entity { team_stats { games_back: 0 overall_record { wins: 0 } conference_record { wins: 3 losses: 1 } streak: "" } }
        sport_entity { team_stats { games_back: 2.54 win_fraction: 0.5 } })");
    std::vector<SportStatRow> rows;
    for (int stat = 0; stat < 12; ++stat) addStat(*game, SportStat(stat), rows);
    EXPECT_EQ(rows, (std::vector<SportStatRow>{{"W", "0", "-"}, {"PCT", "-", "0.500"}, {"GB", "-", "2.5"}, {"CONF", "3-1", "-"}}));
    addStat(*make<HXBGame>(), SportStat::Wins, rows);
    EXPECT_EQ(rows.size(), 4u);
}

}  // namespace
}  // namespace dulm
