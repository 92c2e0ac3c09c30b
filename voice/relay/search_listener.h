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
    /// Who has asked a query. By the time of its answer the phone may have another watch, or another account. Or the watch has started
    /// anew, counts from one again, and calls something else the same, be it spoken or typed.
    struct Query : NSObject {
        explicit Query(std::string id);
        bool isAwaited() const;
        bool isOfThisAccount() const { return account == currentUserID(); }
        const std::string id;  // the watch's
        const std::string watch = currentWatch(), account = currentUserID();
        const uint64_t number;  // the phone's
    };
    static std::shared_ptr<BXRRpcService> rpcService();                       // null while there is no link
    static std::shared_ptr<BFZDataBundle> requestFromData(const Data& data);  // an empty one for bytes that are none

    const std::shared_ptr<PNTSession>& session() const { return session_; }  // null between sessions
    bool sessionIsStarted() const { return session_ && session_->isStarted(); }
    void startRecognitionSessionWithConfig(std::shared_ptr<PNTSessionConfig> config);
    void sendEndOfData();

    /// What a search offers to do is done for the account that has asked, or not at all, and what was said to it stays with it. That is
    /// known even after a relaunch; of a query that isn't, such as one that only follows on from another, the watch's last one decides.
    static void rememberWhoAsks(const Query& query);
    static bool hasCurrentAccountAsked(const std::string& queryID);

    void logToSessionDebugLog(const std::string& message);

    virtual void currentSessionReceivedResponse(const messages::W6Response& response) = 0;
    virtual void currentSessionFailed() = 0;
    virtual void currentSessionFinished() = 0;

private:
    static std::string currentWatch();
    static std::string currentUserID();
    void outputSessionDebugLogAndClear();

    std::shared_ptr<PNTSession> session_;
    std::vector<std::string> sessionDebugLog_;
    std::optional<Date> sessionStartTime_;  // while there is a diary
};

}  // namespace dulm
