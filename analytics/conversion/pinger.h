#pragma once
#include "platform/url/connection.h"

namespace dulm {

class ULBPinger;

class ULBPingerDelegate {
public:
    virtual ~ULBPingerDelegate() = default;
    virtual void pingDidSucceed(ULBPinger&) {}
    virtual void pingDidFailWithError(ULBPinger&, const NSError&) {}  // for good
};

/// One ping, from its first attempt until status 200, the last of 200 retries, or its fourteenth day. Meanwhile it stands in the store,
/// so a later launch goes on with it. Lives on the main thread.
///
/// It holds its delegate until the server has said anything at all: a success after a lost connection is told, one after a 503 is not.
class ULBPinger : public NSObject, public NSURLConnectionDelegate {
public:
    ULBPinger(std::shared_ptr<NSURLRequest> request, std::shared_ptr<ULBPingerDelegate> delegate);
    ULBPinger(const std::string& requestString, const Value& retryParameters);  // from the store
    void ping();

    const std::string& requestString() const { return request_->URL.absoluteString(); }  // after the first attempt, with "retry=1"
    Value parameters() const;                                                            // for the store; null without a stale date

private:
    void appendRetryParameter();
    bool shouldRetry() const { return remainingRetryCount_ != 0 && staleDate_ && *staleDate_ > Date::now(); }
    void handleFailureWithError(const NSError& error);
    void didReceiveResponse(const Connection&, const std::shared_ptr<NSURLResponse>& response) override;
    void didReceiveData(const Connection&, const Data& data) override;
    void connectionDidFinishLoading(const Connection&) override;
    void didFailWithError(const Connection&, const NSError& error) override;

    std::shared_ptr<NSURLRequest> request_;
    std::shared_ptr<ULBPingerDelegate> delegate_;
    uint64_t remainingRetryCount_;
    std::optional<Date> staleDate_;
    bool modifiedForRetry_;
    bool isUnderWay_ = false;  // its connection holds it meanwhile
    int64_t status_ = 0;
    std::string receivedData_;
};

}  // namespace dulm
