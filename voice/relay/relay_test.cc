/*
 * Plays the watch towards the phone's voice relay, with simulated services behind it, and checks
 * what comes back. Most tests send commands through the Relay fixture, let simulated time pass and
 * compare the replies as short lines of words; what the services have received is checked as well.
 * The last tests put a simulated watch and a link in front instead. Between commands no time
 * passes unless a test lets it, so two of them in a row reach the relay at the same moment.
 */
#include <gmock/gmock.h>

#include "analytics/gateway/testing/recorded_events.h"
#include "assistant/location/location_manager.h"
#include "fetcher/session/session_fetcher_log.h"
#include "foundation/config/user_preferences.h"
#include "message_runtime/testing/from_text.h"
#include "messages/actions/dialog_turn_intent.proto.h"
#include "messages/dialog/client_discourse_context.proto.h"
#include "messages/dialog/dialog_interactions.proto.h"
#include "messages/dialog/dialog_state.proto.h"
#include "messages/link/rpc_request.proto.h"
#include "messages/search_results/knowledge_result.proto.h"
#include "messages/search_results/structured_result.proto.h"
#include "messages/speech/dragset_stream.proto.h"
#include "messages/usage_log/session.proto.h"
#include "platform/base/encoding.h"
#include "platform/location/location_service.h"
#include "platform/storage/folder_watch.h"
#include "platform/url/cookie.h"
#include "simulator/watch/apps/apps.h"
#include "simulator/watch/apps/voice.h"
#include "voice/relay/agenda.h"
#include "voice/relay/testing/relay_world.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/testing/link_world.h"

namespace dulm {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::Not;
using Bundle = watch::Bundle;

// The prefix of the long field names. shown() cuts it off, so expectations read "invocation_id"
// and "result".
const std::string callback = "com.quemba.brisken.tessaline.actions.RpcWithCallback.";

/// The phone's numbers for what it says. Others, and the names of other fields, stay as they are.
const std::map<std::string, std::string> wordsOfPhone{
    {"1=3", "EndOfSpeech"},   {"1=5", "PartialText"},    {"1=6", "FinalText"}, {"1=7", "SearchResults"}, {"1=8", "Error"},
    {"1=20", "ActionResult"}, {"1=21", "Transcription"}, {"3", "text"},        {"4", "unsure"},          {"5=2", "SessionFailed"},
    {"5=7", "NoSpeech"},      {"6", "results"},          {"14", "of"},         {"15=1", "Done"},         {"15=3", "Failed"},
};

/// "PartialText text=remind of=q": every field in its order.
std::string shown(const PBArrayOf<BXRDataBundleUtil::Field>& fields) {
    std::vector<std::string> all;
    for (auto&& field : fields) {
        const auto value = valueOf(*field);
        // Text is the starting point and a value of another kind replaces it. A nested bundle is
        // shown in brackets by the same function.
        std::string text = value->valueString() + join(value->valueStringArrayArray().vector(), "|");
        if (value->hasValueInt()) text = std::to_string(value->valueInt());
        if (value->hasValueBoolean()) text = value->valueBoolean() ? "yes" : "no";
        if (value->hasValueByteArray()) text = "bytes";
        if (!value->valueDataBundleArray().empty()) text = "(" + shown(value->valueDataBundleArray()) + ")";
        const std::string name = replaceAll(field->name(), callback, "");
        // Name and value together are looked up first, then the name alone. Field "1" with 5
        // becomes "PartialText", field "3" with "tides" becomes "text=tides", and an unknown name
        // stays as it is.
        const auto whole = wordsOfPhone.find(name + "=" + text), known = wordsOfPhone.find(name);
        all.push_back(whole != wordsOfPhone.end() ? whole->second : (known != wordsOfPhone.end() ? known->second : name) + "=" + text);
    }
    return join(all, " ");
}

struct Relay : testing::Test, RelayWorld {
    Relay() { speech->words = "tides today"; }

    // Lets time pass and then empties the outbox, so each call shows just what was sent since the
    // one before. The messages stay in last for closer looks.
    std::vector<std::string> replies(Duration after = 5s) {
        run(after);
        std::vector<std::string> all;
        for (const auto& sent : last = take()) all.push_back(shown(dataBundleFromData(sent.message->rpcRequest()->data_p())->fieldArray()));
        return all;
    }
    // Needs a call of replies() before it that has found at least one message.
    Bundle lastReply() const { return Bundle(last.back().message->rpcRequest()->data_p()); }
    // A whole spoken query: the start, two pieces of sound and the end, without letting time pass.
    void ask(Command start = Search, Bundle fields = {}) {
        command(start, fields);
        hum();
        hum();
        command(EndOfSound);
    }
    static void type(const std::string& text, const std::string& id) {
        call("/w6textsearch/run_search", Bundle().add("text-query", text).add(callback + "invocation_id", id).payload());
    }
    /// Asks for a reminder, and has the watch agree to it.
    void confirm() {
        ask();
        replies();
        // The watch sends back the bytes of the action that it was offered, so they are taken from
        // the results just received.
        const auto results = parseFromData<messages::TessalineSearchResponse>(lastReply()[resultsField]->valueByteArray());
        command(Execute, Bundle().add(actionField, results->structuredResult()->actionV2Array()[0]->data()));
    }
    std::string header(const std::string& name) { return header(name, *speech->queries.back()); }
    // Looks in the message that opened the query. "none" stands for a header that wasn't sent.
    static std::string header(const std::string& name, const services::SpeechService::Query& query) {
        for (auto&& one : query.opening->getExtension(messages::DragsetParams::dragsetParams())->headersArray())
            if (one->key() == name) return one->value();
        return "none";
    }

    std::vector<Outbox::Sent> last;
};

TEST_F(Relay, TakesASpokenSearchThereAndBack) {
    RecordedEvents events;
    const std::string userAgent = userAgentOfInstalledStack();
    // Besides the title this has three fields that the watch isn't to get; the comparison further
    // down expects them gone and a source added.
    speech->results = fromText<messages::TessalineSearchResponse>(
        R"(structured_result { knowledge_result { title: "Tide" top_collection_ids: "x" refinement_list {} metadata_list {} } })");
    ask(Search, Bundle().add(versionField, std::string("1.4")));
    EXPECT_EQ(backgroundTasks(), 1U);
    EXPECT_THAT(replies(), ElementsAre("PartialText text= unsure=tides of=q", "PartialText text=tides unsure= today of=q",
                                       "of=q EndOfSpeech of=q", "FinalText text=tides today of=q", "SearchResults results=bytes of=q"));
    EXPECT_EQ(
        lastReply()[resultsField]->valueByteArray(),
        fromText<messages::TessalineSearchResponse>(R"(structured_result { knowledge_result { title: "Tide" } } source: TLM)")->data());
    for (const auto& sent : last) {
        const auto request = sent.message->rpcRequest();
        EXPECT_EQ(format("%@ %@ %d %d", request->targetNodeId(), request->action(), sent.messageType, sent.queueId),
                  "othernode /w6/rpc 4 8");
        EXPECT_EQ(request->packageName(), appKeyProtoForHomeApp()->packageName());
    }
    // Two hums of 2048 samples each have arrived in full.
    EXPECT_EQ(speech->queries.back()->samples, 4096U);
    EXPECT_EQ(header("User-Agent"), userAgent + " JXT/1.4.df ");
    EXPECT_EQ(backgroundTasks(), 0U);
    EXPECT_THAT(events.take(), IsSupersetOf({HasSubstr("W6 TCP Connection Opened"), HasSubstr("W6 TCP Connection Closed")}));
}

TEST_F(Relay, WritesDownWhatIsDictatedAlsoWhereOnlyTheWebGetsThrough) {
    const std::string userAgent = userAgentOfInstalledStack();
    // With the stream blocked, the query has to arrive by plain HTTP instead.
    speech.blockStream();
    ask(Dictate);
    EXPECT_EQ(replies().back(), "Transcription results_recognition=tides today of=q");
    EXPECT_EQ(speech->queries.back()->way, "HTTP");
    // No version was given with this command, so the slash and number that the search above has
    // are missing.
    EXPECT_EQ(header("User-Agent"), userAgent + " JXT.df ");
    EXPECT_EQ(backgroundTasks(), 0U);
}

TEST_F(Relay, EndsAQueryOnceWhenTheServiceFails) {
    speech->failsWithCode = 500;
    ask(Search);
    EXPECT_EQ(replies().back(), "of=q Error SessionFailed of=q");
    ask(Dictate);
    EXPECT_THAT(replies().back(), HasSubstr("Transcription"));  // it had its answer already
    // A query that ends without any sound in it gets its own error, NoSpeech, after the end of
    // speech.
    command(Search);
    hum(0);
    command(EndOfSound);
    EXPECT_THAT(replies(), ElementsAre("of=q EndOfSpeech of=q", "of=q Error NoSpeech of=q"));
    EXPECT_EQ(backgroundTasks(), 0U);
}

TEST_F(Relay, GivesItsBackgroundTimeBackWhoeverVanishes) {
    // Five ways for a query to stop without a result: the watch cancels or disconnects, the
    // network breaks, five minutes go by, or the app spends three minutes in the background.
    const std::function<void()> ends[] = {
        [] { command(Cancel); },
        [] { command(Disconnect); },
        [this] { speech.network->resetConnections(); },
        [this] { run(301s); },
        [this] {
            UIApplication::sharedApplication().enterBackground();
            run(181s);
        },
    };
    for (const auto& end : ends) {
        command(Search);
        // The second start replaces the first query, and together they may hold only one
        // background task.
        command(Search);
        run();
        EXPECT_EQ(backgroundTasks(), 1U);
        end();
        // A millisecond is enough, so the time must be given back at once and not by some later
        // clean-up.
        run(1ms);
        EXPECT_EQ(backgroundTasks(), 0U);
    }
}

TEST_F(Relay, HearsNoMoreOfAQueryThatANewOneHasReplaced) {
    command(Search);
    run();
    hum();
    command(Dictate);
    // The old query has heard a hum, yet its words must not reach the watch once the new one has
    // begun. The new one has no sound yet, so silence is right.
    EXPECT_THAT(replies(), IsEmpty());
    EXPECT_EQ(speech.network->openSockets(), 2U);
}

TEST_F(Relay, AcknowledgesEveryCommandAndNothingElse) {
    const auto asking = [] { return Bundle().add(callback + "invocation_id", std::string("i")); };
    // An unknown command is still acknowledged, and so is sound without a session. The three calls
    // after them have no command number, can't be read or go to another path, and get no reply.
    call("/w6/w6/rpc", asking().add(kindField, 99).payload());
    command(Sound, asking().add(soundField, Data(std::string(100, 'x'))));  // without a session
    call("/w6/rpc", asking().payload());
    call("/w6/rpc", Data("\xff\xff"));
    call("/w6/other", asking().add(kindField, 99).payload());
    EXPECT_THAT(replies(), ElementsAre("invocation_id=i result=(successful=yes)", "invocation_id=i result=(successful=yes)"));
    // The first call came in by a longer path; its reply goes to the usual one.
    EXPECT_EQ(last[0].message->rpcRequest()->action(), "/w6/rpc");
    EXPECT_THAT(speech->queries, IsEmpty());
}

TEST_F(Relay, TellsTheServiceWhoAsksButNoLog) {
    signIn();
    startListeningToQueries();
    JEUSearchDomainManager::sharedInstance()->checkSearchDomainIfNecessary();
    // Long enough for the access token to run out. The polling call after it gives the relay the
    // occasion to get a new one before the query.
    run(3h);
    call("/alt_companion_polling/polling", {});  // the token has run out meanwhile
    run();
    ask();
    run();
    const auto query = speech->queries.back();
    EXPECT_EQ(query->user, services::sampleUser().email);
    EXPECT_THAT(header("Cookie"), testing::StartsWith("SID="));
    // The words that were spoken must stay out of the log as long as logging of fetches is off.
    EXPECT_THAT(log->lines(), Not(Contains(HasSubstr("tides"))));

    shared<BVKSessionFetcherLog>().setLoggingEnabled(true);
    ask();
    run();
    const std::string token = query->opening->getExtension(messages::W6UserInfo::userInfo())->authTokenArray()[0]->token();
    EXPECT_THAT(log->lines(), Contains(AllOf(testing::StartsWith("D "), HasSubstr("Sending final recognition text: tides today"))));
    // Even with logging on, neither token nor cookie may be written. The cookie is compared
    // without its first four characters, "SID=", as the name alone would be harmless.
    EXPECT_THAT(log->lines(), Not(Contains(testing::AnyOf(HasSubstr(token), HasSubstr(header("Cookie").substr(4))))));
}

TEST_F(Relay, SpeaksForNobodyWhomAPageHasSignedInForTheSearchAlone) {
    signIn();
    startListeningToQueries();
    const NSURL page = NSURL::fromString(hosts::https(hosts::search, "/"));
    // The narrower path makes this cookie apply to searches beside the account's own, so taking
    // whatever the jar holds for the address would send the stranger's.
    NSHTTPCookieStorage::sharedHTTPCookieStorage()->setCookie(*NSHTTPCookie::fromSetCookie(page, "SID=strangers; Path=/search"));
    JEUSearchDomainManager::sharedInstance()->checkSearchDomainIfNecessary();
    run(1min);
    ask();
    run();
    EXPECT_THAT(header("Cookie"), AllOf(testing::StartsWith("SID="), Not(HasSubstr("strangers"))));
}

TEST_F(Relay, SpeaksForOnePersonAlsoWhenThePhoneChangesHandsMeanwhile) {
    const auto next = signIn(services::secondUser())->identity(), asker = signIn()->identity();
    startListeningToQueries();
    // Changes the account and starts the check of the search domain, then lets the given time
    // pass, so the next query can fall into the middle of that check.
    const auto give = [&](auto& identity, Duration then) {
        manager().updateCurrentAccountWithIdentity(identity, JEUAccountSource::Tests);
        JEUSearchDomainManager::sharedInstance()->checkSearchDomainIfNecessary();
        run(then);
    };
    int named = 0;
    // The pauses range from none to two seconds, to meet the change of account in different
    // stages.
    for (const Duration pause : {0ms, 1ms, 5ms, 20ms, 100ms, 500ms, 2000ms}) {
        give(asker, 1min);
        ask();
        run(pause);
        give(next, pause);
        ask();
        run();
        // Emptying the list leaves the next round with its own queries only.
        for (const auto& query : std::exchange(speech->queries, {})) {
            const services::User* known = accountsService()->userOfSessionCookie(replaceAll(header("Cookie", *query), "SID=", ""));
            // A query that names nobody by cookie or by token can't mix two people, so it is
            // passed over.
            if (!known || query->user.empty()) continue;
            ++named;
            EXPECT_EQ(known->email, query->user) << pause / 1ms;
        }
    }
    // Without this the test would also pass if no query had named anyone. There are 14 at most,
    // two for each of the seven pauses.
    EXPECT_GT(named, 7);
}

TEST_F(Relay, SaysWhichActionAQueryFollowsOnFrom) {
    const auto action = fromText<OBRActionV2>("action_id: \"a\"");
    const auto bid = make<messages::DialogResponseBid>();
    // These bytes have to come back unchanged in the dialog state at the end, which shows that the
    // relay carries along contents of the intent.
    bid->dialogTurnIntent()->mergeFromData(Data("\xc0\x7e\x01"));
    action->interactionInfo()->getExtension(messages::DialogResponseBids::dialogResponseBids())->dialogResponseBidArray().add(bid);
    ask(Search, Bundle().add(actionField, action->data()));
    run();
    // The context travels as web-safe Base64 in a header.
    const Data said(*bytesFromBase64(header("X-Additional-Discourse-Context"), Base64::webSafe));
    const auto context = parseFromData<messages::ClientDiscourseContext>(said);
    EXPECT_EQ(context->actionsArray()[0]->data(), action->data());
    EXPECT_EQ(context->dialogState()->presentedDialogTurnIntentsArray()[0]->dialogTurnIntent()->data(), Data("\xc0\x7e\x01"));

    // An action that can't be parsed must not hinder the query; it goes out without the context.
    ask(Search, Bundle().add(actionField, Data("\xff")));
    run();
    EXPECT_EQ(header("X-Additional-Discourse-Context"), "none");
}

TEST_F(Relay, ATokenThatWasTakenBackFailsOneQueryOnly) {
    signIn();
    ask(Search);
    run();
    // The service takes the tokens back while the phone still believes in its own, so the next
    // query has to fail before a new token is fetched.
    accountsService()->expireAccessTokens();
    run();
    ask(Search);
    EXPECT_THAT(replies().back(), HasSubstr("Error"));
    run();
    ask(Search);
    run();
    EXPECT_EQ(speech->queries.back()->user, services::sampleUser().email);
}

TEST_F(Relay, CarriesOutAConfirmedActionAndTellsWhoAsked) {
    speech->words = "remind me to row";
    signIn();
    confirm();
    EXPECT_THAT(replies(), ElementsAre("Done ActionResult of=q"));
    // The reply goes to the package that sent the confirmation, not to the home app that gets the
    // search results.
    EXPECT_EQ(last[0].message->rpcRequest()->packageName(), "com.example.asker");
    EXPECT_EQ(services.get<services::SearchService>()->report()["reminders"], Value(Array{"row"}));

    // Neither a confirmation without an action nor one that can't be read may go unanswered.
    command(Execute);
    command(Execute, Bundle().add(actionField, Data("\xff")));
    EXPECT_THAT(replies(), ElementsAre("Failed ActionResult of=q", "Failed ActionResult of=q"));
}

/// A picture or a hidden frame is enough for that.
TEST_F(Relay, CarriesNothingOutForAStrangerWhomAPageSignsInAllTheTime) {
    speech->words = "remind me to row";
    auto& jar = *NSHTTPCookieStorage::sharedHTTPCookieStorage();
    // The second user signs in first so that real, valid cookies of a stranger can be collected;
    // made-up ones would be refused anyway.
    signIn(services::secondUser());
    ask();
    run();
    const auto strangers = jar.cookiesForURL(NSURL::fromString(hosts::https(hosts::search, "/")));
    // With no cookies to plant the rest would prove nothing.
    ASSERT_FALSE(strangers.empty());
    signIn();
    // Slow answers widen the gap between looking at the cookies and using them, in which the
    // stranger's could slip in.
    services.get<services::SearchService>()->misbehave({.kind = services::Fault::Delay, .times = 100000, .delay = 40ms});
    std::vector<std::string> users;
    for (const bool canAskWhoseCookiesTheseAre : {true, false})
        for (const Duration pause : {1ms, 20ms, 30ms, 50ms, 130ms, 300ms, 1000ms}) {
            // In the second round the phone can't find out whose cookies it has. It may then
            // refuse, but not act for the wrong person.
            if (!canAskWhoseCookiesTheseAre) network->failOn(hosts::https(hosts::search, "/searchdomain"), NSURLErrorTimedOut);
            confirm();
            // The cookies are put back after every pause for 30 simulated seconds, while the
            // confirmation is under way.
            for (const Duration end = engine.now() + 30s; engine.now() < end; run(pause))
                for (const auto& cookie : strangers) jar.setCookie(cookie);
        }
    for (const auto& confirmed : services.get<services::SearchService>()->confirmations) users.push_back(confirmed.user);
    // At least one action must have been carried out, and each of them for the user who had asked.
    EXPECT_THAT(users, AllOf(Not(IsEmpty()), Each(services::sampleUser().email)));
}

TEST_F(Relay, DoesWhatItHasOfferedForTheOneWhoAskedOrNotAtAll) {
    speech->words = "remind me to row";
    BXRSettingsManager::sharedInstance().setConnectedDeviceUUID("first");
    signIn(services::secondUser());
    signIn();
    ask();
    replies();
    const auto results = parseFromData<messages::TessalineSearchResponse>(lastReply()[resultsField]->valueByteArray());
    // The action is kept beyond the reply because the same bytes are sent again under another
    // account and after other queries.
    const Data action = results->structuredResult()->actionV2Array()[0]->data();
    signIn(services::secondUser());
    const auto isPairedWith = [](const char* watch) { BXRSettingsManager::sharedInstance().setConnectedDeviceUUID(watch); };
    const auto tryToConfirm = [&] {
        replies();
        // Pending replies are taken first and the first watch is paired again, so a refusal comes
        // from the change of account and not from the watch.
        isPairedWith("first");
        command(Execute, Bundle().add(actionField, action));
        EXPECT_THAT(replies(), ElementsAre("Failed ActionResult of=q"));
    };
    tryToConfirm();
    // Many later queries of the other account must not make the phone forget whose offer it was.
    for (int more = 0; more < 60; ++more) type("tides", format("%d", more));
    tryToConfirm();
    isPairedWith("second");
    ask();
    tryToConfirm();
    // Back under the account that had asked, the same bytes work, which shows that the refusals
    // before hadn't used up the offer.
    signIn();
    command(Execute, Bundle().add(actionField, action));
    EXPECT_THAT(replies(), ElementsAre("Done ActionResult of=q"));
    const auto confirmations = services.get<services::SearchService>()->confirmations;
    ASSERT_EQ(confirmations.size(), 1U);
    EXPECT_EQ(confirmations[0].user, services::sampleUser().email);

    ask();
    replies();
    signIn(services::secondUser());
    // Another person's action is left out of the context of a new query too.
    ask(Search, Bundle().add(actionField, action));
    run();
    EXPECT_EQ(header("X-Additional-Discourse-Context"), "none");
}

TEST_F(Relay, AnswersOnlyTheLastOfWhatIsCalledTheSameForAWatchThatStartsAnewCountsFromOneAgain) {
    speech->words = "remind me to row";
    signIn();
    // The commands and typed queries here use the same name, "q". No time passes between each
    // pair, so the first is still under way when the second takes its name; then only the second
    // may be answered.
    confirm();
    ask();
    EXPECT_THAT(replies(), AllOf(Not(Contains(HasSubstr("ActionResult"))), Contains(HasSubstr("SearchResults"))));
    confirm();
    type("tides", "q");
    EXPECT_THAT(replies(), ElementsAre(HasSubstr("invocation_id=q")));
    ask();
    type("tides", "q");
    EXPECT_THAT(replies(), ElementsAre(HasSubstr("invocation_id=q")));
    type("tides", "q");
    ask();
    EXPECT_THAT(replies(), AllOf(Not(Contains(HasSubstr("invocation_id"))), Contains(HasSubstr("SearchResults"))));
    // With different names a typed and a spoken query don't disturb each other.
    type("tides", "another");
    ask();
    EXPECT_THAT(replies(), AllOf(Contains(HasSubstr("invocation_id=another")), Contains(HasSubstr("SearchResults"))));
}

TEST_F(Relay, AnswersTheWatchThatHasAskedByTheNameThatItGaveTheQuery) {
    ask(Search, Bundle().add(nameField, std::string("query-1")));
    // A command without a name in the middle must not change the name under which the query is
    // answered.
    call("/w6/rpc", Bundle().add(kindField, EndTimeline).payload());
    EXPECT_THAT(replies(), Each(EndsWith("of=query-1")));

    const auto isPairedWith = [](const char* watch) { BXRSettingsManager::sharedInstance().setConnectedDeviceUUID(watch); };
    speech->words = "remind me to row";
    signIn();
    confirm();
    // The phone is paired with another watch before the result is there. That watch hasn't asked,
    // so it gets nothing.
    isPairedWith("another");
    EXPECT_THAT(replies(), IsEmpty());
    ask();
    type("tides", "q");
    isPairedWith("a third");
    EXPECT_THAT(replies(), IsEmpty());
}

TEST_F(Relay, KnowsItsUserFromTheFirstQueryOnAndHoursLater) {
    signIn();
    // The first round asks right after signing in, the second after five hours, when the first
    // token has long run out.
    for (const Duration pause : {Duration(0s), Duration(5h)}) {
        run(pause);
        ask();
        EXPECT_THAT(replies(), Contains(HasSubstr("SearchResults")));
        EXPECT_EQ(speech->queries.back()->user, services::sampleUser().email);
    }
}

TEST_F(Relay, ReadsTheCalendarForAnAnswerThoughTheServiceHangsUpMeanwhile) {
    signIn();
    BXRUserPreferences::defaultUserPreferences().setValue(0, kJEUPrefTessalineCalendarNotifications);  // the phone's
    Permissions::current().setStatus(Permissions::Calendar, Permissions::Authorized);
    const auto action = make<OBRActionV2>();
    // The title marks the service's own agenda; the reply must hold the phone's calendar in its
    // place.
    action->setExtension(OBRAgendaAction::agendaAction(), fromText<OBRAgendaAction>(R"(agenda { title: "Server's" } query {})"));
    speech->results = make<messages::TessalineSearchResponse>();
    speech->results->structuredResult()->actionV2Array().add(action);
    // Declared before the blocks that wait on it, and signalled as often as there are blocks, or
    // they would keep waiting.
    Semaphore isFree;
    const auto askWhileTheCalendarIsBusy = [&] {
        // Occupies all places of the queue, so the reading of the calendar has to stand in line
        // while the service has already finished.
        for (int i = 0; i < Queue::mostSideBySide; ++i) queueForUsersFiles()->async([&] { isFree.wait(); });
        ask();
        EXPECT_THAT(replies(), Not(Contains(HasSubstr("SearchResults"))));
        // The query isn't over while the calendar is being read, so its background time has to be
        // kept.
        EXPECT_EQ(backgroundTasks(), 1U);
    };
    const auto freeTheCalendar = [&] {
        for (int i = 0; i < Queue::mostSideBySide; ++i) isFree.signal();
    };
    askWhileTheCalendarIsBusy();
    // A newer query begins during the reading. The late agenda belongs to the old one and must be
    // dropped.
    command(Search, Bundle().add(nameField, std::string("newer")));
    freeTheCalendar();
    EXPECT_THAT(replies(), IsEmpty());

    askWhileTheCalendarIsBusy();
    freeTheCalendar();
    EXPECT_THAT(replies(), ElementsAre("SearchResults results=bytes of=q"));
    EXPECT_THAT(lastReply()[resultsField]->valueByteArray().string(), Not(HasSubstr("Server's")));
    EXPECT_EQ(backgroundTasks(), 0U);
}

TEST_F(Relay, ShowsNobodyWhatAnotherAccountHasAsked) {
    signIn(services::secondUser());
    // The account changes at once, after 60 and after 120 ms, while a spoken and a typed query are
    // under way. Both have to end with an error rather than show their results to the next user.
    for (const Duration pause : {0ms, 60ms, 120ms}) {
        signIn();
        ask();
        type("tides", "t");
        run(pause);
        signIn(services::secondUser());
        EXPECT_THAT(replies(), IsSupersetOf({"of=q Error SessionFailed of=q", "invocation_id=t result=(error-code=-2 successful=no)"}));
    }
}

TEST_F(Relay, TellsWhereThePhoneIsNowOrNothing) {
    LocationService::current().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
    LocationService::current().moveTo({47, 8});
    auto& places = JEULocationManager::sharedLocationManager();
    const auto account = signIn();
    // The position is told only if the account and the phone agree, so all of these are set before
    // the first query.
    account->setOptedInToVey(true);
    account->setLocationReportingEnabled(true);
    places.setEnabled(true);
    // Each query's opening message carries its own header, so asking again shows what the relay
    // knows at that time.
    const auto placeToldAfter = [&](Duration pause) {
        run(pause);
        ask();
        replies();
        return header("X-Position");
    };
    const std::string inTheMorning = placeToldAfter(10s);
    EXPECT_NE(inTheMorning, "none");
    UIApplication::sharedApplication().enterBackground();
    LocationService::current().moveTo({48, 9});
    // Three hours later in the background, the old place would be wrong; a new one is expected,
    // not just any.
    EXPECT_THAT(placeToldAfter(3h), Not(testing::AnyOf("none", inTheMorning)));
    account->setLocationReportingEnabled(false);
    EXPECT_EQ(placeToldAfter(3h), "none");
}

TEST_F(Relay, KeepsATimelineForTheWatch) {
    // The id given here has to turn up in the dumped session.
    command(StartTimeline, Bundle().add(timelineField, int64_t(77)));
    ask();
    replies();
    call("/latency/rpc", Bundle().add(kindField, DumpTimeline).add(callback + "invocation_id", std::string("i")).payload());
    // The dump is a message of its own, followed by the usual acknowledgement under the same id.
    EXPECT_THAT(replies(), ElementsAre("invocation_id=i result=(9=bytes)", "invocation_id=i result=(successful=yes)"));
    const auto dump = last[0].message->rpcRequest();
    EXPECT_EQ(format("%@ %d %d", dump->action(), last[0].messageType, last[0].queueId), "/latency/rpc 3 8");

    const auto timeline = parseFromData<messages::Session>(Bundle(dump->data_p()).nested(callback + "result")["9"]->valueByteArray());
    std::vector<int> events;
    for (auto&& event : timeline->eventArray()) events.push_back(int(event->type()));
    // The events stand in the order in which they happened, so a moved or doubled note in the
    // relay shows up here.
    EXPECT_THAT(events, ElementsAre(1, 14, 15, 14, 15, 13, 9, 9, 16, 7));
    EXPECT_EQ(timeline->id_p(), 77);
    // An event without an error carries -1, not 0.
    EXPECT_EQ(timeline->eventArray()[0]->error(), -1);
}

TEST_F(Relay, OffersToOpenAQueryOnThePhoneOfWhoHasAsked) {
    auto& notifications = BXEQuembaNotificationsController::sharedController();
    // A reference, so addresses opened later show up in it.
    const auto& opened = UIApplication::sharedApplication().openedURLs;
    signIn(services::secondUser());
    command(OpenQuery, Bundle().add(queryField, std::string("low water")));
    signIn();
    // The notification was made for the previous account, so acting on it now must open nothing.
    notifications.handleAndDismissDisplayedNotificationsIfNecessary();
    run();
    EXPECT_THAT(opened, IsEmpty());
    command(OpenQuery, Bundle().add(queryField, std::string("high water")));
    notifications.handleAndDismissDisplayedNotificationsIfNecessary();
    run();
    EXPECT_THAT(opened, ElementsAre(testing::ContainsRegex("/search\\?.*q=high%20water")));
}

TEST_F(Relay, AnswersTheLastTypedQueryOnce) {
    type("first", "a");
    // The second query replaces the first before any time has passed, so "a" is never answered.
    type("second", "b");
    EXPECT_THAT(replies(), ElementsAre("invocation_id=b result=(result-bytes=bytes error-code=0 successful=yes)"));
    EXPECT_EQ(speech->queries.back()->typed, "second");
    speech->failsWithCode = 500;
    type("third", "c");
    EXPECT_THAT(replies(), ElementsAre("invocation_id=c result=(error-code=-2 successful=no)"));
}

/// The same with the simulated watch, over a link.
struct RelayAndWatch {
    explicit RelayAndWatch(uint64_t seed) : world(seed) {
        BXRServiceLocator::sharedInstance().configureWithModules({make<JEUAccountsModule>(), make<JEUVoiceModule>()});
        services::reach(all);
        // Set before the world opens, so that the watch finds its voice app installed when it
        // appears.
        world.onWatch = [this](watch::Watch& watch) {
            const auto store = make<watch::DataStore>(strong(&watch));
            const auto app = make<watch::Voice>(store);
            watch::install(app, watch, *store);
            // The world holds the parts, which keeps the plain pointer to the app below usable.
            world.watchParts = {store, app};
            voice = app.get();
        };
        world.open();
        EXPECT_TRUE(world.runUntil([this] { return world.isConnected(); }));
    }
    void wearerDoes(const std::string& deed, const Value& details, Duration lettingPass) {
        // The deed runs on the watch's side; the time afterwards lets the link, the phone and the
        // service react.
        world.atWatch([=, this] { voice->act(deed, details); });
        world.run(lettingPass);
    }

    services::Services all;
    LinkWorld world;
    // Uses the services, so these have to be declared before it.
    services::SpeechNearby speech{all};
    watch::Voice* voice = nullptr;
};

TEST(RelayWithAWatch, HearsItsHumOverALinkAndARoughNetwork) {
    for (int seed = 0; seed < seeds(8); ++seed) {
        RelayAndWatch both(seed);
        // Little data in flight, small segments and a loss of one in twenty make the network cut
        // up and repeat what is sent.
        both.speech.network->window = 3000;
        both.speech.network->segmentSize = 500;
        both.speech.network->loss = 0.05;
        // Odd seeds have to take the way over HTTP.
        if (seed % 2) both.speech.blockStream();
        both.wearerDoes("speak", Dictionary{{"hertz", 700}}, 1min);

        EXPECT_EQ(both.voice->report()["state"], "answered");
        EXPECT_EQ(both.voice->report()["partials"], 4);
        ASSERT_EQ(both.speech->queries.size(), 1U);
        // Exactly this count shows that nothing was lost or doubled on the way; the pitch, within
        // 5 percent, shows that the order was right.
        EXPECT_EQ(both.speech->queries[0]->samples, 8192U);
        EXPECT_NEAR(both.speech->queries[0]->hertz(), 700, 35);
    }
}

TEST(RelayWithAWatch, HearsAtOnceThatNothingIsDoneForAGuest) {
    RelayAndWatch both(1);
    both.speech->words = "remind me to row";
    both.wearerDoes("speak", {}, 1min);
    // Without an account the action is still offered; the refusal comes with the confirmation,
    // within a second.
    ASSERT_EQ(both.voice->report()["offers"], true);
    both.wearerDoes("confirm", {}, 1s);
    EXPECT_EQ(both.voice->report()["state"], "failed");
}

TEST(RelayWithAWatch, HearsAtOnceThatTheServiceHasHungUp) {
    RelayAndWatch both(1);
    both.wearerDoes("speak", {}, 600ms);
    // Takes the server away while the wearer is still speaking. The watch has to hear of it within
    // a second, with the number that the table above words as SessionFailed.
    both.speech.server = nullptr;
    both.world.run(1s);
    EXPECT_EQ(both.voice->report()["error"], 2);
}

}  // namespace
}  // namespace dulm
