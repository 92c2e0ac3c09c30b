/*
 * Stands in for a stream where nothing is left to send or read: each step succeeds at once and the
 * body ends immediately. Its one piece of state is the timing from the constructor, which never
 * changes, so the calls can come in any order.
 */
#pragma once
#include <optional>

#include "net/http/http_stream.h"

namespace net {

/// What a transaction gets when a proxy answers its wish for a tunnel with a redirect: no connection and an empty body, only the timing
/// of the attempt.
class RedirectOnlyHttpStream : public HttpStreamBase {
public:
    explicit RedirectOnlyHttpStream(std::optional<LoadTimingInfo> timing) : timing_(timing) {}

    // This and the next two steps finish before they return, so their callbacks never run.
    // SendRequest also leaves the response record unfilled.
    int InitializeStream(const HttpRequestInfo*, PriorityLevel, const BoundNetLog&, CompletionCallback) override { return OK; }
    int SendRequest(const HttpRequestHeaders&, HttpResponseInfo*, CompletionCallback) override { return OK; }
    int ReadResponseHeaders(CompletionCallback) override { return OK; }
    // Zero bytes mean the end of the body, in line with IsResponseBodyComplete() being true from
    // the start.
    int ReadResponseBody(std::shared_ptr<IOBuffer>, int, CompletionCallback) override { return 0; }
    void Close(bool) override {}

    bool IsResponseBodyComplete() const override { return true; }
    bool CanFindEndOfResponse() const override { return true; }
    bool IsConnectionReused() const override { return false; }
    void SetConnectionReused() override {}
    bool IsConnectionReusable() const override { return false; }
    bool IsSpdyHttpStream() const override { return false; }

    int64_t GetTotalReceivedBytes() const override { return 0; }
    UploadProgress GetUploadProgress() const override { return {}; }
    bool GetLoadTimingInfo(LoadTimingInfo& timing) const override {
        // Without a timing the caller's record stays as it was.
        if (timing_) timing = *timing_;
        return timing_.has_value();
    }
    void GetSSLInfo(SSLInfo&) override {}
    void GetSSLCertRequestInfo(SSLCertRequestInfo&) override {}

    // The parameter owns the stream handed in, so that stream is destroyed once the call is over.
    void Drain(std::unique_ptr<HttpStreamBase>, ResponseBodyDrainers&) override {}
    void SetPriority(PriorityLevel) override {}
    std::unique_ptr<HttpStreamBase> RenewStreamForAuth() override { return nullptr; }

private:
    const std::optional<LoadTimingInfo> timing_;
};

}  // namespace net
