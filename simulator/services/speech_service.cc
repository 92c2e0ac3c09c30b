/*
 * Plays the far end of a speech stream. Bytes go into hear, which cuts them into length-prefixed
 * requests; the framed responses gathered meanwhile in unsaid_ are its return value. The first
 * request opens the query and settles how sound is encoded, later ones bring typed text or sound,
 * and the one that marks the end of data brings on the results. Whatever closes the stream, an
 * error or success, goes through end, which sets isOver_ so that later bytes are dropped.
 */
#include "simulator/services/speech_service.h"

#include <arpa/inet.h>

#include <cstring>

#include "foundation/config/hosts.h"
#include "messages/search_results/structured_result.proto.h"
#include "messages/search_results/text_result.proto.h"
#include "messages/speech/audio.proto.h"
#include "messages/speech/dragset_stream.proto.h"
#include "messages/speech/recognition.proto.h"
#include "messages/speech/recognizer.proto.h"
#include "messages/speech/tessaline.proto.h"
#include "messages/speech/tessaline_query.proto.h"
#include "simulator/services/accounts_service.h"
#include "simulator/services/offered_actions.h"

namespace dulm::services {
namespace {

using Conversation = SpeechService::Conversation;

// The length is spelled out because the bytes begin with zeros, where a C string would stop.
constexpr std::string_view prefaceOfSpeech{"\x00\x00\xc5\x48\x23\x2a\xf5\xc8\x05\xff", 10};
// At 8000 samples a second a word takes 2000 samples, at 16000 it takes 4000.
constexpr size_t wordsASecond = 4;
// A sample has to exceed this in absolute value, so 1000 itself still counts as silence.
constexpr int quietestSpeech = 1000;

// The parts that hearRequest's parser is told of. A further part that the code below is to read
// from requests has to be added here.
PBExtensionRegistry partsOfSpeechRequests() {
    PBExtensionRegistry parts;
    parts.addExtension(messages::W6ClientInfo::clientInfo());
    parts.addExtension(messages::W6UserInfo::userInfo());
    parts.addExtension(messages::W6AudioInfo::audioInfo());
    parts.addExtension(messages::W6AudioData::audioData());
    parts.addExtension(messages::W6RecognizerInfo::recognizerInfo());
    parts.addExtension(messages::DragsetParams::dragsetParams());
    parts.addExtension(messages::TessalineQuery::tessalineQuery());
    return parts;
}

/// As a phone's own microphone is heard.
bool isPacked(const messages::W6Request& opening) {
    // The rate must fit too, as SpeexDecoder unpacks wideband only.
    const auto audio = opening.getExtension(messages::W6AudioInfo::audioInfo());
    return audio->encoding() == messages::W6AudioInfo_AudioType::SpeexWb && audio->sampleRateHz() == SpeexDecoder::samplesASecond;
}

std::vector<int16_t> unpackedSamples(const Data& sound) {
    std::vector<int16_t> samples(sound.size() / 2);
    // The low byte comes first: 0x34 0x12 gives 0x1234. An odd last byte would be left out, so
    // hearSound refuses odd sizes beforehand.
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = int16_t(sound[2 * i] | sound[2 * i + 1] << 8);
    return samples;
}

// Gives the first complaint, or nullptr if the opening will do. Only two kinds of sound pass, and
// hearSound relies on that: what isn't packed it takes for Linear16.
const char* whatIsWrongWithOpening(const messages::W6Request& request) {
    const auto audio = request.getExtension(messages::W6AudioInfo::audioInfo());
    const std::set<std::string> known{"recognizer", "voicesearch-tessaline", "voicesearch-tessaline-text"};
    if (!known.contains(request.service())) return "No such service.";
    if (!request.hasExtension(messages::W6ClientInfo::clientInfo())) return "Which client?";
    if (request.getExtension(messages::W6UserInfo::userInfo())->installId().empty()) return "Which installation?";
    const bool isWatchs = audio->encoding() == messages::W6AudioInfo_AudioType::Linear16 && audio->sampleRateHz() == 8000;
    if (!isWatchs && !isPacked(request)) return "No such sound.";
    return nullptr;
}

}  // namespace

// Waves divided by seconds: 220 waves in 4000 samples at 8000 a second make 440. Without samples
// it is 0, which avoids dividing by zero.
double SpeechService::Query::hertz() const { return samples ? double(waves) * double(samplesASecond) / double(samples) : 0; }

Value SpeechService::report() const {
    if (queries.empty()) return Dictionary();
    const Query& last = *queries.back();
    return Dictionary{{"way", last.way}, {"user", last.user}, {"samples", last.samples}, {"hertz", last.hertz()}};
}

// Hearing

std::string Conversation::hear(std::string_view bytes) {
    if (!isOver_) unread_ += bytes;
    // The preface may arrive in pieces, so it is judged only once it is complete. After a wrong
    // one isOver_ keeps the loop below from reading the rest as requests.
    if (!isOver_ && !hasHeardPreface_ && unread_.size() >= prefaceOfSpeech.size()) {
        hasHeardPreface_ = true;
        if (!unread_.starts_with(prefaceOfSpeech)) end(400, "That is no speech stream.");
        unread_.erase(0, prefaceOfSpeech.size());
    }
    // Each request follows its length in network byte order: 00 00 00 05 announces five bytes, so
    // nine must be there. An incomplete request stays in unread_ for the next call.
    for (uint32_t length; hasHeardPreface_ && !isOver_ && unread_.size() >= sizeof length;) {
        std::memcpy(&length, unread_.data(), sizeof length);
        const size_t size = ntohl(length);
        if (unread_.size() < sizeof length + size) break;
        hearRequest(Data(unread_.substr(sizeof length, size)));
        unread_.erase(0, sizeof length + size);
    }
    // Emptied as it is handed over, so that no response is returned twice.
    return std::exchange(unsaid_, {});
}

void Conversation::hearRequest(const Data& bytes) {
    if (service_.onRequest) service_.onRequest(bytes.view());
    const PBExtensionRegistry parts = partsOfSpeechRequests();
    std::shared_ptr<messages::W6Request> request;
    try {
        request = parseFromData<messages::W6Request>(bytes, &parts);
    } catch (const NSException&) { return end(400, "That is no request."); }

    // The first request only opens the stream; sound, typed text or an end of data in it is not
    // looked at.
    if (!query_->opening) return open(request);
    if (const auto typed = request->getExistingExtension(messages::TessalineQuery::tessalineQuery())) query_->typed = typed->queryText();
    if (const auto sound = request->getExistingExtension(messages::W6AudioData::audioData())) hearSound(sound->audio());
    // hearSound may just have ended the stream, and finish would then send a second closing
    // response.
    if (request->endOfData() && !isOver_) finish();
}

void Conversation::open(const std::shared_ptr<messages::W6Request>& request) {
    // Kept before the checks, so a refused opening also appears in queries and in the report.
    query_->opening = request;
    service_.queries.push_back(query_);
    if (const char* wrong = whatIsWrongWithOpening(*request)) return end(400, wrong);
    if (isPacked(*request)) query_->samplesASecond = SpeexDecoder::samplesASecond;

    const std::string scope = hosts::https(hosts::apis, "/auth/quembavey");
    // Without tokens the stream goes on and the user stays empty. With several, each must be good
    // for this scope, and the last one names the user. The token is wrapped in a request because
    // userOf reads it from there.
    for (auto&& token : request->getExtension(messages::W6UserInfo::userInfo())->authTokenArray()) {
        const Request bearing({.fields = {{"Authorization", "Bearer " + token->token()}}, .isSecure = true});
        const Access access = userOf(service_.all(), bearing, scope);
        if (!access || token->name() != scope) return end(401, "That token is no good.");
        query_->user = access.user->email;
    }
}

void Conversation::hearSound(const Data& sound) {
    const bool packed = isPacked(*query_->opening);
    // Pieces are not joined, so each must hold whole samples.
    if (!packed && sound.size() % 2) return end(400, "Half a sample.");
    const auto samples = packed ? decoder_->decode(sound) : unpackedSamples(sound);
    if (!samples) return end(400, "That is no Speex.");

    // Words are counted over the whole stream. At 2000 samples a word, a piece that takes the
    // total from 1900 to 4100 goes from no word to two and causes one partial result, not two.
    const size_t samplesOfAWord = query_->samplesASecond / wordsASecond, wordsBefore = query_->samples / samplesOfAWord;
    for (const int sample : *samples) {
        query_->loudest = std::max(query_->loudest, std::abs(sample));
        // A wave counts when loud samples turn from negative to positive; quiet ones leave
        // waveIsUp_ alone, so noise around zero adds none. From the start, 1500, 200, -1500, 1200
        // makes two waves.
        if (std::abs(sample) > quietestSpeech && std::exchange(waveIsUp_, sample > 0) != (sample > 0)) query_->waves += sample > 0;
    }
    query_->samples += samples->size();
    const size_t words = query_->samples / samplesOfAWord;
    if (words > wordsBefore && query_->loudest > quietestSpeech) sayWords(words, false);
}

// The script

void Conversation::finish() {
    const bool hasSpoken = query_->loudest > quietestSpeech;
    if (!query_->typed) {
        const auto endOfSpeech = make<messages::W6Response>();
        const auto event = endOfSpeech->getExtension(messages::RecognizerEvent::recognizerEvent());
        event->endpointerEvent()->setEventType(MBZEndpointerEvent_EventType::EndOfSpeech);
        if (query_->opening->getExtension(messages::W6RecognizerInfo::recognizerInfo())->enableEndpointerEvents()) say(*endOfSpeech);
        // SIZE_MAX stands for the whole script. After silence the completed event still goes out,
        // but without a hypothesis.
        sayWords(hasSpoken ? SIZE_MAX : 0, true);
        service_.say(format("has heard %.1f seconds of sound", double(query_->samples) / double(query_->samplesASecond)));
    }
    // Comes after the recognition events, so a scripted failure takes the place of the results
    // alone.
    if (service_.failsWithCode) return end(service_.failsWithCode, "The script says so.");
    if (query_->opening->service() != "recognizer" && (query_->typed || hasSpoken)) sayResults(query_->typed.value_or(service_.words));
    end();
}

void Conversation::sayWords(size_t count, bool isFinal) {
    auto words = split(service_.words, " ");
    // The minimum keeps resize from adding empty words when more are asked for than the script
    // has.
    words.resize(std::min(count, words.size()));
    const auto response = make<messages::W6Response>();
    const auto event = response->getExtension(messages::RecognizerEvent::recognizerEvent())->recognitionEvent();
    event->setEventType(isFinal ? MBZRecognitionEvent_EventType::RecognitionCompleted : MBZRecognitionEvent_EventType::RecognitionResult);
    if (isFinal && !words.empty()) {
        const auto hypothesis = make<MBZHypothesis>();
        hypothesis->setText(join(words, " "));
        event->result()->hypothesisArray().add(hypothesis);
    }
    // Every part but the first begins with a space, so that joined they give the sentence. Only
    // the newest word is unsettled: two words get 0.95 and 0.3.
    for (size_t at = 0; !isFinal && at < words.size(); ++at) {
        const auto part = make<MBZPartialPart>();
        part->setText((at ? " " : "") + words[at]);
        part->setStability(at + 1 < words.size() ? 0.95 : 0.3);
        event->partialResult()->partArray().add(part);
    }
    say(*response);
}

void Conversation::sayResults(const std::string& words) {
    const auto response = make<messages::W6Response>();
    const auto event = response->getExtension(messages::TessalineEvent::tessalineEvent());
    const auto results = event->tessaline()->structuredResult();
    results->textResult()->setDisplay(query_->typed ? "The simulated service looks nothing up."
                                                    : "The simulated service recognises nothing: those words are its script.");
    if (const auto action = offeredAction(words)) results->actionV2Array().add(action);
    // Replaces all that was built above, the offered action included.
    if (service_.results) event->setTessaline(service_.results);
    say(*response);
}

void Conversation::end(int32_t errorCode, const std::string& why) {
    const auto response = make<messages::W6Response>();
    response->setStatus(errorCode ? messages::W6Response_W6Status::DoneError : messages::W6Response_W6Status::DoneSuccess);
    if (errorCode) {
        response->setErrorCode(errorCode);
        response->setErrorDescription(why);
    }
    say(*response);
    isOver_ = true;
}

// Uses the framing that hear reads: a response of 300 bytes follows 00 00 01 2C.
void Conversation::say(const messages::W6Response& response) {
    const Data bytes = response.data();
    const uint32_t length = htonl(uint32_t(bytes.size()));
    unsaid_.append(reinterpret_cast<const char*>(&length), sizeof length).append(bytes.view());
}

}  // namespace dulm::services
