#pragma once
#include "net/http/session/http_network_session.h"
#include "net/http/session/http_network_transaction.h"

namespace net {

/// Makes transactions that go straight to the network, but for the time while the device sleeps. Lives on the network thread.
class NetworkTransactionFactory : public HttpTransactionFactoryBase {
public:
    explicit NetworkTransactionFactory(std::shared_ptr<HttpNetworkSession> session) : session_(std::move(session)) {}

    int CreateTransaction(PriorityLevel priority, std::unique_ptr<HttpTransactionBase>& transaction) override {
        if (is_suspended_) return ERR_NETWORK_IO_SUSPENDED;
        transaction = std::make_unique<HttpNetworkTransaction>(priority, session_.get());
        return OK;
    }
    HttpNetworkSession* Session() override { return session_.get(); }

    void OnSuspend() {
        is_suspended_ = true;
        if (session_) session_->CloseIdleConnections();
    }
    void OnResume() { is_suspended_ = false; }

private:
    const std::shared_ptr<HttpNetworkSession> session_;
    bool is_suspended_ = false;
};

}  // namespace net
