#pragma once
#include "voice/relay/search_listener.h"

namespace dulm {

inline constexpr const char* textSearchAction = "/w6textsearch/run_search";

/// Answers a query that was typed or chosen on the watch, once, with the search's result or with an error.
class BXETextSearchListener : public BXESearchListener {
public:
    void handleMessageWithRequestId(int32_t, const AppKey& appKey, const std::string& action, const Data& data) override;

private:
    enum class ErrorCode : int32_t { None = 0, RecognitionFailed = -2 };
    struct TypedQuery : Query {
        TypedQuery(std::shared_ptr<BFZDataBundle> request, AppKey appKey)
            : Query(valueInBundle(*request, BXRDataBundleUtil::invocationIdField)->valueString()),
              request(std::move(request)),
              appKey(std::move(appKey)) {}
        const std::shared_ptr<BFZDataBundle> request;
        const AppKey appKey;
        std::optional<Data> searchResponse;  // the last
    };

    void sendTessalineQueryW6Request(const BFZDataBundle& request);
    void currentSessionReceivedResponse(const messages::W6Response& response) override;
    void currentSessionFailed() override { sendRpcResponse(ErrorCode::RecognitionFailed); }
    void currentSessionFinished() override;
    void sendRpcResponse(ErrorCode code);

    std::shared_ptr<TypedQuery> query_;
};

}  // namespace dulm
