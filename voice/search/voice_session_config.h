#pragma once
#include "messages/speech/dragset_stream.proto.h"
#include "platform/location/location.h"
#include "platform/url/request.h"
#include "voice/speech/session.h"

namespace dulm {

/// Tells analytics by which way sessions went, and how they ended.
class JEUW6Logger : public NSObject, public PNTSessionLogger {
public:
    void sessionDidOpenWithTransport(PNTSession&, const PNTTransport* transport) override;
    void sessionDidFailWithError(PNTSession&, const PNTError& error, const PNTTransport* transport) override;
    void sessionDidCloseWithTransport(PNTSession&, const PNTTransport* transport) override;
};

/// How the application's speech sessions begin: in the user's language, and with all that the speech service needs to run the search in
/// the phone's place (the "dragset"), the user's cookies among it. Lives on the main thread.
class JEUVoiceSearchSessionConfig : public PNTSpeechSessionConfig {
public:
    std::optional<std::string> serviceType() const override;
    std::shared_ptr<messages::W6Request> initialRequest() const override;
    PNTLanguage::Ref spokenLanguage() const override;
    std::shared_ptr<PNTSessionLogger> sessionLogger() const override { return logger_; }
    std::optional<std::string> utteranceLogDirectory() const override;
    bool enableTcp() const override;
    bool enableHttp() const override;

    std::shared_ptr<messages::DragsetParams> dragsetParams() const;
    virtual std::optional<std::string> userAgent() const;
    virtual void fillCustomHttpHeaders(HTTPHeaderFields& headers) const { headers.set("User-Agent", userAgent()); }
    virtual void fillCustomQueryParameters(Dictionary&) const {}

protected:
    std::shared_ptr<CLLocation> place_;  // null: the one that the phone knows, if it is fresh

private:
    const std::shared_ptr<JEUW6Logger> logger_ = make<JEUW6Logger>();
};

}  // namespace dulm
