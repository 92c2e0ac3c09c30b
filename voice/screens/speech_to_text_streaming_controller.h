#pragma once
#include "platform/url/url.h"
#include "voice/microphone/recognizer_client.h"
#include "voice/screens/streaming_text_view.h"

namespace dulm {

class PNTSpeechToTextStreamingController;

class PNTSpeechToTextStreamingControllerDelegate {
public:
    using Controller = PNTSpeechToTextStreamingController;
    virtual ~PNTSpeechToTextStreamingControllerDelegate() = default;
    virtual void speechToTextStreamingControllerDidReceivePartialResult(Controller&, const std::string& stablePrefix,
                                                                        const std::string& unstableSuffix) = 0;
    virtual void speechToTextStreamingControllerDidReceiveResult(Controller&, const std::string& result) = 0;
    virtual void speechToTextStreamingControllerDidEncounterError(Controller&, const PNTError& error) = 0;
};

class PNTVoiceSearchAnalytics {
public:
    virtual ~PNTVoiceSearchAnalytics() = default;
    virtual void voiceSearchSimulatedRecognizeResponseAfterTimeout(double seconds, const PNTError& withError) = 0;
    virtual void voiceSearchError(const PNTError& error) = 0;
};

class PNTAudioLevelSource {
public:
    virtual ~PNTAudioLevelSource() = default;
    virtual double currentAudioLevel() const = 0;  // loud sound gives more than 1
};

/// What moves with the speaker's voice, such as a ring around a button; it asks for the level itself.
class PNTSpeechVolumeStream {
public:
    virtual ~PNTSpeechVolumeStream() = default;
    virtual void emitStreamCompletion() = 0;
    virtual void emitStreamErrorEncountered() = 0;
};

class PNTSpeechVolumeStreamFactory {
public:
    virtual ~PNTSpeechVolumeStreamFactory() = default;
    virtual std::shared_ptr<PNTSpeechVolumeStream> createSpeechVolumeStream(std::weak_ptr<PNTAudioLevelSource> withAudioSource) = 0;
};

/// Voice search ready for a screen: it listens, prompts, and shows the words in its text view as they are recognised. Main thread.
///
///     const auto voice = make<PNTSpeechToTextStreamingController>(config, NSURL::fileURL(copy), factory);
///     view()->addSubview(voice->streamingTextView);
///     voice->startVoiceSearch();
class PNTSpeechToTextStreamingController : public NSObject, public PNTSpeechRecognizerDelegate, public PNTAudioLevelSource {
public:
    using Config = std::shared_ptr<PNTSpeechSessionConfig>;
    /// A copy of what is said is kept at that path; without one, none.
    PNTSpeechToTextStreamingController(Config speechSessionConfig, const NSURL& audioRecordPath,
                                       std::shared_ptr<PNTSpeechVolumeStreamFactory> speechVolumeStreamFactory);

    const std::shared_ptr<PNTStreamingTextView> streamingTextView = make<PNTStreamingTextView>();
    std::weak_ptr<PNTSpeechToTextStreamingControllerDelegate> delegate;
    std::shared_ptr<PNTVoiceSearchAnalytics> analyticsLogger;

    void startVoiceSearch();  // nothing while one is going on
    void pauseVoiceSearch();  // forgets the query
    void stopVoiceSearch();
    bool isPerformingVoiceSearch() const { return speechRecognizer_ && !speechRecognizer_->isIdle(); }

    const std::string& recognitionResult() const { return recognitionResult_; }      // what is final
    const std::string& entireCurrentResult() const { return entireCurrentResult_; }  // with what may change
    const std::shared_ptr<PNTSpeechVolumeStream>& speechVolumeStream() const { return speechVolumeStream_; }
    const PNTLanguage::Ref& lastRecognizedLanguage() const { return lastRecognizedLanguage_; }
    double currentAudioLevel() const override { return speechRecognizer_ ? double(speechRecognizer_->audioInputLevel()) : 0; }

    void captureDidStart(Client&) override {}
    void captureDidFinish(Client&) override;
    void captureDidFailToStart(Client&) override;
    void recognitionWasCanceled(Client&) override {}
    void recognitionTimedOutOrFailed(Client&, const PNTError& withError, double afterInterval) override;
    void recognitionDidFail(Client&, const PNTError& withError) override;
    void recognizerDidReceiveResponse(Client& client, const std::shared_ptr<MBZRecognitionEvent>& event) override;

protected:
    void didMake() override;

private:
    enum class State { Created, Stopped, Listening, Working, Done, Failed };
    void show(const std::string& stable, const std::string& unstable, bool animated);
    void schedulePrompts();
    void cancelPrompts();
    void didRecognizeResult(const std::string& text);
    void didFailWithError(const PNTError& error);
    void renewVolumeStream();

    const Config speechSessionConfig_;
    const std::shared_ptr<PNTSpeechVolumeStreamFactory> speechVolumeStreamFactory_;
    const std::shared_ptr<PNTSpeechRecognizerClient> speechRecognizer_;  // null on a phone without a microphone
    std::shared_ptr<PNTSpeechVolumeStream> speechVolumeStream_;
    State state_ = State::Created;
    std::string recognitionResult_, entireCurrentResult_;
    bool hasReceivedStreamingText_ = false;
    std::vector<std::shared_ptr<Timer>> prompts_;
    PNTLanguage::Ref lastRecognizedLanguage_;
};

}  // namespace dulm
