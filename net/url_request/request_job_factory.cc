#include "net/url_request/request_job_factory.h"

#include "net/runtime/logging.h"
#include "net/runtime/strings.h"
#include "net/url_request/jobs/http_job.h"
#include "net/url_request/jobs/synthetic_jobs.h"
#include "net/url_request/url_request_context.h"

namespace net {

bool SchemeJobFactory::SetSchemeHandler(const std::string& scheme, std::unique_ptr<SchemeHandler> handler) {
    if (!handler) return handlers_.erase(scheme) > 0;
    return handlers_.try_emplace(scheme, std::move(handler)).second;
}

std::shared_ptr<URLRequestJob> SchemeJobFactory::JobForScheme(const std::string& scheme, URLRequest* request, NetworkDelegate* delegate) {
    const auto found = handlers_.find(scheme);
    return found == handlers_.end() ? nullptr : found->second->CreateJobFor(request, delegate);
}

bool SchemeJobFactory::HandlesScheme(const std::string& scheme) const {
    return handlers_.contains(scheme) || RequestJobRouter::IsBuiltInScheme(scheme);
}

bool SchemeJobFactory::HandlesURL(const QURL& url) const {
    return !url.IsValid() || HandlesScheme(std::string(url.Part(kScheme)));  // the request itself fails for one that isn't valid
}

bool SchemeJobFactory::AllowsRedirectTarget(const QURL& location) const {
    const auto found = location.IsValid() ? handlers_.find(std::string(location.Part(kScheme))) : handlers_.end();
    return found == handlers_.end() || found->second->AllowsRedirectTarget(location);
}

std::shared_ptr<URLRequestJob> RequestJobRouter::JobFor(URLRequest* request, NetworkDelegate* delegate) {
    const auto failing = [&](int error) { return std::make_shared<FailingRequestJob>(request, delegate, error); };
    const QURL& url = request->Url();
    if (!url.IsValid()) return failing(ERR_INVALID_URL);
    const std::string scheme(url.Part(kScheme));
    RequestJobFactory& factory = *request->RequestContext()->job_factory;
    if (!factory.HandlesScheme(scheme)) return failing(ERR_UNKNOWN_URL_SCHEME);
    if (auto job = factory.JobForScheme(scheme, request, delegate)) return job;
    if (IsBuiltInScheme(scheme)) return URLRequestHttpJob::MakeJob(request, delegate);
    LogWarning("Failed to map: " + url.SpecWithoutCredentialsAndRef());
    return failing(ERR_FAILED);
}

/// The factory, if it may be asked to take over.
static RequestJobFactory* InterceptingFactory(const URLRequest& request) {
    if (!request.Url().IsValid() || request.status().state == RequestStatus::CANCELED) return nullptr;
    RequestJobFactory* const factory = request.RequestContext()->job_factory;
    return factory->HandlesScheme(std::string(request.Url().Part(kScheme))) ? factory : nullptr;
}

std::shared_ptr<URLRequestJob> RequestJobRouter::InterceptRedirect(URLRequest* request, NetworkDelegate* delegate, const QURL& location) {
    RequestJobFactory* const factory = InterceptingFactory(*request);
    return factory ? factory->InterceptRedirect(request, delegate, location) : nullptr;
}

std::shared_ptr<URLRequestJob> RequestJobRouter::InterceptResponse(URLRequest* request, NetworkDelegate* delegate) {
    RequestJobFactory* const factory = InterceptingFactory(*request);
    return factory ? factory->InterceptResponse(request, delegate) : nullptr;
}

bool RequestJobRouter::IsBuiltInScheme(std::string_view scheme) {
    return EqualsLowercaseLiteral(scheme, "http") || EqualsLowercaseLiteral(scheme, "https");
}

}  // namespace net
