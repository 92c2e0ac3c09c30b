/*
 * Carries a spoken query from the microphone to the speech service and the answers back to the
 * listener. recognizeWithConfig takes a session, primed or new, and starts the capture; chunks are
 * preprocessed, encoded and sent until the endpointer, the service or the caller ends it. The
 * state runs from Idle through Capturing, Recognizing and ResultsArriving back to Idle, and
 * decides how the end of a session is told. Listeners may call back from inside a notification,
 * hence the query numbers and the strong references to itself. A second class plays the same part
 * with a ready answer.
 */
#include "voice/microphone/recognizer_client.h"

#include "foundation/logging/log.h"
#include "platform/system/notification_center.h"
#include "voice/speech/recognition_text.h"

namespace dulm {

// Gives null when there is no microphone, so the caller has to check.
std::shared_ptr<PNTSpeechRecognizerClient> PNTSpeechRecognizerClient::clientWithMicrophone(
    const std::shared_ptr<PNTAudioCapture>& capture) {
    return capture->hasMicrophone() ? make<PNTSpeechRecognizerClient>(capture) : nullptr;
}

PNTSpeechRecognizerClient::PNTSpeechRecognizerClient(std::shared_ptr<PNTAudioCaptureInterface> audioCapture)
    : audioCapture_(std::move(audioCapture)) {
    encoder_->automaticPreprocessing = false;  // each chunk goes through it once, before the endpointer hears it
}

// A capture that has another listener by now keeps running; one without a listener is aborted.
PNTSpeechRecognizerClient::~PNTSpeechRecognizerClient() {
    // By now its own weak references are empty, as the capture's is if it was this client's.
    if (!audioCapture_->delegate()) audioCapture_->abortCapture();
    if (session_) session_->disconnect();
}

// Ownership isn't stored: the capture belongs to whoever is its listener, so setting another one
// there takes it away.
bool PNTSpeechRecognizerClient::ownsCapture() const {
    return audioCapture_->delegate().get() == static_cast<const PNTAudioCaptureDelegate*>(this);
}

// The client stays the listener during the stop, so that the last sound and captureDidStop can
// still reach it. A changed queryNumber_ shows that a callback has begun another query, whose
// listener must stay in place.
void PNTSpeechRecognizerClient::stopCapture(const char* because) {
    const auto alive = strong(this);
    const uint32_t query = queryNumber_;
    note("Stopped by: %@", because);
    audioCapture_->stopCapture();
    if (query == queryNumber_) audioCapture_->setDelegate({});  // whoever hears of the end may ask anew
}

// Does nothing to a capture that has passed to another listener.
void PNTSpeechRecognizerClient::abortCapture() {
    if (!ownsCapture()) return;
    audioCapture_->abortCapture();
    audioCapture_->setDelegate({});
}

// A query

void PNTSpeechRecognizerClient::setSession(std::shared_ptr<PNTAudioSession> session) {
    if (session_ && session_ != session) {
        // Cut off first, so that the old session can't report into the next query while it
        // disconnects.
        session_->setDelegate({});
        session_->disconnect();
    }
    session_ = std::move(session);
}

void PNTSpeechRecognizerClient::primeConnectionWithConfig(const Config& config) {
    if (state_ == State::Idle) abortCapture();  // of a query that has its result, and whose session isn't over
    setSession(make<PNTAudioSession>(config, weak(this)));
    session_->startSession();
    hasPrimedConnection_ = true;
}

void PNTSpeechRecognizerClient::recognizeWithConfig(const Config& config) {
    const auto alive = strong(this);
    config_ = config;
    if (state_ != State::Idle) return logError("recognizeWithConfig: was called while not idle");
    abortCapture();  // likewise, when it was primed before
    // A primed session is used as it stands, with the config it was made with.
    if (!hasPrimedConnection_) primeConnectionWithConfig(config);
    hasPrimedConnection_ = false;
    receivedEndOfSpeech_ = false;
    encoder_->reset();
    endpointer->reset();

    // Has to come before the start, which may call captureDidStart at once.
    audioCapture_->setDelegate(weak(this));
    const uint32_t query = ++queryNumber_;
    audioCapture_->startCapture();
    // A cancel from the listener leaves no session, and a new query leaves another number. In both
    // cases the state is no longer this call's to set.
    if (query != queryNumber_ || !session_) return;  // whoever heard of the start has cancelled it
    // If the capture was stopped from within its own start, its listener has been cleared, and the
    // state goes straight to Recognizing.
    state_ = ownsCapture() ? State::Capturing : State::Recognizing;
    const auto directory = config->utteranceLogDirectory();
    if (!audioCapture_->log() && directory) audioCapture_->setLog(make<PNTAudioLog>(*directory));
    captureStart_ = Process::current().engine.now();
    recognitionResult_.clear();
}

void PNTSpeechRecognizerClient::stopRecognition() { stopCapture("stopRecognition"); }

// The session is dropped before the listener is told, so that no result can follow the
// cancellation. A query begun by the listener meanwhile has a number of its own and isn't set back
// to Idle.
void PNTSpeechRecognizerClient::cancelRecognition() {
    const auto alive = strong(this);
    const uint32_t query = queryNumber_;
    note("Stopped by: cancelRecognition");
    audioCapture_->abortCapture();
    audioCapture_->setDelegate({});
    setSession(nullptr);
    if (const auto listener = delegate()) listener->recognitionWasCanceled(*this);
    if (query == queryNumber_) state_ = State::Idle;
}

// 0 until a capture has started; from then on it grows, even when the capture is over.
double PNTSpeechRecognizerClient::captureDuration() const {
    return captureStart_ ? seconds(Process::current().engine.now() - *captureStart_) : 0;
}

// Has to follow recognizeWithConfig, whose reset of the endpointer would wipe out what it learns
// here. Preprocessing hands out whole frames, so a short piece can come out empty.
void PNTSpeechRecognizerClient::primeEndpointerWithAudioData(const Data& data) {
    endpointer->reset();
    if (const auto log = audioCapture_->log()) log->appendData(data, "_endpointerpriming");
    const Data clean = encoder_->preprocessAudio(data);
    if (clean.empty()) return note("Post-priming endpointer status: not enough data");
    note("Post-priming endpointer status: %d", endpointer->computeData(clean));
}

// The microphone

void PNTSpeechRecognizerClient::captureDidStart(PNTAudioCaptureInterface&) {
    if (const auto listener = delegate()) listener->captureDidStart(*this);
}

void PNTSpeechRecognizerClient::captureDidFailToStartWithError(PNTAudioCaptureInterface&, const NSError&) {
    if (const auto listener = delegate()) listener->captureDidFailToStart(*this);
}

void PNTSpeechRecognizerClient::captureDidReceiveData(PNTAudioCaptureInterface&, const Data& data) {
    const auto alive = strong(this);
    // The log gets the sound as it was heard, before the preprocessing.
    if (const auto log = audioCapture_->log()) log->appendData(data, "recognized_speech");
    const Data clean = encoder_->preprocessAudio(data);
    if (clean.empty()) return;
    const Data encoded = encoder_->encodeAudio(clean);
    // Sent before the check for the end, so that the chunk which completes the silence goes out
    // too.
    if (session_) session_->sendAudioData(encoded);

    // When the service reports the endpoints, the local endpointer isn't asked. Before
    // minimumCaptureDuration PostSpeech has no effect, but the endpointer remains in it, so a
    // later chunk can still end the capture.
    const bool isOver = !config_->enableEndpointerEvents() && endpointer->computeData(clean) == EpStatus::PostSpeech;
    if (isOver && captureDuration() > minimumCaptureDuration) stopCapture("client-side endpointer");
    if (const auto listener = delegate()) listener->captureDidRecordData(encoded);
}

void PNTSpeechRecognizerClient::captureDidStop(PNTAudioCaptureInterface&) {
    const auto alive = strong(this);
    if (session_ && session_->isStarted() && !session_->flushAudioData()) session_->stopSession();
    // Results may have come while the capture was running; ResultsArriving, or Idle after the
    // final one, then has to stay.
    if (state_ == State::Capturing) state_ = State::Recognizing;
    if (const auto listener = delegate()) listener->captureDidFinish(*this);
}

// The service

void PNTSpeechRecognizerClient::post(const char* notification, const char* key, const Value& message) {
    NSNotificationCenter::defaultCenter().post(notification, strong(this), {{key, message}});
}

// The listener gets the whole response first and then the parts found in it, of which there may be
// several. delegate() is asked again before each call, because an earlier one may have replaced
// the listener.
void PNTSpeechRecognizerClient::sessionDidReceiveResponse(PNTSession&, const std::shared_ptr<messages::W6Response>& response) {
    const auto alive = strong(this);
    if (const auto listener = delegate()) listener->recognizerDidReceiveW6Response(*this, response);
    post(kPNTSpeechRecognizerW6ResponseNotification, kPNTSpeechRecognizerW6ResponseKey, response);

    if (const auto event = response->getExistingExtension(messages::RecognizerEvent::recognizerEvent())) recognizerDidSend(*event);
    if (const auto output = response->getExistingExtension(messages::DragsetOutput::dragsetOutput())) {
        if (const auto listener = delegate()) listener->recognizerDidReceiveDragsetOutput(*this, output);
        post(kPNTSpeechRecognizerDragsetOutputNotification, kPNTSpeechRecognizerDragsetOutputKey, output);
    }
    if (const auto speech = response->getExistingExtension(messages::TtsServiceEvent::ttsEvent())) {
        if (const auto listener = delegate()) listener->recognizerDidReceiveTtsResponse(*this, speech);
        post(kPNTSpeechRecognizerTtsResponseNotification, kPNTSpeechRecognizerTtsServiceEventKey, speech);
    }
}

// EndOfSpeech is noted last, so it counts for a completion in a later event, not for one in the
// same event. The text grows from event to event until the next query clears it.
void PNTSpeechRecognizerClient::recognizerDidSend(const messages::RecognizerEvent& event) {
    const bool followsService = config_ && config_->enableEndpointerEvents();
    const auto recognition = event.recognitionEvent();
    if (recognition->hasEventType()) {
        recognitionResult_ = stringByAppendingResultToPrefix(*recognition, recognitionResult_);
        if (recognition->eventType() == MBZRecognitionEvent_EventType::RecognitionCompleted) {
            if (followsService && receivedEndOfSpeech_ && !recognitionResult_.empty()) stopCapture("server-side endpointer event");
            // Set before the listener is told, so that it can begin the next query from inside the
            // call. It gets a copy of the text, because that query clears recognitionResult_.
            state_ = State::Idle;
            if (const auto listener = delegate()) listener->recognizerDidReceiveFinalResult(*this, std::string(recognitionResult_));
        } else if (recognition->eventType() == MBZRecognitionEvent_EventType::RecognitionResult) {
            state_ = State::ResultsArriving;
        }
        if (const auto listener = delegate()) listener->recognizerDidReceiveResponse(*this, recognition);
        post(kPNTSpeechRecognizerRecognitionEventNotification, kPNTSpeechRecognizerRecognitionEventKey, recognition);
    }
    if (followsService && event.hasEndpointerEvent() && event.endpointerEvent()->eventType() == MBZEndpointerEvent_EventType::EndOfSpeech)
        receivedEndOfSpeech_ = true;
}

// A failure while Idle, such as that of a primed session, isn't passed on to the listener. With
// the flag cleared, the next query opens a new session.
void PNTSpeechRecognizerClient::sessionDidFailWithError(PNTSession&, const PNTError& error) {
    const auto alive = strong(this);
    if (isCapturing()) note("Stopped by error:%@", error.description());
    abortCapture();
    hasPrimedConnection_ = false;
    if (std::exchange(state_, State::Idle) == State::Idle) return;
    if (const auto listener = delegate()) listener->recognitionTimedOutOrFailed(*this, PNTError::errorWithType(PNTErrorTypeNetwork), 0);
}

void PNTSpeechRecognizerClient::sessionDidFinish(PNTSession&) {
    const auto alive = strong(this);
    abortCapture();
    hasPrimedConnection_ = false;
    // From Capturing or Recognizing no result has come, and the end is told as a failure; from
    // ResultsArriving or Idle it is a regular end. The state is reset first, so that the listener
    // may start again at once.
    const State ended = std::exchange(state_, State::Idle);
    const auto listener = delegate();
    if (!listener) return;
    if (ended == State::Capturing || ended == State::Recognizing)
        listener->recognitionDidFail(*this, PNTError::errorWithType(PNTErrorTypeNoResult));
    else
        listener->sessionDidFinishForRecognizer(*this);
}

// The one that pretends

void PNTFakeSpeechRecognizerClient::recognizeWithConfig(const Config&) {
    // An answer still waiting for an earlier query is dropped.
    invalidateTimer();
    if (const auto listener = delegate()) listener->captureDidStart(*this);
    // With a timeout up to this bound the answer comes before the call returns.
    if (timeout <= Duration(119)) return sendResponse();
    // The timer holds the client weakly, so nothing is sent for one that is gone.
    timer_ = RunLoop::current().after(timeout, weakly(this, [this] { sendResponse(); }));
}

// Plays a whole query in one go: result, completion, final text, end of the session. The final
// text follows both events here, whereas the other client tells it before it passes on the
// completion.
void PNTFakeSpeechRecognizerClient::sendResponse() {
    const auto alive = strong(this);
    const auto listener = delegate();
    if (!listener) return;
    const auto result = make<MBZRecognitionEvent>(), completed = make<MBZRecognitionEvent>();
    const auto hypothesis = make<MBZHypothesis>();
    hypothesis->setText(answer);
    result->setEventType(MBZRecognitionEvent_EventType::RecognitionResult);
    result->result()->hypothesisArray().add(hypothesis);
    completed->setEventType(MBZRecognitionEvent_EventType::RecognitionCompleted);
    listener->recognizerDidReceiveResponse(*this, result);
    listener->recognizerDidReceiveResponse(*this, completed);
    listener->recognizerDidReceiveFinalResult(*this, answer);
    listener->sessionDidFinishForRecognizer(*this);
}

void PNTFakeSpeechRecognizerClient::stopRecognition() {
    // Takes the waiting answer away, so no result follows a stop, unlike in the other client,
    // where the service may still answer.
    invalidateTimer();
    if (const auto listener = delegate()) listener->captureDidFinish(*this);
}

void PNTFakeSpeechRecognizerClient::cancelRecognition() {
    invalidateTimer();
    if (const auto listener = delegate()) listener->recognitionWasCanceled(*this);
}

}  // namespace dulm
