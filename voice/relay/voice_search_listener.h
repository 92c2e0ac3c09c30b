#pragma once
#include "messages/speech/tessaline.proto.h"
#include "platform/system/application.h"
#include "voice/relay/latency_session.h"
#include "voice/relay/search_listener.h"
#include "voice/relay/voice_protocol.h"

namespace dulm {

/// The watch has the microphone, the phone the network: this takes the watch's audio to the speech service, and text and results back
/// (voice_protocol.h). From the start of a query to its end it keeps the application running.
class BXEVoiceSearchListener : public BXESearchListener {
public:
    void handleMessageWithRequestId(int32_t, const AppKey& appKey, const std::string& action, const Data& data) override;

private:
    enum class Purpose { Search, Transcription };
    /// The watch hears one end of a query: no error behind its answer, and nothing behind an error.
    enum class Outcome { Open, Answering, Answered, Failed };
    struct SpokenQuery : Query {
        explicit SpokenQuery(const BFZDataBundle& request, Purpose purpose = Purpose::Search);
        const Purpose purpose;
        Outcome outcome = Outcome::Open;
        std::string recognitionText;  // what the service is sure of
    };
    using Field = BXRDataBundleUtil::Field;

    void didMake() override;
    static void refreshVeyAuthTokenIfNecessary();

    // From the watch
    void handleCommand(voice_protocol::Command command, const BFZDataBundle& request, const AppKey& appKey);
    void startRecognitionSession(Purpose purpose, const BFZDataBundle& request);
    void startSearchSession(const BFZDataBundle& request);
    void relayAudio(const Data& frames);
    void executeActionWithDataBundle(const BFZDataBundle& request, const AppKey& appKey);
    void sendLatencyDump(const BFZDataBundle& request, const BFZAppKeyProto& appKey);

    // From the service
    void currentSessionReceivedResponse(const messages::W6Response& response) override;
    void currentSessionFailed() override;
    void currentSessionFinished() override { currentSessionFailed(); }  // for who still waits for an answer
    void handleRecognizerEvent(const messages::RecognizerEvent& event);
    void handlePartialResult(const MBZRecognitionEvent& event);
    void handleFinalResult(const MBZRecognitionEvent& event);
    void handleSearchResults(const std::shared_ptr<messages::TessalineSearchResponse>& results);
    void sendSearchResults(const messages::TessalineSearchResponse& results);

    // To the watch
    void sendError(voice_protocol::Error error);
    static void sendRpc(const SpokenQuery& query, std::vector<Field> fields, const BFZAppKeyProto& appKey = *appKeyProtoForHomeApp());

    void beginBackgroundUpdateHold();
    void endBackgroundUpdateHold();
    void recordLatency(BXEVoiceLatencySession::Type event);

    std::shared_ptr<SpokenQuery> query_;  // the last
    UIApplication::BackgroundTask backgroundSearchTask_ = UIApplication::UIBackgroundTaskInvalid;
    std::optional<BXEVoiceLatencySession> voiceSearchLatencySession_;
};

}  // namespace dulm
