/*
 * Stands in for a network session for code that runs on HTTP transactions, with a handler function
 * supplying the replies. The factory hands out transactions that refer back to it. Starting or
 * retrying one posts a task that runs the handler and turns its reply into a response, and reads
 * then hand out the body from a moving position. Their results come through the callback, after
 * ERR_IO_PENDING has been returned. A transaction has to be started before it is retried, and
 * destroyed before its factory.
 */
#pragma once
#include "net/http/http_text.h"
#include "net/http/session/http_transaction.h"
#include "net/runtime/task_runner.h"
#include "net/runtime/weak_ptr.h"

namespace net {

/// Answers requests without any network, a task later: for what stands on transactions.
///
///     ScriptedTransactionFactory server([](const HttpRequestInfo& request) { return ScriptedReply{"HTTP/1.1 200 OK", "hello"}; });
struct ScriptedReply {
    std::string head;  // its lines end in "\n"
    std::string body;
    int error = OK;       // in place of a response
    int body_error = OK;  // behind the body
    SSLInfo ssl_info = {};
};

class ScriptedTransactionFactory : public HttpTransactionFactoryBase {
public:
    using Handler = std::function<ScriptedReply(const HttpRequestInfo&)>;
    explicit ScriptedTransactionFactory(Handler handler) : handler_(std::move(handler)) {}
    ~ScriptedTransactionFactory() override { Check(transactions_ == 0, "transactions_ == 0"); }  // they lean on it, as on a session

    int CreateTransaction(PriorityLevel, std::unique_ptr<HttpTransactionBase>& transaction) override {
        transaction = std::make_unique<Transaction>(*this);
        return OK;
    }
    HttpNetworkSession* Session() override { return nullptr; }

private:
    class Transaction : public HttpTransactionBase {
    public:
        explicit Transaction(ScriptedTransactionFactory& server) : server_(server) { server_.transactions_++; }
        ~Transaction() override { server_.transactions_--; }

        int Start(const HttpRequestInfo* request, CompletionCallback callback, const BoundNetLog&) override {
            // Kept as a pointer, not a copy: the request must stay alive until the posted task has
            // run, and through later retries and calls of SentRequestHeaders.
            request_ = request;
            return Answer(std::move(callback), [this] { return Respond(); });
        }
        // Runs the handler again for the same request. The other two retries come here and drop
        // the certificate or credentials, so a handler that is to answer a retry differently has
        // to keep track itself.
        int RetryIgnoringError(CompletionCallback callback) override {
            return Answer(std::move(callback), [this] { return Respond(); });
        }
        int RetryWithClientCert(X509CertificateRef, CompletionCallback callback) override {
            return RetryIgnoringError(std::move(callback));
        }
        int RetryWithCredentials(const AuthCredentials&, CompletionCallback callback) override {
            return RetryIgnoringError(std::move(callback));
        }
        bool ReadyForAuthRetry() override { return false; }
        int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override {
            // The lambda's own copy of buffer keeps the memory alive until the task runs, even if
            // the caller lets go of it.
            return Answer(std::move(callback), [=, this] {
                // With the body "hello" and a length of 3, reads give 3, then 2, then body_error.
                // The position grows only by what was copied, so it can't pass the end of the
                // body, where copy would throw.
                const size_t count = reply_.body.copy(buffer->data(), size_t(length), position_);
                position_ += count;
                return count ? int(count) : reply_.body_error;
            });
        }
        void StopStoring() override {}
        void FinishedReading() override {}
        bool SentRequestHeaders(HttpRequestHeaders& headers) const override {
            headers = request_->extra_headers;
            return true;
        }
        int64_t ReceivedByteCount() const override { return int64_t(position_); }
        const HttpResponseInfo* Response() const override { return &response_; }
        LoadState CurrentLoadState() const override { return LoadState::WAITING_FOR_RESPONSE; }
        UploadProgress UploadPosition() const override { return {}; }
        bool LoadTiming(LoadTimingInfo&) const override { return false; }
        ConnectionAttempts ConnectionAttemptList() const override { return {}; }
        void SetPriority(PriorityLevel) override {}
        void AttachQuicServerInfo(QuicServerInfo*) override {}
        void SetWebSocketStreamMaker(WebSocketStreamCreator*) override {}
        void SetBeforeStreamHook(BeforeStreamHook) override {}
        // SetBeforeStreamHook drops its hook, so no transaction pauses for one and there is
        // nothing to resume.
        int ResumeAfterHook() override { return ERR_UNEXPECTED; }
        void SetProxyHeadersHook(ProxyHeadersHook) override {}

    private:
        int Answer(CompletionCallback callback, std::function<int()> operation) {
            // Bound to the weak pointer, so that a transaction destroyed before the task runs is
            // not touched and its callback is not called.
            GetCurrentThreadTaskRunner()->PostTask(weak_.GetWeakPtr().Bind([=] { callback(operation()); }));
            return ERR_IO_PENDING;
        }
        int Respond() {
            // A retry starts over: the old headers go, and reading begins at the front of the new
            // body.
            response_ = {};
            position_ = 0;
            response_.request_time = response_.response_time = Time::Now();
            response_.network_used = true;
            response_.prefetched_unused = request_->load_flags & LOAD_PREFETCH;
            reply_ = server_.handler_(*request_);
            // Filled in before the error check, so that a reply with a certificate error still
            // carries its details. The headers stay null in that case.
            response_.ssl_info = reply_.ssl_info;
            if (reply_.error != OK) return reply_.error;
            // The added line ends close the header block, so a head may be a bare status line.
            response_.headers = std::make_shared<HttpResponseHeaders>(NormalizeHeaderBlock(reply_.head + "\n\n"));
            response_.vary_data.ComputeDigest(*request_, *response_.headers);
            return OK;
        }

        ScriptedTransactionFactory& server_;
        const HttpRequestInfo* request_ = nullptr;
        ScriptedReply reply_;
        HttpResponseInfo response_;
        size_t position_ = 0;
        WeakPtrMaker<Transaction> weak_{this};
    };

    const Handler handler_;
    int transactions_ = 0;
};

}  // namespace net
