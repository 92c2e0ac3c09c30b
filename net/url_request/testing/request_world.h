#pragma once
#include "net/http/session/network_transaction_factory.h"
#include "net/http/session/testing/session_world.h"
#include "net/url_request/request_job_factory.h"
#include "net/url_request/url_request.h"
#include "net/url_request/url_request_context.h"

namespace net {

/// A network thread with a request context over scripted sockets.
///
///     RequestWorld world;
///     world.sockets.Next().Sends("HTTP/1.1 200 OK\r\n\r\nhello").Closes();
///     EXPECT_EQ(LoggingRequest(world, "http://10.0.0.1/").Run(), "begun 200 \"hello\" done");
struct RequestWorld : SessionWorld {
    explicit RequestWorld(int seed = 0) : SessionWorld("", seed) {
        context.net_log = &log;
        context.job_factory = &schemes;
    }
    /// Takes the session as it is set up by then.
    std::unique_ptr<URLRequest> NewRequest(std::string_view url, RequestDelegate* delegate) {
        if (!transactions)
            transactions = std::make_unique<NetworkTransactionFactory>(std::shared_ptr<HttpNetworkSession>(&session(), [](auto) {}));
        if (!context.http_transaction_factory) context.http_transaction_factory = transactions.get();
        return context.NewRequest(QURL::FromText(url), MEDIUM, delegate);
    }

    SchemeJobFactory schemes;
    std::unique_ptr<NetworkTransactionFactory> transactions;
    URLRequestContext context;
};

/// Writes down what it is told, and reads the body. In any of its calls it can cancel or destroy the request.
class LoggingRequest : public RequestDelegate {
public:
    enum Action { kGoOn, kAbort, kDestroy };
    LoggingRequest(RequestWorld& world, std::string_view url) : request(world.NewRequest(url, this)), world_(world) {}

    /// Until it has ended, and a while longer: nothing may follow.
    std::string Run() {
        request->Start();
        world_.runUntil([this] { return has_ended || !request; });
        world_.run(std::chrono::seconds(1));
        return log;
    }

    std::unique_ptr<URLRequest> request;
    std::string log;
    bool has_ended = false;
    int buffer_size = 1000;
    size_t call_to_act_in = SIZE_MAX;  // counted from 0
    Action action = kGoOn;
    size_t calls = 0;
    std::function<void(URLRequest&)> answer;  // to questions

    void RedirectArrived(URLRequest*, const RedirectRecord& redirect, bool&) override {
        Note("redirect " + redirect.new_method + " " + redirect.new_url.SpecOrEmpty());
        Act();
    }
    void CredentialsWanted(URLRequest* asking, const AuthChallengeInfo& challenge) override {
        Note("credentials " + challenge.realm);
        if (Act()) answer ? answer(*asking) : RequestDelegate::CredentialsWanted(asking, challenge);
    }
    void ClientCertificateWanted(URLRequest* asking, const SSLCertRequestInfo& wanted) override {
        Note("certificate wanted");
        if (Act()) answer ? answer(*asking) : RequestDelegate::ClientCertificateWanted(asking, wanted);
    }
    void CertificateErrorSeen(URLRequest* asking, const SSLInfo& ssl_info, bool is_fatal) override {
        Note(is_fatal ? "fatal certificate" : "bad certificate");
        if (Act()) answer ? answer(*asking) : RequestDelegate::CertificateErrorSeen(asking, ssl_info, is_fatal);
    }
    void NetworkStartPending(URLRequest*, bool&) override { Act(); }
    void ResponseBegun(URLRequest*) override {
        if (!request->status().IsSuccess()) return End();
        Note("begun " + std::to_string(request->ResponseStatusCode()));
        if (Act()) Read();
    }
    void BodyReadDone(URLRequest*, int bytes_read) override {
        if (bytes_read < 0) return End();
        if (!Take(bytes_read)) return;
        if (Act()) Read();
    }

private:
    void Note(const std::string& text) {
        EXPECT_FALSE(has_ended) << log << " and then " << text;
        log += (log.empty() ? "" : " ") + text;
    }
    void End() {
        FlushBody();
        Note(NetErrorShortName(request->status().error));
        has_ended = true;
        Act();
    }
    /// Whether there is more to do.
    bool Act() {
        if (calls++ != call_to_act_in) return true;
        if (action == kAbort) request->Abort();
        if (action == kDestroy) request.reset();
        return action == kGoOn;
    }
    void Read() {
        for (int count = 0; request->ReadBody(buffer_, std::min(buffer_size, 65536), count);)
            if (!Take(count)) return;
    }
    bool Take(int count) {
        body.append(buffer_->data(), size_t(count));
        if (count > 0) return true;
        FlushBody();
        Note("done");
        has_ended = true;
        Act();
        return false;
    }
    void FlushBody() {
        if (!body.empty()) Note(body.size() > 200 ? std::to_string(body.size()) + " bytes" : "\"" + body + "\"");
    }

    RequestWorld& world_;
    const std::shared_ptr<IOBuffer> buffer_ = std::make_shared<IOBuffer>(size_t(65536));

public:
    std::string body;
};

}  // namespace net
