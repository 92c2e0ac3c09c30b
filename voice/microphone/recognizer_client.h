/*
 * Turns microphone sound into recognised text, one query at a time, and reports each step to a
 * weakly held delegate. The client is itself the delegate of both its audio capture and its
 * session, so sound comes in through the capture callbacks and the service's answers through the
 * session callbacks. Both sides meet in one state, which the isIdle, isCapturing and isRecognizing
 * queries read. A fake client keeps the same interface but gives a fixed answer, at once or after
 * a timer.
 */
#pragma once
#include "messages/speech/dragset_stream.proto.h"
#include "messages/speech/synthesizer.proto.h"
#include "voice/microphone/audio_capture.h"
#include "voice/microphone/endpointer.h"
#include "voice/microphone/speech_audio_session.h"
#include "voice/microphone/speex_encoder.h"

namespace dulm {

class PNTSpeechRecognizerClient;

// Hears how a query goes. An ordinary one calls captureDidStart, captureDidFinish,
// recognizerDidReceiveFinalResult and sessionDidFinishForRecognizer, in that order; a cancelled
// one ends with recognitionWasCanceled and nothing after it. The pure virtual methods must be
// implemented, while the others do nothing unless overridden.
class PNTSpeechRecognizerDelegate {
public:
    using Client = PNTSpeechRecognizerClient;
    virtual ~PNTSpeechRecognizerDelegate() = default;
    // The delegate may cancel, stop or even release the client from in here, so code that runs
    // after this call can't assume that the query, or the client, still exists.
    virtual void captureDidStart(Client&) = 0;
    // Comes after the final result when the service answers early and goes on listening. The
    // delegate may begin the next query or release the client from in here.
    virtual void captureDidFinish(Client&) = 0;
    virtual void captureDidFailToStart(Client&) = 0;
    virtual void recognitionWasCanceled(Client&) = 0;
    virtual void recognitionTimedOutOrFailed(Client&, const PNTError& withError, double afterInterval) = 0;
    virtual void recognitionDidFail(Client&, const PNTError& withError) = 0;  // the service has ended without a word

    // Unlike the other callbacks it doesn't pass the client, so a delegate that serves several
    // can't tell whose sound this is.
    virtual void captureDidRecordData(const Data& /*encoded*/) {}
    virtual void recognizerDidReceiveW6Response(Client&, const std::shared_ptr<messages::W6Response>&) {}  // before all others
    virtual void recognizerDidReceiveResponse(Client&, const std::shared_ptr<MBZRecognitionEvent>&) {}
    // The text is empty when no words were heard; a query stopped at once still gets this call.
    virtual void recognizerDidReceiveFinalResult(Client&, const std::string& /*text*/) {}
    virtual void recognizerDidReceiveDragsetOutput(Client&, const std::shared_ptr<messages::DragsetOutput>&) {}
    virtual void recognizerDidReceiveTtsResponse(Client&, const std::shared_ptr<messages::TtsServiceEvent>&) {}
    // Doesn't prove that there was an answer, or even a query: it also comes when the service
    // drops the connection halfway, or closes one that was only primed.
    virtual void sessionDidFinishForRecognizer(Client&) {}
};

// Posted by the client, with one message under the key.
inline constexpr const char* kPNTSpeechRecognizerW6ResponseNotification = "kPNTSpeechRecognizerW6ResponseNotification";
inline constexpr const char* kPNTSpeechRecognizerW6ResponseKey = "kPNTSpeechRecognizerW6ResponseKey";
inline constexpr const char* kPNTSpeechRecognizerRecognitionEventNotification = "kPNTSpeechRecognizerRecognitionEventNotification";
inline constexpr const char* kPNTSpeechRecognizerRecognitionEventKey = "kPNTSpeechRecognizerRecognitionEventkey";
inline constexpr const char* kPNTSpeechRecognizerDragsetOutputNotification = "kPNTSpeechRecognizerDragsetOutputNotification";
inline constexpr const char* kPNTSpeechRecognizerDragsetOutputKey = "kPNTSpeechRecognizerDragsetOutputKey";
inline constexpr const char* kPNTSpeechRecognizerTtsResponseNotification = "kPNTSpeechRecognizerTtsResponseNotification";
inline constexpr const char* kPNTSpeechRecognizerTtsServiceEventKey = "kPNTSpeechRecognizerTtsServiceEventKey ";

class PNTRecognizerClient {
public:
    using Config = std::shared_ptr<PNTSpeechSessionConfig>;
    virtual ~PNTRecognizerClient() = default;
    virtual void recognizeWithConfig(const Config& config) = 0;
    virtual void stopRecognition() = 0;    // listening; the words still come
    virtual void cancelRecognition() = 0;  // all of it
    virtual float audioInputLevel() const = 0;
    virtual double captureDuration() const = 0;  // seconds
    virtual bool isIdle() const = 0;
    virtual bool isCapturing() const = 0;
    virtual bool isRecognizing() const = 0;
    virtual std::shared_ptr<PNTSpeechRecognizerDelegate> delegate() const = 0;
    virtual void setDelegate(std::weak_ptr<PNTSpeechRecognizerDelegate> delegate) = 0;
    virtual void primeConnectionWithConfig(const Config&) {}
    virtual PNTLanguage::Ref recognizedLanguage() const { return nullptr; }  // null when it can't tell
};

/// Listens to the phone's microphone and has the speech service turn it into text, one query at a time. Who stops listening is either the
/// client, when it hears silence, or the service, as the configuration says. Main thread.
///
///     Idle → Capturing ─ the microphone is off ─→ Recognizing ─→ Idle
///                └───── a first result ─→ ResultsArriving ←┘───────┘
///
/// However a query ends, the microphone is off afterwards.
class PNTSpeechRecognizerClient : public NSObject, public PNTRecognizerClient, public PNTAudioCaptureDelegate, public PNTSessionDelegate {
public:
    /// Null when the phone has no microphone to give.
    static std::shared_ptr<PNTSpeechRecognizerClient> clientWithMicrophone(
        const std::shared_ptr<PNTAudioCapture>& capture = make<PNTAudioCapture>());
    explicit PNTSpeechRecognizerClient(std::shared_ptr<PNTAudioCaptureInterface> audioCapture);
    // Releasing the client in the middle of a query is a proper way to end it: the microphone goes
    // off, and the delegate hears nothing more.
    ~PNTSpeechRecognizerClient() override;

    double minimumCaptureDuration = 1;  // seconds, before silence counts
    // Must not be null, since audioInputLevel calls it without a check. It is made for the same
    // sample rate as the encoder, because both are meant for the sound of one capture.
    std::shared_ptr<PNTEndpointer> endpointer = make<PNTEndpointer>(int32_t(PNTAudioCapture::speechSampleRate));

    // Refused while a query is still capturing, which leaves that query undisturbed. Once the
    // client is idle again, the same client can take the next one.
    void recognizeWithConfig(const Config& config) override;
    void stopRecognition() override;
    void cancelRecognition() override;
    float audioInputLevel() const override { return endpointer->normalizedVolumeLevel(); }
    double captureDuration() const override;
    // Says nothing about the microphone: after an early final result the client is idle while the
    // microphone still listens, until stopRecognition, or priming the next connection, turns it
    // off.
    bool isIdle() const override { return state_ == State::Idle; }
    bool isCapturing() const override { return state_ == State::Capturing || state_ == State::ResultsArriving; }
    bool isRecognizing() const override { return state_ == State::Recognizing; }
    // Null once the delegate is gone, so check before use. The returned pointer keeps the delegate
    // alive for as long as the caller holds it.
    std::shared_ptr<PNTSpeechRecognizerDelegate> delegate() const override { return delegate_.lock(); }
    void setDelegate(std::weak_ptr<PNTSpeechRecognizerDelegate> delegate) override { delegate_ = std::move(delegate); }
    /// Connects ahead of the next query.
    void primeConnectionWithConfig(const Config& config) override;
    void primeEndpointerWithAudioData(const Data& data);
    // Refers to the client's own string, so copy it if it must outlive the client.
    const std::string& recognitionResult() const { return recognitionResult_; }

    void captureDidStart(PNTAudioCaptureInterface& capture) override;
    void captureDidStop(PNTAudioCaptureInterface& capture) override;
    void captureDidReceiveData(PNTAudioCaptureInterface& capture, const Data& data) override;
    void captureDidFailToStartWithError(PNTAudioCaptureInterface& capture, const NSError& error) override;
    void sessionDidReceiveResponse(PNTSession& session, const std::shared_ptr<messages::W6Response>& response) override;
    void sessionDidFailWithError(PNTSession& session, const PNTError& error) override;
    void sessionDidFinish(PNTSession& session) override;

private:
    enum class State { Idle, Capturing, Recognizing, ResultsArriving };
    void setSession(std::shared_ptr<PNTAudioSession> session);
    void post(const char* notification, const char* key, const Value& message);
    void recognizerDidSend(const messages::RecognizerEvent& event);
    template <class... A>
    void note(const char* text, const A&... arguments) {
        // The capture must exist, but its log may not; then the note is dropped, though the caller
        // has already evaluated the arguments.
        if (const auto log = audioCapture_->log()) log->appendMetadata(text, arguments...);
    }
    void stopCapture(const char* because);
    void abortCapture();
    bool ownsCapture() const;

    State state_ = State::Idle;
    uint32_t queryNumber_ = 0;
    const std::shared_ptr<PNTAudioCaptureInterface> audioCapture_;
    // Lives as long as the client and carries sound that doesn't fill a frame over to the next
    // call. Unless it is reset between queries, the tail of one would lead the next.
    const std::shared_ptr<PNTSpeexEncoder> encoder_ = make<PNTSpeexEncoder>(int64_t(PNTAudioCapture::speechSampleRate));
    bool receivedEndOfSpeech_ = false;
    std::shared_ptr<PNTAudioSession> session_;
    bool hasPrimedConnection_ = false;
    Config config_;
    // Weak, so that a delegate may own the client without the two keeping each other alive.
    std::weak_ptr<PNTSpeechRecognizerDelegate> delegate_;
    std::optional<Duration> captureStart_;
    std::string recognitionResult_;
};

/// Answers every query with the same text, without a microphone or a service.
class PNTFakeSpeechRecognizerClient : public PNTSpeechRecognizerClient {
public:
    PNTFakeSpeechRecognizerClient() : PNTSpeechRecognizerClient(make<PNTMockAudioCapture>()) {}
    // A pending answer must not come due after the client is gone.
    ~PNTFakeSpeechRecognizerClient() override { invalidateTimer(); }
    // At zero the answer comes before recognizeWithConfig returns; at 2s it comes two seconds
    // later, and can be cancelled until then.
    Duration timeout{};
    std::string answer;

    void recognizeWithConfig(const Config& config) override;
    void stopRecognition() override;
    void cancelRecognition() override;
    void primeConnectionWithConfig(const Config&) override { invalidateTimer(); }
    float audioInputLevel() const override { return 0; }

private:
    void sendResponse();
    void invalidateTimer() {
        // The member is emptied before the timer is invalidated, so calling this again, or with no
        // timer set, does nothing.
        if (timer_) std::exchange(timer_, nullptr)->invalidate();
    }
    std::shared_ptr<Timer> timer_;
};

}  // namespace dulm
