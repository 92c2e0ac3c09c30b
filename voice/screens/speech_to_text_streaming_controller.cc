/*
 * Takes a spoken query from the microphone to the text view and reports its progress to the host
 * through a weak delegate. Starting hands the config to the recogniser, whose callbacks then move
 * state_ on and gather the words. Timed prompts fill the view until the first response arrives. A
 * query ends in didRecognizeResult or didFailWithError, which cancel the prompts, close the volume
 * stream and tell the host.
 */
#include "voice/screens/speech_to_text_streaming_controller.h"

#include "voice/screens/resources.h"
#include "voice/speech/recognition_text.h"

namespace dulm {

// Counted from the start of a query: the first prompt stands until 1.5 s, the view is then blank,
// and the listening prompt comes at 2 s. The working text has its own count, from the end of
// capture.
constexpr Duration speakNowShowsFor = 1500ms, listeningShowsAfter = 2s, workingShowsAfter = 400ms;
// A part with stability 0.9 is shown in the dark stable colour, one with 0.5 in the light one.
constexpr double leastStabilityOfDarkText = 0.8;

static const PNTLocalizedStringProvider& voiceTexts() { return PNTLocalizedStringProvider::sharedInstance(); }

static std::optional<std::string> pathOfRecording(const NSURL& url) { return url ? std::optional(url.path()) : std::nullopt; }

PNTSpeechToTextStreamingController::PNTSpeechToTextStreamingController(Config config, const NSURL& audioRecordPath,
                                                                       std::shared_ptr<PNTSpeechVolumeStreamFactory> factory)
    : speechSessionConfig_(std::move(config)),
      speechVolumeStreamFactory_(std::move(factory)),
      speechRecognizer_(PNTSpeechRecognizerClient::clientWithMicrophone(
          make<PNTRecorderAudioCapture>(PNTAudioCapture::speechSampleRate, pathOfRecording(audioRecordPath)))) {
    streamingTextView->setBackgroundColor(UIColor::clearColor());
    streamingTextView->stableColor = UIColor::colorWithWhite(0.13);
    streamingTextView->unstableColor = UIColor::colorWithWhite(0.7);
    streamingTextView->font = PNTVoiceSearchLayout::lightSearchFontOfSize(DeviceIsTablet() ? 32 : 24);
    streamingTextView->setLineHeight(DeviceIsTablet() ? 44 : 32);
}

// The recogniser and the volume stream get only weak references to this object, so neither keeps
// it alive.
void PNTSpeechToTextStreamingController::didMake() {
    if (speechRecognizer_) speechRecognizer_->setDelegate(weak(this));
    renewVolumeStream();
}

void PNTSpeechToTextStreamingController::renewVolumeStream() {
    if (speechVolumeStreamFactory_) speechVolumeStream_ = speechVolumeStreamFactory_->createSpeechVolumeStream(weak(this));
}

void PNTSpeechToTextStreamingController::show(const std::string& stable, const std::string& unstable, bool animated) {
    streamingTextView->setStablePrefix(stable, unstable, animated);
}

// The host

void PNTSpeechToTextStreamingController::startVoiceSearch() {
    if (isPerformingVoiceSearch()) return;
    // Without a recogniser the host hears of an audio error through the same path as other
    // failures.
    if (!speechRecognizer_) return didFailWithError(PNTError::errorWithType(PNTErrorTypeAudio));
    speechRecognizer_->recognizeWithConfig(speechSessionConfig_);
    // Both texts must be emptied for each query, since recognitionTimedOutOrFailed would otherwise
    // deliver the words of the last one as a new result.
    recognitionResult_.clear();
    entireCurrentResult_.clear();
    state_ = State::Listening;
    // The prompts check this flag when they fire; left true from an earlier query, it would keep
    // them from showing.
    hasReceivedStreamingText_ = false;
    show("", voiceTexts().speakNowText(), false);
    schedulePrompts();
}

// Unlike stopVoiceSearch, this leaves the text view and the volume stream as they are. The Stopped
// state makes recognizerDidReceiveResponse ignore responses that still come in.
void PNTSpeechToTextStreamingController::pauseVoiceSearch() {
    if (speechRecognizer_) speechRecognizer_->cancelRecognition();
    state_ = State::Stopped;
    cancelPrompts();
}

void PNTSpeechToTextStreamingController::stopVoiceSearch() {
    // An idle one may have its result and listen still.
    if (speechRecognizer_ && !speechRecognizer_->isRecognizing()) speechRecognizer_->stopRecognition();
    if (speechVolumeStream_) speechVolumeStream_->emitStreamCompletion();
    // The old stream has just been told that it is complete, so the next query needs a new one. A
    // host that holds the old stream has to fetch speechVolumeStream() again.
    renewVolumeStream();
    state_ = State::Stopped;
    cancelPrompts();
    show("", "", false);
}

// Prompts

void PNTSpeechToTextStreamingController::schedulePrompts() {
    // Clears timers left from an earlier start, so that prompts don't pile up.
    cancelPrompts();
    // Takes a function, not a string, so the prompt's text is looked up when the timer fires.
    const auto later = [this](Duration delay, std::string (*prompt)()) {
        prompts_.push_back(RunLoop::current().after(delay, weakly(this, [this, prompt] {
                                                        if (!hasReceivedStreamingText_) show("", prompt(), true);
                                                    })));
    };
    later(speakNowShowsFor, [] { return std::string(); });
    later(listeningShowsAfter, [] { return voiceTexts().listeningText(); });
}

void PNTSpeechToTextStreamingController::cancelPrompts() {
    // The exchange leaves prompts_ empty before the first timer is invalidated.
    for (const auto& prompt : std::exchange(prompts_, {})) prompt->invalidate();
}

void PNTSpeechToTextStreamingController::captureDidFinish(Client&) {
    // Only a listening query may move on to Working; a late callback must not undo Done, Stopped
    // or Failed.
    if (state_ != State::Listening) return;
    state_ = State::Working;
    // This timer isn't in prompts_, so cancelPrompts doesn't reach it and it checks the state
    // itself. If the result comes after 300 ms, the state is Done at 400 ms and the working text
    // is not shown.
    RunLoop::current().after(workingShowsAfter, weakly(this, [this] {
                                 if (state_ == State::Working && recognitionResult_.empty()) show("", voiceTexts().workingText(), true);
                             }));
}

// The recogniser

void PNTSpeechToTextStreamingController::recognizerDidReceiveResponse(Client& client, const std::shared_ptr<MBZRecognitionEvent>& event) {
    if (!event->hasEventType() || state_ == State::Stopped) return;
    hasReceivedStreamingText_ = true;
    // A response that names no language leaves the last known one in place.
    if (const auto language = client.recognizedLanguage()) lastRecognizedLanguage_ = language;
    std::string stable, unstable;
    for (auto&& part : event->partialResult()->partArray())
        (part->stability() > leastStabilityOfDarkText ? stable : unstable) += part->text();
    // With "what is " as the final text so far, and an event that adds nothing final but has the
    // parts "the time" at 0.9 and " in" at 0.3, entireCurrentResult_ becomes "what is the time
    // in". The view and the host get "what is the time" as stable and " in" as unstable.
    recognitionResult_ = stringByAppendingResultToPrefix(*event, recognitionResult_);
    entireCurrentResult_ = recognitionResult_ + stable + unstable;

    if (event->eventType() == MBZRecognitionEvent_EventType::RecognitionResult) {
        const std::string prefix = recognitionResult_ + stable;
        show(prefix, unstable, true);
        if (const auto host = delegate.lock()) host->speechToTextStreamingControllerDidReceivePartialResult(*this, prefix, unstable);
    } else if (event->eventType() == MBZRecognitionEvent_EventType::RecognitionCompleted) {
        if (recognitionResult_.empty()) return didFailWithError(PNTError::errorWithType(PNTErrorTypeNoResult));
        // Passes a copy, because the host may start a new query from its callback, and that clears
        // recognitionResult_ while the text is still in use by reference.
        didRecognizeResult(std::string(recognitionResult_));
    }
}

void PNTSpeechToTextStreamingController::captureDidFailToStart(Client&) { didFailWithError(PNTError::errorWithType(PNTErrorTypeAudio)); }

void PNTSpeechToTextStreamingController::recognitionTimedOutOrFailed(Client&, const PNTError& withError, double afterInterval) {
    if (analyticsLogger) analyticsLogger->voiceSearchSimulatedRecognizeResponseAfterTimeout(afterInterval, withError);
    // Words already heard count as the result, unstable ones included, so the error reaches the
    // host only when there are none. The copy is needed for the same reason as on completion.
    if (!entireCurrentResult_.empty()) return didRecognizeResult(std::string(entireCurrentResult_));
    if (state_ != State::Stopped) didFailWithError(withError);
}

void PNTSpeechToTextStreamingController::recognitionDidFail(Client&, const PNTError& withError) {
    if (state_ != State::Stopped) didFailWithError(withError);
}

void PNTSpeechToTextStreamingController::didRecognizeResult(const std::string& text) {
    // The host may let go of its last reference to this controller inside the callback; this one
    // keeps the object alive until the method returns.
    const auto alive = strong(this);
    state_ = State::Done;
    cancelPrompts();
    show(text, "", true);
    if (speechVolumeStream_) speechVolumeStream_->emitStreamCompletion();
    if (const auto host = delegate.lock()) host->speechToTextStreamingControllerDidReceiveResult(*this, text);
}

void PNTSpeechToTextStreamingController::didFailWithError(const PNTError& error) {
    // Needed here above all, as the text view is still used after the host's callback returns.
    const auto alive = strong(this);
    if (analyticsLogger) analyticsLogger->voiceSearchError(error);
    state_ = State::Failed;
    cancelPrompts();
    if (speechVolumeStream_) speechVolumeStream_->emitStreamErrorEncountered();
    if (const auto host = delegate.lock()) host->speechToTextStreamingControllerDidEncounterError(*this, error);
    show("", voiceTexts().messageForError(error), false);
}

}  // namespace dulm
