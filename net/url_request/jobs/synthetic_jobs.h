#pragma once
#include "net/url_request/url_request_job.h"

// Decisions of our own, told as if a server had made them.

namespace net {

/// Sends the request to another URL: its host insists on safe connections, or the network delegate wants it there.
class InternalRedirectJob : public URLRequestJob {
public:
    InternalRedirectJob(URLRequest* request, NetworkDelegate* network_delegate, QURL destination, int response_code, std::string reason)
        : URLRequestJob(request, network_delegate),
          destination_(std::move(destination)),
          response_code_(response_code),
          reason_(std::move(reason)) {}

    void Start() override;
    void FillResponseInfo(HttpResponseInfo& info) const override;
    void FillLoadTiming(LoadTimingInfo& timing) const override;
    bool KeepsFragmentOnRedirect(const QURL&) const override { return false; }
    int ResponseStatusCode() const override { return response_code_; }

private:
    void StartLater();

    const QURL destination_;
    const int response_code_;
    const std::string reason_;
    TimeTicks headers_ready_time_;
    Time response_time_;
    std::shared_ptr<HttpResponseHeaders> headers_;
};

class FailingRequestJob : public URLRequestJob {
public:
    FailingRequestJob(URLRequest* request, NetworkDelegate* network_delegate, int error)
        : URLRequestJob(request, network_delegate), error_(error) {}

    void Start() override;

private:
    const int error_;
};

}  // namespace net
