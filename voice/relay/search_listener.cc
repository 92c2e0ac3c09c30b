#include "voice/relay/search_listener.h"

#include "fetcher/session/session_fetcher_log.h"
#include "foundation/logging/log.h"
#include "watch_link/wearable_service.h"

namespace dulm {

std::shared_ptr<BXRRpcService> BXESearchListener::rpcService() { return BXRWearableService::sharedInstance().rpcService(); }

std::shared_ptr<BFZDataBundle> BXESearchListener::requestFromData(const Data& data) {
    const auto request = dataBundleFromData(data);
    return request ? request : make<BFZDataBundle>();
}

void BXESearchListener::startRecognitionSessionWithConfig(std::shared_ptr<PNTSessionConfig> config) {
    if (const auto previous = std::exchange(session_, make<PNTSession>(std::move(config), weak(this)))) previous->disconnect();
    session_->startSession();
    outputSessionDebugLogAndClear();
    sessionStartTime_ = Date::now();
}

void BXESearchListener::sendEndOfData() {
    if (!sessionIsStarted()) return logToSessionDebugLog("Cannot send end of data before session has started");
    logToSessionDebugLog("Sending end of data");
    session_->stopSession();
}

void BXESearchListener::sessionDidReceiveResponse(PNTSession& session, const std::shared_ptr<messages::W6Response>& response) {
    if (&session != session_.get()) return;
    logToSessionDebugLog("Recieved W6 response");
    currentSessionReceivedResponse(*response);
}

void BXESearchListener::sessionDidFailWithError(PNTSession& session, const PNTError& error) {
    if (&session != session_.get()) return;
    logToSessionDebugLog(format("W6 session failed with error %@", error.description()));
    currentSessionFailed();
    outputSessionDebugLogAndClear();
    session_ = nullptr;
}

void BXESearchListener::sessionDidFinish(PNTSession& session) {
    if (&session != session_.get()) return;
    logToSessionDebugLog("W6 session did finish");
    currentSessionFinished();
    outputSessionDebugLogAndClear();
    session_ = nullptr;
}

void BXESearchListener::logToSessionDebugLog(const std::string& message) {
    if (sessionStartTime_) sessionDebugLog_.push_back(format("%f: %@", Date::now() - *sessionStartTime_, message));
}

void BXESearchListener::outputSessionDebugLogAndClear() {
    if (shared<BVKSessionFetcherLog>().isLoggingEnabled())
        for (const std::string& line : sessionDebugLog_) logDebug("%@", line);
    sessionDebugLog_.clear();
    sessionStartTime_.reset();
}

}  // namespace dulm
