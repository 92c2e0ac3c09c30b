#pragma once
#include "message_runtime/generated_message.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// One call of a service behind the maker's RPC front end, in the current account's name. Whoever makes it keeps it until it has answered,
/// which it does once. Lives on the main thread.
class BXEFerrilRequest : public NSObject {
public:
    using Handler = std::function<void(const Result<Data>& answer)>;  // a message's bytes
    /// The parameters go behind the address as they are, such as "?alt=proto".
    BXEFerrilRequest(std::string baseURL, std::string params) : baseURL_(std::move(baseURL)), params_(std::move(params)) {}

    int64_t maxRetries = 0;  // after about 5, 20, 45 … seconds
    Duration timeout = 30s;
    void sendFerrilRequestForService(const std::string& service, const std::string& method, const PBGeneratedMessage& message,
                                     Handler handler);

    static std::string userAgent();
    static Data protoInData(const Data& answer);  // without the words that the front end puts before it

private:
    void sendRequest();
    void scheduleRetry();

    const std::string baseURL_, params_;
    std::string url_;
    Data payload_;
    Handler handler_;
    int64_t numberOfRetriesBegun_ = 0;
};

}  // namespace dulm
