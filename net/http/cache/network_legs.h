/*
 * Carries one request over several network transactions in turn and keeps their figures in one
 * account. Begin makes a transaction and gives it the hooks, End takes over what it has counted
 * and drops it, and the getters put that sum and the running transaction together. End has to come
 * before the next Begin, which would otherwise replace the transaction along with its uncounted
 * bytes.
 */
#pragma once
#include <optional>

#include "net/base/load_timing_info.h"
#include "net/http/session/http_transaction.h"

namespace net {

/// The way of one cached request to the network: one transaction at a time, and what those before it have left behind.
class NetworkLegs {
public:
    int Begin(std::shared_ptr<HttpTransactionFactoryBase> network, PriorityLevel priority) {
        network_ = std::move(network);
        const int result = network_->CreateTransaction(priority, current_);
        if (result != OK) return result;
        // When the creation above fails, the timing of the leg before stays readable. Once there
        // is a new leg, it would be out of date.
        load_timing_ = std::nullopt;
        current_->SetBeforeStreamHook(before_stream_hook);
        current_->SetProxyHeadersHook(proxy_headers_hook);
        if (websocket_stream_maker) current_->SetWebSocketStreamMaker(websocket_stream_maker);
        return OK;
    }
    void End() {
        if (!current_) return;
        upload_progress_ = current_->UploadPosition();
        if (LoadTimingInfo timing; current_->LoadTiming(timing)) load_timing_ = timing;
        received_bytes_ += current_->ReceivedByteCount();
        // Has to run while current_ is still set: the list joins the kept attempts with those of
        // the running transaction, which the next line destroys.
        connection_attempts_ = ConnectionAttemptList();
        current_ = nullptr;
    }
    HttpTransactionBase* current() const { return current_.get(); }

    // 300 bytes of ended legs and 200 of the running one give 500.
    int64_t ReceivedByteCount() const { return received_bytes_ + (current_ ? current_->ReceivedByteCount() : 0); }
    UploadProgress UploadPosition() const { return current_ ? current_->UploadPosition() : upload_progress_; }
    const std::optional<LoadTimingInfo>& EarlierLoadTiming() const { return load_timing_; }
    ConnectionAttempts ConnectionAttemptList() const {
        ConnectionAttempts all = connection_attempts_;
        if (!current_) return all;
        const ConnectionAttempts latest = current_->ConnectionAttemptList();
        all.insert(all.end(), latest.begin(), latest.end());
        return all;
    }

    // For each transaction.
    WebSocketStreamCreator* websocket_stream_maker = nullptr;
    HttpTransactionBase::BeforeStreamHook before_stream_hook;
    HttpTransactionBase::ProxyHeadersHook proxy_headers_hook;

private:
    std::shared_ptr<HttpTransactionFactoryBase> network_;  // which outlives its transactions, also when the cache doesn't
    std::unique_ptr<HttpTransactionBase> current_;
    int64_t received_bytes_ = 0;
    UploadProgress upload_progress_;
    std::optional<LoadTimingInfo> load_timing_;
    ConnectionAttempts connection_attempts_;
};

}  // namespace net
