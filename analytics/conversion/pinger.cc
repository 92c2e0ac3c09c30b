/*
 * Carries a ping through its attempts. ping() puts it in the store and starts a connection, whose
 * callbacks gather status and body. Status 200 takes it out of the store; an error hands it to the
 * application's retry queue, or ends it when its retries or its time are used up.
 */
#include "analytics/conversion/pinger.h"

#include "analytics/conversion/application.h"
#include "analytics/conversion/environment.h"

namespace dulm {

constexpr uint64_t mostPingRetries = 200;
constexpr double pingIsStaleAfterSeconds = 1209600;
constexpr const char* retryCountKey = "quemba_ping_rc";
constexpr const char* staleDateKey = "quemba_ping_stalets";

ULBPinger::ULBPinger(std::shared_ptr<NSURLRequest> request, std::shared_ptr<ULBPingerDelegate> delegate)
    : request_(std::move(request)),
      delegate_(std::move(delegate)),
      remainingRetryCount_(mostPingRetries),
      staleDate_(Date::now() + pingIsStaleAfterSeconds),
      modifiedForRetry_(false) {}

// A ping from the store has no delegate, so nobody is told how it ends. Its address was marked
// before it was stored, hence the true.
ULBPinger::ULBPinger(const std::string& requestString, const Value& retryParameters)
    : request_(make<NSMutableURLRequest>(NSURL::fromString(requestString))),
      remainingRetryCount_(retryParameters[retryCountKey].int64()),
      modifiedForRetry_(true) {
    // Without a date the ping can't be retried, and parameters() gives null.
    if (auto* date = retryParameters[staleDateKey].getIf<Date>()) staleDate_ = *date;
}

Value ULBPinger::parameters() const {
    return staleDate_ ? Value(Dictionary{{retryCountKey, remainingRetryCount_}, {staleDateKey, *staleDate_}}) : Value();
}

void ULBPinger::ping() {
    if (isUnderWay_) return;
    if (!request_->URL) {
        ULBLog::logPublicMessage("could not initiate connection.");
        return handleFailureWithError({});
    }
    isUnderWay_ = true;
    const auto connection = make<NSURLConnection>(request_, strong(this));
    // The connection already has the unmarked request, so the first attempt goes out without the
    // mark. The store comes after it and keeps the marked address for a later launch.
    appendRetryParameter();
    ULBApplication::sharedApplication().pingerStore.addPinger(*this);
    connection->setDelegateQueue(mainQueue());
    connection->start();
}

void ULBPinger::appendRetryParameter() {
    if (std::exchange(modifiedForRetry_, true)) return;
    // A copy, because the connection shares the old request. "/p?a=1" gets "&retry=1"; an address
    // without a query, as for display ads, gets "?retry=1".
    const auto marked = request_->mutableCopy();
    marked->URL = NSURL::fromString(requestString() + (request_->URL.query().empty() ? "?retry=1" : "&retry=1"));
    request_ = marked;
}

void ULBPinger::didReceiveResponse(const Connection&, const std::shared_ptr<NSURLResponse>& response) {
    status_ = statusCodeOf(response);
    receivedData_.clear();
}

void ULBPinger::didReceiveData(const Connection&, const Data& data) { receivedData_ += data.view(); }

void ULBPinger::connectionDidFinishLoading(const Connection&) {
    isUnderWay_ = false;
    // Any other status, such as 204, does neither: the ping stays in the store for the next
    // launch.
    if (status_ >= 400) {
        const std::string description =
            format("%@ \"%@\"", status_ < 500 ? "client error" : "server error", utf16Substring(receivedData_, 0, 200));
        handleFailureWithError(NSError("com.quemba.ibasdk", status_, {{NSError::localizedDescriptionKey, description}}));
    } else if (status_ == 200) {
        ULBLog::logPublicMessage("ping successful.");
        if (delegate_) delegate_->pingDidSucceed(*this);  // first: what it notes reaches the disk together with the store
        ULBApplication::sharedApplication().pingerStore.removePinger(*this);
    }
    // Dropped only after the failure handling, so a final refusal can still be told.
    delegate_ = nullptr;
}

void ULBPinger::didFailWithError(const Connection&, const NSError& error) {
    isUnderWay_ = false;
    handleFailureWithError(error);
}

void ULBPinger::handleFailureWithError(const NSError& error) {
    auto& application = ULBApplication::sharedApplication();
    if (shouldRetry()) {
        --remainingRetryCount_;
        return application.retryScheduler->retryQueue.addPinger(strong(this));
    }
    ULBLog::logPublicMessage(format("ping unsuccessful. Error: %@.", error ? error.localizedDescription() : "(null)"));
    application.pingerStore.removePinger(*this);
    // The exchange lets the delegate be told once and keeps it alive during the call.
    if (const auto delegate = std::exchange(delegate_, nullptr)) delegate->pingDidFailWithError(*this, error);
}

}  // namespace dulm
