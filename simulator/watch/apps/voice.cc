#include "simulator/watch/apps/voice.h"

#include "messages/actions/action_v2.proto.h"
#include "messages/search_results/structured_result.proto.h"
#include "messages/search_results/text_result.proto.h"
#include "messages/watch_search/tessaline_search.proto.h"
#include "platform/base/format.h"

namespace dulm::watch {
namespace {

enum VoiceCommand : int32_t { Dictate = 1, Sound = 2, EndOfSound = 3, Search = 9, Execute = 15 };
enum VoiceReply : int32_t { Partial = 5, Words = 6, Results = 7, Trouble = 8, Executed = 20, Dictated = 21 };

constexpr size_t framesOfAQuery = 32;
constexpr size_t bytesOfASoundMessage = 400;
constexpr Duration patienceWithQueries = 30s;
constexpr Duration betweenSoundMessages = 128ms;  // as long as its four frames last
constexpr const char* typedByItself[] = {"tides today", "remind me to wind the clock", "tell Ben I'll be late"};
const std::string callbackField = "com.quemba.brisken.tessaline.actions.RpcWithCallback.";

}  // namespace

bool Voice::act(const std::string& deed, const Value& details) {
    if (deed == "speak" || deed == "dictate")
        speak(deed == "speak" ? Search : Dictate, details["hertz"].isNull() ? 440 : details["hertz"].real());
    else if (deed == "type")
        type(details["text"].isNull() ? typedByItself[typed_++ % std::size(typedByItself)] : details["text"].string());
    else if (deed == "confirm")
        confirm();
    else
        return false;
    return true;
}

void Voice::begin() {
    if (microphone_) microphone_->invalidate();
    requestId_ = format("query-%d", ++queries_);
    shown_ = {};
    offeredAction_ = {};
    awaitAnswer("asking");
}

// The phone says nothing when the service is silent.
void Voice::awaitAnswer(const char* state) {
    shown_["state"] = state;
    if (patience_) patience_->invalidate();
    patience_ = Queue::current()->after(patienceWithQueries, weakly(this, [this] { end("failed", "the phone hasn't answered"); }));
}

void Voice::speak(int32_t purpose, double hertz) {
    begin();
    say("speaks");
    command(purpose, Bundle().add("16", std::string("1.4")));
    unsentSound_ = SoundEncoder().encode(tone(hertz, 0.3, framesOfAQuery * samplesOfAFrame));
    microphone_ = Queue::current()->after(betweenSoundMessages, weakly(this, [this] { sendSound(); }), betweenSoundMessages);
}

void Voice::sendSound() {
    command(Sound, Bundle().add("2", unsentSound_.subdata(0, bytesOfASoundMessage)));
    unsentSound_ = unsentSound_.subdata(bytesOfASoundMessage);
    if (!unsentSound_.empty()) return;
    microphone_->invalidate();
    command(EndOfSound);
}

void Voice::type(const std::string& text) {
    begin();
    shown_["words"] = text;
    say(format("types \"%@\"", text));
    store().call("/w6textsearch/run_search", Bundle().add("text-query", text).add(callbackField + "invocation_id", requestId_).payload());
}

void Voice::confirm() {
    if (offeredAction_.empty()) return say("there is nothing to confirm");
    awaitAnswer("confirming");
    command(Execute, Bundle().add("10", std::exchange(offeredAction_, {})));
}

void Voice::command(int32_t command, Bundle fields) { store().call("/w6/rpc", fields.add("1", command).add("14", requestId_).payload()); }

// What the phone says

void Voice::called(const std::string& action, const Data& payload) {
    if (action == "/w6/rpc") hearReply(Bundle(payload));
    if (action == "/w6textsearch/run_search") hearTypedAnswer(Bundle(payload));
}

void Voice::hearReply(const Bundle& reply) {
    if (reply["14"]->valueString() != requestId_) return;
    switch (reply["1"]->valueInt()) {
        case Partial:
            shown_["partials"] = shown_["partials"].int64() + 1;
            shown_["words"] = reply["3"]->valueString() + reply["4"]->valueString();
            return;
        case Words:
            shown_["words"] = reply["3"]->valueString();
            return;
        case Dictated:
            for (const std::string& words : reply["results_recognition"]->valueStringArrayArray().vector()) {
                shown_["words"] = words;
                return end("answered", format("has written down \"%@\"", words));
            }
            return;
        case Results:
            return showResults(reply["6"]->valueByteArray());
        case Trouble:
            shown_["error"] = reply["5"]->valueInt();
            return end("failed", reply["5"]->valueInt() == 7 ? "nothing was said" : "the phone can't reach the speech service");
        case Executed:
            return reply["15"]->valueInt() == 1 ? end("done", "the phone has done it") : end("failed", "the phone couldn't do it");
    }
}

void Voice::hearTypedAnswer(const Bundle& reply) {
    if (reply[callbackField + "invocation_id"]->valueString() != requestId_) return;
    const Bundle result = reply.nested(callbackField + "result");
    if (result[callbackField + "successful"]->valueBoolean()) return showResults(result["result-bytes"]->valueByteArray());
    shown_["error"] = result["error-code"]->valueInt();
    end("failed", "the search has failed");
}

void Voice::showResults(const Data& response) {
    const auto results = parseFromData<messages::TessalineSearchResponse>(response)->structuredResult();
    if (!results->actionV2Array().empty()) offeredAction_ = results->actionV2Array()[0]->data();
    shown_["offers"] = !offeredAction_.empty();
    shown_["answer"] = results->textResult()->display();
    end("answered", format("asked \"%@\", and shows: %@", shown_["words"], shown_["answer"]));
}

void Voice::lost() {
    if (shown_["state"] == "asking" || shown_["state"] == "confirming") end("failed", "the phone has gone in the middle of a query");
}

void Voice::end(const char* state, const std::string& why) {
    if (microphone_) microphone_->invalidate();
    if (patience_) patience_->invalidate();
    shown_["state"] = state;
    say(why);
}

}  // namespace dulm::watch
