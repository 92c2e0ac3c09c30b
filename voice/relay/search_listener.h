#pragma once
#include "voice/speech/session.h"
#include "watch_link/rpc/rpc_service.h"

namespace dulm {

/// What the listeners to the watch's spoken and typed queries share: one query at a time, its speech session, and a diary of that. A new
/// query takes the place of the one before, which then answers nobody. The diary holds what the user has said, so it is written out only
/// while the fetchers' debugging log is on. Lives on the main thread.
class BXESearchListener : public NSObject, public BXRRPCServiceListener, public PNTSessionDelegate {
public:
    void sessionDidReceiveResponse(PNTSession& session, const std::shared_ptr<messages::W6Response>& response) override;
    void sessionDidFailWithError(PNTSession& session, const PNTError& error) override;
    void sessionDidFinish(PNTSession& session) override;

protected:
    using AppKey = std::shared_ptr<BFZAppKeyProto>;
    static constexpr int32_t queueIdOfSearch = 8;
    /// Who has asked a query. By the time of its answer the phone may have another watch, or another account. The watch may have asked
    /// something else, aloud or in writing, and perhaps calls it the same: when it starts anew, it counts from one again.
    struct Query : NSObject {
        bool isAwaited() const { return number == numberOfQueries() && watch == currentWatch(); }
        bool isOfThisAccount() const { return account == currentUserID(); }
        const uint64_t number = ++numberOfQueries();
        const std::string watch = currentWatch(), account = currentUserID();
    };
    static std::shared_ptr<BXRRpcService> rpcService();                       // null while there is no link
    static std::shared_ptr<BFZDataBundle> requestFromData(const Data& data);  // an empty one for bytes that are none

    const std::shared_ptr<PNTSession>& session() const { return session_; }  // null between sessions
    bool sessionIsStarted() const { return session_ && session_->isStarted(); }
    void startRecognitionSessionWithConfig(std::shared_ptr<PNTSessionConfig> config);
    void sendEndOfData();

    /// What a search offers to do is done for the account that has asked, or not at all, and what was said to it stays with it.
    static void rememberWhoAsks();
    static bool hasCurrentAccountAsked();  // the last search, even before a relaunch

    void logToSessionDebugLog(const std::string& message);

    virtual void currentSessionReceivedResponse(const messages::W6Response& response) = 0;
    virtual void currentSessionFailed() = 0;
    virtual void currentSessionFinished() = 0;

private:
    static uint64_t& numberOfQueries();
    static std::string currentWatch();
    static std::string currentUserID();
    void outputSessionDebugLogAndClear();

    std::shared_ptr<PNTSession> session_;
    std::vector<std::string> sessionDebugLog_;
    std::optional<Date> sessionStartTime_;  // while there is a diary
};

}  // namespace dulm
