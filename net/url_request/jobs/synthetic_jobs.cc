#include "net/url_request/jobs/synthetic_jobs.h"

#include "net/http/http_text.h"

namespace net {

void InternalRedirectJob::Start() {
    request()->net_log().LogEventWithParameters(NetLogEventType::URL_REQUEST_REDIRECT_JOB,
                                                NetLog::MakeStringParameterCallback("reason", &reason_));
    PostToSelf([this] { StartLater(); });
}

void InternalRedirectJob::StartLater() {
    if (!request()) return;
    headers_ready_time_ = TimeTicks::Now();
    response_time_ = Time::Now();
    std::string text = "HTTP/1.1 " + std::to_string(response_code_) + " Internal Redirect\nLocation: " + destination_.SpecOrEmpty() +
                       "\nNon-Authoritative-Reason: " + reason_;
    std::string origin;  // it may see where it is sent
    if (request()->extra_headers().FindHeaderValue("Origin", origin))
        text += "\nAccess-Control-Allow-Origin: " + origin + "\nAccess-Control-Allow-Credentials: true";
    headers_ = std::make_shared<HttpResponseHeaders>(NormalizeHeaderBlock(text));
    request()->net_log().LogEventWithParameters(NetLogEventType::URL_REQUEST_FAKE_RESPONSE_HEADERS_CREATED,
                                                [this](NetLogDetailLevel level) { return headers_->DescribeForNetLog(level); });
    NotifyHeadersReady();
}

void InternalRedirectJob::FillResponseInfo(HttpResponseInfo& info) const {
    info.headers = headers_;
    info.request_time = info.response_time = response_time_;
}

void InternalRedirectJob::FillLoadTiming(LoadTimingInfo& timing) const {
    timing.send_start = timing.send_end = timing.headers_received = headers_ready_time_;
}

void FailingRequestJob::Start() {
    PostToSelf([this] { NotifyStartFailure({RequestStatus::FAILED, error_}); });
}

}  // namespace net
