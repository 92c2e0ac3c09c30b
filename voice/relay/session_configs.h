#pragma once
#include "messages/actions/action_v2.proto.h"
#include "platform/system/phone_user.h"
#include "voice/search/voice_session_config.h"

namespace dulm {

// How the sessions of the watch's queries begin. All live on the main thread.

/// What all have in common: the watch's audio, and the watch's name in the user agent.
class BXESessionConfig : public JEUVoiceSearchSessionConfig {
public:
    explicit BXESessionConfig(const std::optional<std::string>& homeVersion = std::nullopt);

    std::optional<std::string> secretKey() const override;
    std::shared_ptr<messages::W6AudioInfo> audioInfo() const override;
    bool enableEndpointerEvents() const override { return true; }
    PBExtensionRegistry protoExtensionRegistry() const override;
    std::optional<std::string> userAgent() const override { return userAgent_; }

private:
    std::optional<std::string> userAgent_;
};

class BXETranscriptionSessionConfig : public BXESessionConfig {
public:
    std::optional<std::string> serviceType() const override { return "recognizer"; }
};

/// While the application is in the background nobody looks for the phone's place, so a search gets it first. That takes a second at most.
class BXESearchSessionConfig : public BXESessionConfig {
public:
    BXESearchSessionConfig(const std::optional<std::string>& homeVersion, std::string veyAuthToken)  // may be empty
        : BXESessionConfig(homeVersion), veyAuthToken_(std::move(veyAuthToken)) {}
    std::shared_ptr<messages::W6UserInfo> userInfo() const override;
    void prepareInitialRequest(std::function<void(const PNTError&)> ready) override;

protected:
    PNTError errorUnlessSameUser() const;
    std::string veyAuthToken_;

private:
    const PhoneUser::Turn asker_;
};

class BXETextSearchSessionConfig : public BXESearchSessionConfig {
public:
    BXETextSearchSessionConfig(std::string veyAuthToken, bool useMetric, int32_t tessalineSearchType)
        : BXESearchSessionConfig(std::nullopt, std::move(veyAuthToken)), useMetric(useMetric), tessalineSearchType(tessalineSearchType) {}
    std::optional<std::string> serviceType() const override { return "voicesearch-tessaline-text"; }

    // As the watch has asked; the service has no field for them.
    const bool useMetric;
    const int32_t tessalineSearchType;
};

class BXEVoiceSearchSessionConfig : public BXESearchSessionConfig {
public:
    /// With the action, if any, that the query follows on from: "… and make that five o'clock". Without a token it waits for one, but not
    /// for long.
    BXEVoiceSearchSessionConfig(const std::optional<std::string>& homeVersion, std::shared_ptr<OBRActionV2> actionV2,
                                std::string veyAuthToken)
        : BXESearchSessionConfig(homeVersion, std::move(veyAuthToken)), voiceAction_(std::move(actionV2)) {}

    std::optional<std::string> serviceType() const override { return "voicesearch-tessaline"; }
    std::optional<std::string> discourseContext() const;
    void prepareInitialRequest(std::function<void(const PNTError&)> ready) override;
    void fillCustomHttpHeaders(HTTPHeaderFields& headers) const override;
    void fillCustomQueryParameters(Dictionary& parameters) const override { parameters["source"] = "radararizureror"; }
    PBExtensionRegistry protoExtensionRegistry() const override;

private:
    void waitForToken(std::function<void(const PNTError&)> ready);
    const std::shared_ptr<OBRActionV2> voiceAction_;
};

}  // namespace dulm
