#include "net/http/session/http_stream_request.h"

#include "net/http/session/http_stream_job.h"

namespace net {

using Job = HttpStreamFactoryImpl::Job;

HttpStreamFactoryImpl::Request::Request(const QURL& url, HttpStreamFactoryImpl* factory, StreamRequestDelegate* delegate,
                                        WebSocketStreamCreator* creator, const BoundNetLog& net_log)
    : url_(url), factory_(factory), delegate_(delegate), creator_(creator), net_log_(net_log) {
    net_log_.LogBegin(NetLogEventType::HTTP_STREAM_REQUEST);
}

HttpStreamFactoryImpl::Request::~Request() {
    net_log_.LogEnd(NetLogEventType::HTTP_STREAM_REQUEST);
    DropAllJobs();
}

// ---- For the transaction

void HttpStreamFactoryImpl::Request::RetryTunnelWithCredentials() { bound_job_->RestartTunnelWithAuth(); }

void HttpStreamFactoryImpl::Request::ChangePriority(PriorityLevel priority) {
    for (const auto& job : jobs_) job->SetPriority(priority);
    if (bound_job_) bound_job_->SetPriority(priority);
}

LoadState HttpStreamFactoryImpl::Request::CurrentLoadState() const {
    if (bound_job_) return bound_job_->GetLoadState();
    return jobs_.empty() ? LoadState::IDLE : jobs_.front()->GetLoadState();
}

// ---- Its jobs

Job& HttpStreamFactoryImpl::Request::AddJob(std::unique_ptr<Job> job) { return *jobs_.emplace_back(std::move(job)); }

std::unique_ptr<Job> HttpStreamFactoryImpl::Request::TakeJob(const Job& job) {
    const auto found = std::find_if(jobs_.begin(), jobs_.end(), [&](const auto& one) { return one.get() == &job; });
    Check(found != jobs_.end(), "jobs_.count(job)");
    auto taken = std::move(*found);
    jobs_.erase(found);
    return taken;
}

void HttpStreamFactoryImpl::Request::AdoptJob(Job& job) {
    if (bound_job_) return;
    bound_job_ = TakeJob(job);
    net_log_.LogEventWithParameters(NetLogEventType::HTTP_STREAM_REQUEST_BOUND_TO_JOB, job.net_log().source().MakeParametersCallback());
    job.net_log().LogEventWithParameters(NetLogEventType::HTTP_STREAM_JOB_BOUND_TO_REQUEST, net_log_.source().MakeParametersCallback());
    LeaveSpdySessionWaitList();
    for (auto& other : std::exchange(jobs_, {})) factory_->OrphanJob(std::move(other));
}

void HttpStreamFactoryImpl::Request::DropAllJobs() {
    LeaveSpdySessionWaitList();
    jobs_.clear();
}

// ---- Sessions that others open

void HttpStreamFactoryImpl::Request::WaitForSpdySession(const SpdySessionKey& key) {
    Check(!spdy_session_key_, "!spdy_session_key_.get()");
    spdy_session_key_ = key;
    factory_->spdy_session_requests_[key].push_back(this);
}

void HttpStreamFactoryImpl::Request::LeaveSpdySessionWaitList() {
    if (!spdy_session_key_) return;
    const auto waiting = factory_->spdy_session_requests_.find(*std::exchange(spdy_session_key_, std::nullopt));
    waiting->second.remove(this);
    if (waiting->second.empty()) factory_->spdy_session_requests_.erase(waiting);
}

void HttpStreamFactoryImpl::Request::AppendConnectionAttempts(const ConnectionAttempts& attempts) {
    connection_attempts_.insert(connection_attempts_.end(), attempts.begin(), attempts.end());
}

// ---- What became of them

void HttpStreamFactoryImpl::Request::DeliverStream(Job& job, std::unique_ptr<HttpStreamBase> stream) {
    if (!bound_job_) {
        if (jobs_.size() > 1) job.ReportJobSucceeded();
        for (const auto& other : jobs_)
            if (other.get() != &job) other->MarkOtherJobComplete(job);
        AdoptJob(job);
    }
    delegate_->StreamReady(job.server_ssl_settings(), job.proxy_resolution(), std::move(stream));
}

void HttpStreamFactoryImpl::Request::DeliverStreamOfOtherRequest(const SSLSettings& used_ssl_settings, const ProxyResolution& used_proxy,
                                                                 std::unique_ptr<HttpStreamBase> stream) {
    DropAllJobs();
    delegate_->StreamReady(used_ssl_settings, used_proxy, std::move(stream));
}

void HttpStreamFactoryImpl::Request::DeliverNewSpdySession(Job& job, std::unique_ptr<HttpStreamBase> stream, WeakPtr<SpdySession> session,
                                                           bool direct) {
    AdoptJob(job);
    // The delegate may destroy this request.
    HttpStreamFactoryImpl* const factory = factory_;
    const SSLSettings ssl_settings = job.server_ssl_settings();
    const ProxyResolution proxies = job.proxy_resolution();
    const Negotiation negotiation = negotiation_ = job.negotiation();
    if (!factory->for_websockets_) delegate_->StreamReady(ssl_settings, proxies, std::move(stream));
    factory->OnNewSpdySession(session, direct, ssl_settings, proxies, negotiation);
}

void HttpStreamFactoryImpl::Request::ReportJobFailure(Job& job, int error, int ssl_failure_state) {
    if (!bound_job_ && jobs_.size() > 1) {  // the others may do better
        const auto failed = TakeJob(job);
        for (const auto& other : jobs_) other->MarkOtherJobComplete(job);
        return;
    }
    AdoptJob(job);
    delegate_->StreamFailed(error, job.server_ssl_settings(), ssl_failure_state);
}

void HttpStreamFactoryImpl::Request::ReportCertificateError(Job& job, int error, const SSLInfo& ssl_info) {
    AdoptJob(job);
    delegate_->CertificateError(error, job.server_ssl_settings(), ssl_info);
}

void HttpStreamFactoryImpl::Request::ReportProxyChallenge(Job& job, const HttpResponseInfo& response,
                                                          std::shared_ptr<AuthChallengeController> controller) {
    AdoptJob(job);
    delegate_->ProxyAuthNeeded(response, job.server_ssl_settings(), job.proxy_resolution(), std::move(controller));
}

void HttpStreamFactoryImpl::Request::ReportClientCertificateRequest(Job& job, std::shared_ptr<SSLCertRequestInfo> info) {
    AdoptJob(job);
    delegate_->ClientCertNeeded(job.server_ssl_settings(), std::move(info));
}

void HttpStreamFactoryImpl::Request::ReportTunnelResponse(Job& job, const HttpResponseInfo& response,
                                                          std::unique_ptr<HttpStreamBase> stream) {
    AdoptJob(job);
    delegate_->ProxyTunnelResponse(response, job.server_ssl_settings(), job.proxy_resolution(), std::move(stream));
}

}  // namespace net
