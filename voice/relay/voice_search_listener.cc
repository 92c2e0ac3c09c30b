#include "voice/relay/voice_search_listener.h"

#include "accounts/current_account_manager.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "messages/dialog/dialog_interactions.proto.h"
#include "messages/search_results/knowledge_result.proto.h"
#include "messages/search_results/structured_result.proto.h"
#include "messages/watch_search/tessaline_search.proto.h"
#include "phone_sources/notifications_controller.h"
#include "platform/system/notification_center.h"
#include "voice/relay/actions_manager.h"
#include "voice/relay/audio_decoder.h"
#include "voice/relay/session_configs.h"
#include "voice/speech/parsing.h"
#include "voice/speech/recognition_text.h"
#include "watch_link/rpc/rpc_dispatcher.h"

namespace dulm {
namespace {

namespace field = voice_protocol::field;
using voice_protocol::ActionResult;
using voice_protocol::Command;
using voice_protocol::Reply;
using Latency = BXEVoiceLatencySession::Type;

constexpr double leastSecondsOfVeyToken = 1500;  // a query can't wait for a new one

template <class Number>
BXRDataBundleUtil::Field numberField(const char* name, Number value) {
    return BXRDataBundleUtil::buildIntFieldWithName(name, int32_t(value));
}
BXRDataBundleUtil::Field textField(const char* name, const std::string& text) {
    return BXRDataBundleUtil::buildStringFieldWithName(name, text);
}

std::optional<std::string> textInRequest(const BFZDataBundle& request, const char* name) {
    const auto value = valueInBundle(request, name);
    return value->hasValueString() ? std::optional(value->valueString()) : std::nullopt;
}

/// Null when there is none, or none that can be read.
std::shared_ptr<OBRActionV2> actionInRequest(const BFZDataBundle& request) {
    const Data bytes = valueInBundle(request, field::action)->valueByteArray();
    if (bytes.empty()) return nullptr;
    PBExtensionRegistry registry;
    registry.addExtension(OBRAddReminderAction::addReminderAction());
    registry.addExtension(messages::DialogResponseBids::dialogResponseBids());
    registry.addExtension(OBRModularAction::modularAction());
    registry.addExtension(OBRHttpExecutionInfo::httpInfo());
    registry.addExtension(OBRBriskenIntentExecutionInfo::briskenIntentInfo());
    registry.addExtension(OBRStringArgument::stringArgument());
    registry.addExtension(OBRContactArgument::contactArgument());
    return parsedOrNull<OBRActionV2>(bytes, registry);
}

void offerOnPhone(const LocalNotification& notification) {
    if (const auto controller = serviceForProtocol<BXRNotificationsController>()) controller->presentNotificationNow(notification);
}

/// The watch shows none of it, and the link is slow.
void removeWhatTheWatchCannotShow(messages::KnowledgeResult& knowledge) {
    knowledge.setHasRefinementListArray(false);
    knowledge.setHasTopCollectionIdsArray(false);
    knowledge.setHasMetadataListArray(false);
}

}  // namespace

BXEVoiceSearchListener::SpokenQuery::SpokenQuery(const BFZDataBundle& request, Purpose purpose)
    : Query(valueInBundle(request, field::requestId)->valueString()), purpose(purpose) {}

void BXEVoiceSearchListener::didMake() {
    for (auto* moment : {kJEUTessalineDidReceivePollingRequest, kJEUCurrentAccountDidChange})
        NSNotificationCenter::defaultCenter().addObserver(this, moment, nullptr,
                                                          [](const NSNotification&) { refreshVeyAuthTokenIfNecessary(); });
    refreshVeyAuthTokenIfNecessary();
}

void BXEVoiceSearchListener::refreshVeyAuthTokenIfNecessary() {
    if (const auto tokens = serviceInstance<JEUAuthService>())
        tokens->refreshAuthTokenForScope(JEUAuthService::veyScope(), leastSecondsOfVeyToken);
    if (const auto account = JEUAccount::currentAccount()) account->searchCookieAuthorization()->authorizeRequest({}, {});
}

// From the watch

void BXEVoiceSearchListener::handleMessageWithRequestId(int32_t, const AppKey& appKey, const std::string&, const Data& data) {
    const auto request = requestFromData(data);
    const auto command = BXRDataBundleUtil::extractFieldFromDataBundle(*request, field::kind);
    if (!command) return;
    handleCommand(Command(command->valueInt()), *request, appKey);
    if (const auto link = rpcService())
        link->sendRpcResultForRequest(*request, *appKey, voice_protocol::voiceAction, true, queueIdOfSearch, BXRMessageTypeVoiceSearch);
}

void BXEVoiceSearchListener::handleCommand(Command command, const BFZDataBundle& request, const AppKey& appKey) {
    switch (command) {
        case Command::StartTranscription:
            logToSessionDebugLog("Session start received - transcription");
            return startRecognitionSession(Purpose::Transcription, request);
        case Command::StartSearch:
            logToSessionDebugLog("Session start received - search");
            return startRecognitionSession(Purpose::Search, request);
        case Command::Audio:
            return relayAudio(valueInBundle(request, field::audio)->valueByteArray());
        case Command::EndOfAudio:
            logToSessionDebugLog("Got end of audio RPC");
            recordLatency(Latency::EndAudioReceived);
            return sendEndOfData();
        case Command::Cancel:
            logToSessionDebugLog("Got cancel RPC");
            sendEndOfData();
            return endBackgroundUpdateHold();
        case Command::ClientDisconnect:
            logToSessionDebugLog("Got client disconnect rpc");
            return endBackgroundUpdateHold();
        case Command::ExecuteAction:
            logToSessionDebugLog("Got execute action RPC");
            return executeActionWithDataBundle(request, appKey);
        case Command::StartLatencySession:
            voiceSearchLatencySession_.emplace(valueInBundle(request, field::latencySessionId)->valueLong());
            return recordLatency(Latency::SessionStart);
        case Command::EndLatencySession:
            return voiceSearchLatencySession_.reset();
        case Command::OpenQueryOnPhone:
            return offerOnPhone(tessalineNotificationWithQueryString(valueInBundle(request, field::query)->valueString()));
        case Command::OpenUrlOnPhone:
            return offerOnPhone(tessalineNotificationWithURLString(valueInBundle(request, field::url)->valueString()));
        case Command::DumpLatency:
            return sendLatencyDump(request, *appKey);
    }
    logToSessionDebugLog(format("Data bundle with unknown command - %d", command));
}

void BXEVoiceSearchListener::startRecognitionSession(Purpose purpose, const BFZDataBundle& request) {
    if (sessionIsStarted()) logToSessionDebugLog("There is already a session started; sending end of data on that session");
    beginBackgroundUpdateHold();
    query_ = make<SpokenQuery>(request, purpose);
    if (purpose == Purpose::Search)
        startSearchSession(request);
    else
        startRecognitionSessionWithConfig(make<BXETranscriptionSessionConfig>());
    logToSessionDebugLog("Recognition session started");
}

void BXEVoiceSearchListener::startSearchSession(const BFZDataBundle& request) {
    const auto tokens = serviceInstance<JEUAuthService>();
    const auto token = tokens ? tokens->getValidCachedAuthTokenForScopeIfAvailable(JEUAuthService::veyScope()) : std::nullopt;
    const auto followedAction = hasCurrentAccountAsked("") ? actionInRequest(request) : nullptr;
    rememberWhoAsks(*query_);
    startRecognitionSessionWithConfig(
        make<BXEVoiceSearchSessionConfig>(textInRequest(request, field::homeVersion), followedAction, token.value_or("")));
    if (!token) logToSessionDebugLog("Started search session without vey auth token");
}

void BXEVoiceSearchListener::relayAudio(const Data& frames) {
    if (!sessionIsStarted()) return logToSessionDebugLog("Got audio data when W6 session wasn't started");
    logToSessionDebugLog("Got Audio data");
    const auto request = make<messages::W6Request>();
    request->getExtension(messages::W6AudioData::audioData())->setAudio(uncompressData(frames));
    recordLatency(Latency::AudioBytesReceived);

    const PNTError error = session()->sendRequest(request);
    logToSessionDebugLog(error ? format("Error sending audio: %@", error.description()) : "Sent audio chunk");
    recordLatency(error ? Latency::TlmError : Latency::AudioBytesSent);
}

void BXEVoiceSearchListener::executeActionWithDataBundle(const BFZDataBundle& request, const AppKey& appKey) {
    const auto confirmed = make<SpokenQuery>(request);
    const auto showResult = [confirmed, appKey](ActionResult result) {
        sendRpc(*confirmed, {numberField(field::actionResult, result), numberField(field::kind, Reply::ActionResult)}, *appKey);
    };
    const auto action = actionInRequest(request);
    const auto manager = BXESearchActionsManager::ofCurrentAccount();
    if (!action || !manager || !hasCurrentAccountAsked(confirmed->id)) return showResult(ActionResult::Failed);
    manager->executeAction(*action, weakly(this, [this, showResult](const NSError& error) {
        logToSessionDebugLog(error ? "Action execution failed" : "Action execution succeeded");
        showResult(error ? ActionResult::Failed : ActionResult::Succeeded);
    }));
}

void BXEVoiceSearchListener::sendLatencyDump(const BFZDataBundle& request, const BFZAppKeyProto& appKey) {
    const auto invocationId = textInRequest(request, BXRDataBundleUtil::invocationIdField);
    if (!invocationId) return logError("Nil invocation id for latency dump");
    std::optional<Data> dump;
    if (voiceSearchLatencySession_) dump = voiceSearchLatencySession_->rpcBundleForSession(*invocationId)->data();
    if (const auto link = rpcService())
        link->sendMessageWithAppKey(appKey, BXRRpcService::otherNode, voice_protocol::latencyAction, dump, BXRMessageTypeRpc,
                                    queueIdOfSearch);
}

// From the service

void BXEVoiceSearchListener::currentSessionReceivedResponse(const messages::W6Response& response) {
    if (query_->outcome == Outcome::Failed) return;
    if (const auto event = response.getExistingExtension(messages::RecognizerEvent::recognizerEvent()))
        return handleRecognizerEvent(*event);
    if (const auto event = response.getExistingExtension(messages::TessalineEvent::tessalineEvent()))
        handleSearchResults(event->tessaline());
}

void BXEVoiceSearchListener::currentSessionFailed() {
    if (query_->outcome == Outcome::Answering) return;
    sendError(voice_protocol::Error::SessionFailed);
    endBackgroundUpdateHold();
}

void BXEVoiceSearchListener::handleRecognizerEvent(const messages::RecognizerEvent& event) {
    if (event.endpointerEvent()->eventType() == MBZEndpointerEvent_EventType::EndOfSpeech) {
        logToSessionDebugLog("Received endpoint event from W6");
        return sendRpc(*query_, {textField(field::requestId, query_->id), numberField(field::kind, Reply::EndOfSpeech)});
    }
    const auto recognition = event.recognitionEvent();
    if (!recognition->hasEventType())
        return logToSessionDebugLog("Received recognizer event without recognition event or recognition event type");
    if (recognition->eventType() == MBZRecognitionEvent_EventType::RecognitionResult) handlePartialResult(*recognition);
    if (recognition->eventType() == MBZRecognitionEvent_EventType::RecognitionCompleted) handleFinalResult(*recognition);
}

void BXEVoiceSearchListener::handlePartialResult(const MBZRecognitionEvent& event) {
    recordLatency(Latency::ReceivedPartialTranscription);
    query_->recognitionText = stringByAppendingResultToPrefix(event, query_->recognitionText);
    const PNTPartialText partial = partialPartsRankedByStability(event);
    const std::string stable = query_->recognitionText + partial.stable;
    logToSessionDebugLog(format("Partial rec result - stable: %@; unstable: %@", stable, partial.unstable));
    sendRpc(*query_, {numberField(field::kind, Reply::PartialText), textField(field::stableText, stable),
                      textField(field::unstableText, partial.unstable)});
}

void BXEVoiceSearchListener::handleFinalResult(const MBZRecognitionEvent& event) {
    logToSessionDebugLog("Final recognition result");
    recordLatency(Latency::ReceivedTranscriptionResult);
    query_->recognitionText = stringByAppendingResultToPrefix(event, query_->recognitionText);
    if (query_->recognitionText.empty()) {
        logToSessionDebugLog("No speech detected");
        return sendError(voice_protocol::Error::NoSpeech);
    }
    logToSessionDebugLog(format("Sending final recognition text: %@", query_->recognitionText));
    if (query_->outcome != Outcome::Open) return;
    if (query_->purpose == Purpose::Search)
        return sendRpc(*query_, {numberField(field::kind, Reply::FinalText), textField(field::stableText, query_->recognitionText)});

    std::vector<std::string> alternatives;
    for (auto&& hypothesis : event.result()->hypothesisArray()) alternatives.push_back(hypothesis->text());
    if (alternatives.empty()) alternatives = {query_->recognitionText};
    query_->outcome = Outcome::Answered;
    sendRpc(*query_, {numberField(field::kind, Reply::FinalTranscription),
                      BXRDataBundleUtil::buildStringArrayFieldWithName(field::alternatives, alternatives)});
    endBackgroundUpdateHold();
}

void BXEVoiceSearchListener::handleSearchResults(const std::shared_ptr<messages::TessalineSearchResponse>& results) {
    logToSessionDebugLog("Received search results");
    recordLatency(Latency::ReceivedSearchResult);
    results->setSource(messages::TessalineSearchResponse_Source::Tlm);
    const auto structured = results->structuredResult();
    if (structured->hasKnowledgeResult()) removeWhatTheWatchCannotShow(*structured->knowledgeResult());
    query_->outcome = Outcome::Answering;
    const Job send = weakly(this, [this, results, query = query_] {
        if (query == query_) sendSearchResults(*results);
    });
    const auto manager = structured->actionV2Array().empty() ? nullptr : BXESearchActionsManager::ofCurrentAccount();
    manager ? manager->processActionFromServer(*structured->actionV2Array()[0], send) : send();
}

void BXEVoiceSearchListener::sendSearchResults(const messages::TessalineSearchResponse& results) {
    query_->outcome = Outcome::Open;
    if (!query_->isOfThisAccount()) return currentSessionFailed();
    sendRpc(*query_, {numberField(field::kind, Reply::SearchResults),
                      BXRDataBundleUtil::buildByteArrayFieldWithName(field::searchResponse, results.data())});
    query_->outcome = Outcome::Answered;
    endBackgroundUpdateHold();
}

// To the watch

void BXEVoiceSearchListener::sendError(voice_protocol::Error error) {
    if (query_->outcome != Outcome::Open) return;
    query_->outcome = Outcome::Failed;
    if (voiceSearchLatencySession_) voiceSearchLatencySession_->addErrorEventOfType(Latency::TlmError, int32_t(error));
    sendRpc(*query_, {textField(field::requestId, query_->id), numberField(field::kind, Reply::Error), numberField(field::error, error)});
}

// Every reply ends with the request's id; two kinds begin with it, too.
void BXEVoiceSearchListener::sendRpc(const SpokenQuery& query, std::vector<Field> fields, const BFZAppKeyProto& appKey) {
    if (!query.isAwaited()) return;
    fields.push_back(textField(field::requestId, query.id));
    const auto reply = make<BFZDataBundle>();
    reply->setFieldArray(fields);
    if (const auto link = rpcService())
        link->sendMessageWithAppKey(appKey, BXRRpcService::otherNode, voice_protocol::voiceAction, reply->data(), BXRMessageTypeVoiceSearch,
                                    queueIdOfSearch);
}

// Beside the query

void BXEVoiceSearchListener::beginBackgroundUpdateHold() {
    if (backgroundSearchTask_ != UIApplication::UIBackgroundTaskInvalid) logToSessionDebugLog("Ending previous session's hold");
    endBackgroundUpdateHold();
    logToSessionDebugLog("Starting background hold");
    backgroundSearchTask_ =
        UIApplication::sharedApplication().beginBackgroundTask("Voice query", weakly(this, [this] { endBackgroundUpdateHold(); }));
}

void BXEVoiceSearchListener::endBackgroundUpdateHold() {
    if (backgroundSearchTask_ == UIApplication::UIBackgroundTaskInvalid) return;
    logToSessionDebugLog("Ending background hold");
    UIApplication::sharedApplication().endBackgroundTask(std::exchange(backgroundSearchTask_, UIApplication::UIBackgroundTaskInvalid));
}

void BXEVoiceSearchListener::recordLatency(Latency event) {
    if (voiceSearchLatencySession_) voiceSearchLatencySession_->addEventOfType(event);
}

}  // namespace dulm
