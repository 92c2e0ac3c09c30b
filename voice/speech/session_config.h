#pragma once
#include "messages/speech/audio.proto.h"
#include "messages/speech/recognition_context.proto.h"
#include "messages/speech/recognizer.proto.h"
#include "messages/speech/w6.proto.h"
#include "voice/speech/error.h"
#include "voice/speech/language.h"

namespace dulm {

class PNTSessionLogger;

/// Answers all that a session asks about its conversation: which ways to try, and what the first request says. Nothing is stored, so what a
/// subclass overrides also shows in the values that are derived from it. Lives on the main thread.
class PNTSessionConfig : public NSObject {
public:
    static std::string installId();  // made once for an installation
    static bool isCellularNetwork();

    // What is said
    virtual std::optional<std::string> serviceType() const { return std::nullopt; }
    virtual std::string applicationCategory() const;
    virtual std::string applicationIdentifier() const;
    virtual std::string userLocale() const;
    virtual std::shared_ptr<messages::W6ClientInfo> clientInfo() const;
    virtual std::shared_ptr<messages::W6UserInfo> userInfo() const;
    virtual std::shared_ptr<messages::W6Request> initialRequest() const;
    /// Calls back once `initialRequest` can say all that it should, perhaps at once; with an error, the session ends.
    virtual void prepareInitialRequest(std::function<void(const PNTError&)> ready) { ready({}); }
    virtual PBExtensionRegistry protoExtensionRegistry() const { return {}; }  // of responses
    virtual std::shared_ptr<PNTSessionLogger> sessionLogger() const { return nullptr; }

    // By which way
    virtual bool enableTcp() const { return true; }
    virtual bool enableHttp() const { return true; }
    virtual bool useSsl() const { return true; }
    virtual bool usePairHttp() const { return true; }  // this and the rest are for HTTP alone
    virtual std::string hostname() const;
    virtual std::optional<std::string> basePath() const { return std::nullopt; }
    virtual std::optional<std::string> secretKey() const { return std::nullopt; }
};

/// The same for a conversation in which speech is recognised.
class PNTSpeechSessionConfig : public PNTSessionConfig {
public:
    virtual int32_t maxNBestResults() const { return 1; }
    virtual bool enablePartialResults() const { return true; }
    virtual double partialResultConfidenceThreshold() const { return 0; }
    virtual bool enableEndpointerEvents() const { return false; }
    virtual PNTLanguage::Ref spokenLanguage() const;
    virtual std::optional<std::vector<PNTLanguage::Ref>> additionalSpokenLanguages() const { return std::nullopt; }
    virtual std::shared_ptr<messages::RecognitionContext> recognitionContext() const;
    virtual std::shared_ptr<messages::W6RecognizerInfo> recognizerInfo() const;
    virtual std::shared_ptr<messages::W6AudioInfo> audioInfo() const;
    virtual float maximumAudioRequestRate() const;  // requests a second
    virtual std::optional<std::string> utteranceLogDirectory() const { return std::nullopt; }

    std::optional<std::string> serviceType() const override;
    std::shared_ptr<messages::W6UserInfo> userInfo() const override;
    std::shared_ptr<messages::W6Request> initialRequest() const override;
    PBExtensionRegistry protoExtensionRegistry() const override;
};

}  // namespace dulm
