#pragma once
#include "voice/relay/search_listener.h"

namespace dulm {

inline constexpr const char* textSearchAction = "/w6textsearch/run_search";

/// Answers a query that was typed or chosen on the watch, once, with the search's result or with an error. While one is under way, others
/// are told that it is busy.
class BXETextSearchListener : public BXESearchListener {
public:
    void handleMessageWithRequestId(int32_t, const AppKey& appKey, const std::string& action, const Data& data) override;

private:
    enum class ErrorCode : int32_t { None = 0, Busy = -1, RecognitionFailed = -2 };
    struct Request {
        std::shared_ptr<BFZDataBundle> bundle;
        AppKey appKey;
    };

    void sendTessalineQueryW6Request(const BFZDataBundle& request);
    void currentSessionReceivedResponse(const messages::W6Response& response) override;
    void currentSessionFailed() override { sendRpcResponse(request_, ErrorCode::RecognitionFailed); }
    void currentSessionFinished() override;
    static void sendRpcResponse(const Request& request, ErrorCode code, const std::optional<Data>& result = std::nullopt);

    Request request_;
    std::optional<Data> searchResponse_;  // the session's last
};

}  // namespace dulm
