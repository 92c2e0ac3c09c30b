/*
 * Checks the rules for matching cards, finding actions, cache life and birthday grouping, together
 * with the neighbouring code for video providers and step counts. Entries are mostly written as
 * protobuf text and go straight into the functions. Several cases come in pairs with the arguments
 * swapped, because matchesEntry depends on their order.
 */
#include "assistant/card_rules/entries.h"

#include <gmock/gmock.h>

#include "assistant/card_rules/configuration.h"
#include "assistant/card_rules/fitness.h"
#include "foundation/logging/testing/recorded_log.h"
#include "message_runtime/testing/from_text.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

constexpr const char* flight90 = R"(type: FLIGHT_STATUS flight_status_entry { flight { airline_code: "UA" flight_number: "90" } })";
constexpr const char* flight9 = R"(type: FLIGHT_STATUS flight_status_entry { flight { airline_code: "UA" flight_number: "9" } })";
constexpr const char* reminder = R"(type: REMINDER reminder_entry { task_id: "t1" })";

TEST(Entries, WhichPushIsForWhichCard) {
    // The matching rows show that 12 is the type of a flight and 13 that of a sport score. The
    // sport score has no identifier, so any card_id fits it; the calendar entry has an empty one,
    // so "x" doesn't.
    const struct {
        const char* entry;
        int type;
        const char* cardID;
        bool matches;
    } cases[] = {{flight90, 12, "UA", true},    {flight90, 12, "UA901", false},       {flight90, 12, "", false},
                 {flight90, 13, "UA90", false}, {"type: SPORT_SCORE", 13, "x", true}, {"type: CALENDAR", 14, "x", false}};
    for (const auto& one : cases) {
        const auto push = JEUVeyPushNotification::fromPayload({{"card_id", one.cardID}, {"card_type", one.type}});
        EXPECT_EQ(matchesPushNotification(*fromText<HXBEntry>(one.entry), push), one.matches) << one.entry << " " << one.cardID;
    }
    // An empty payload makes no notification, and that matches no card, not even an empty one.
    EXPECT_FALSE(matchesPushNotification(*make<HXBEntry>(), JEUVeyPushNotification::fromPayload({})));
}

TEST(Entries, WhichAreTheSameCard) {
    constexpr const char* remindedEvent = R"(type: CALENDAR reminder_data { task_id: "t1" })";
    // The two reminders without a task have nothing to be named by, so they match only while the
    // whole messages are equal; one added action parts them. With the task "t1" on both sides, an
    // added action makes no difference.
    const struct {
        const char *entry, *other;
        bool matches;
    } cases[] = {
        {reminder, R"(type: REMINDER reminder_entry { task_id: "t1" } entry_action { })", true},
        {reminder, R"(type: REMINDER reminder_entry { task_id: "t" })", false},
        {remindedEvent, reminder, true},
        {reminder, remindedEvent, false},
        {flight90, flight9, true},
        {flight9, flight90, false},
        {"type: REMINDER", "type: REMINDER", true},
        {"type: REMINDER", "type: REMINDER entry_action { }", false},
    };
    for (const auto& one : cases)
        EXPECT_EQ(matchesEntry(*fromText<HXBEntry>(one.entry), *fromText<HXBEntry>(one.other)), one.matches)
            << one.entry << " | " << one.other;
}

TEST(Entries, ActionsAreFoundInOrder) {
    // The first action has no type on purpose: the two lookups for Invalid below differ only in
    // whether they accept it.
    const auto entry = fromText<HXBEntry>(R"(
        entry_action { } entry_action { type: DISMISS action_taken_message: "Gone" }
        entry_action { type: DELETE } entry_action { type: REMINDER_DELETE_SUBSCRIPTION }
        training_question_node { question { parameter { } } }
        training_question_node { question { action { type: DELETE } action { type: REMINDER_DELETE_SUBSCRIPTION } } })");
    // Delete stands before the subscription's action in the entry, so it is the one returned.
    EXPECT_EQ(jeu_supportedDeleteAction(*entry), HXBAction_Type::Delete);
    EXPECT_EQ(jeu_dismissUndoMessage(*entry), "Gone");
    EXPECT_NE(actionWithType(*entry, HXBAction_Type::Invalid), nullptr);
    EXPECT_EQ(jeu_actionOfType(*entry, HXBAction_Type::Invalid), nullptr);
    // Compares pointers: the result has to be the very action in the second question, not an equal
    // copy or the one in the entry's own list.
    EXPECT_EQ(jeu_reminderDeleteSubscriptionAction(*entry), entry->trainingQuestionNodeArray()[1]->question()->actionArray()[1]);
    EXPECT_EQ(jeu_trainingQuestionsWithParameters(*entry).size(), 1u);
}

TEST(Entries, AnAnswerExpiresWithItsFirstLivingTree) {
    SimulatedWorld world;
    const auto response = make<HXBEntryResponse>();
    // Each call adds a tree to the same response, so the expectations below build on one another.
    const auto secondsAfterAdding = [&](int seconds) {
        const auto tree = entryTreeWithSingleEntry(genericCardEntryWithTitle("a", "b"), true);
        tree->setExpirationTimestampSeconds(int64_t(Date::now().since1970()) + seconds);
        response->entryTreeArray().add(tree);
        // The timestamp drops the fraction of the current second, so slightly less than 60 seconds
        // may be left; rounding up evens that out.
        return std::ceil(cacheExpirationDate(*response).sinceNow());
    };
    // A tree that ends now counts as expired, which leaves the limit of 1800. The 5000 is cut to
    // the same limit, 60 is below it, and 90 can't push the 60 back up.
    EXPECT_EQ(secondsAfterAdding(0), 1800);
    EXPECT_EQ(secondsAfterAdding(5000), 1800);
    EXPECT_EQ(secondsAfterAdding(60), 60);
    EXPECT_EQ(secondsAfterAdding(90), 60);
}

TEST(Entries, TheOwnBirthdayLeavesItsGroup) {
    const std::string own = "entry { type: BIRTHDAY_CARD birthday_card_entry { own_birthday: true } } ";
    const std::string friends = "entry { type: BIRTHDAY_CARD } ";
    const auto answerOf = [](const std::vector<std::string>& children) {
        std::string text;
        for (const auto& child : children) text += "child { " + child + "} ";
        // The second tree has no root and must come out without one, so reading its root may not
        // leave an empty one behind.
        return fromText<HXBEntryResponse>("entry_tree { root { " + text + "} } entry_tree { }");
    };
    const auto response = answerOf({own, friends + own + friends + own, own + friends});
    fixupBirthdayEntries(*response);
    // The first node is passed over because its birthday is alone. In the second group both equal
    // birthdays go and one returns in the new node before it. The third group stays whole, since
    // the tree has had its split.
    EXPECT_EQ(messageTextForm(*response), messageTextForm(*answerOf({own, own, friends + friends, own + friends})));
}

TEST(Configuration, AProviderThatThisPhoneDoesNotKnowIsNoOther) {
    const auto video = parseFromData<HXBTvVideoConfiguration>(Data("\x12\x02\x08\x63"));
    // Must leave the unknown entry alone. The first add then appends Netflix and the second
    // changes nothing, so the original bytes come back unchanged at the front of the result.
    removeVODProviderWithProvider(*video, HXBVodProviderValue::Netflix);
    addVODProviderWithProvider(*video, HXBVodProviderValue::Netflix);
    addVODProviderWithProvider(*video, HXBVodProviderValue::Netflix);
    EXPECT_EQ(video->data(), Data("\x12\x02\x08\x63\x12\x02\x08\x01"));
}

TEST(Fitness, OnlyWholeCumulativeStepCountsCount) {
    SimulatedWorld world;
    const auto log = RecordedLog::install();
    // Times are cut towards zero to whole seconds: -1.5 becomes -1, not -2, and the end loses its
    // .999999999.
    const auto change = fromText<FITDataPointChange>(
        "data_point { start_time_nanos: -1500000000 end_time_nanos: 1500000000999999999 value { int_val: 42 } }");
    // The first has the cumulative name without the parts around it, the second has those parts
    // but counts deltas.
    for (const char* other : {"com.quemba.step_count.cumulative", "raw:com.quemba.step_count.delta:watch"}) {
        change->setDataSourceId(other);
        EXPECT_FALSE(isValidCumulativeStepCountData(*change));
    }
    change->setDataSourceId("raw:com.quemba.step_count.cumulative:watch");
    EXPECT_TRUE(isValidCumulativeStepCountData(*change));
    const auto point = change->dataPoint();
    EXPECT_EQ(cumulativeStepCount(*point), 42);
    EXPECT_EQ(startTime(*point).since1970(), -1);
    EXPECT_EQ(endTime(*point).since1970(), 1'500'000'000);

    // A second value makes the point malformed, so the count falls back to 0.
    point->valueArray().add(make<FITValue>());
    EXPECT_FALSE(isValidCumulativeStepCountData(*change));
    EXPECT_EQ(cumulativeStepCount(*point), 0);
    // One line for the whole test: the refused sources above must not log anything.
    EXPECT_THAT(log->lines(), testing::ElementsAre(testing::StartsWith("E Malformed FITDataPoint")));
}

}  // namespace
}  // namespace dulm
