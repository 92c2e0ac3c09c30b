/*
 * Answers requests for a domain's key from the store, or has a key made on the task runner when
 * the store has none. Questions for one domain share a Job in inflight_, which spans both the wait
 * for the store and the wait for the worker. Either wait ends in HandleResult, which takes the job
 * out of the map and answers its requests in the order they asked. A Request and its job point at
 * each other, so whichever goes first has to undo the link.
 */
#include "net/ssl/channel_id_service.h"

#include <private/pprthred.h>

#include "net/base/registry_controlled_domains/registry_controlled_domain.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {

using namespace std::chrono_literals;

/// What became of a question; recorded.
enum ChannelIDOutcome {
    // The numbers are the histogram's buckets, so changing one would count its outcome in another
    // bucket. 4, 8 and 9 have no name here, and kOutcomeBoundary comes to 11.
    kSyncSuccess = 0,
    kAsyncSuccess = 1,
    kAsyncCancelled = 2,
    kAsyncFailureKeygen = 3,
    kAsyncFailureExportKey = 5,
    kAsyncFailureUnknown = 6,
    kInvalidArguments = 7,
    kWorkerFailure = 10,
    kOutcomeBoundary,
};
const HistogramSite kChannelIDOutcome = HistogramSite::Enumeration("DomainBoundCerts.GetDomainBoundCertResult", kOutcomeBoundary);
const HistogramSite kGetCertTime = HistogramSite::Times("DomainBoundCerts.GetCertTime", 1ms, 5min);
const HistogramSite kGetCertTimeSync = HistogramSite::Times("DomainBoundCerts.GetCertTimeSync");
const HistogramSite kGetCertTimeAsync = HistogramSite::Times("DomainBoundCerts.GetCertTimeAsync", 1ms, 5min);
const HistogramSite kGenerateCertTime = HistogramSite::Times("DomainBoundCerts.GenerateCertTime", 1ms, 5min);

static ChannelIDOutcome OutcomeOfPending(int error) {
    switch (error) {
        case OK:
            return kAsyncSuccess;
        case ERR_KEY_GENERATION_FAILED:
            return kAsyncFailureKeygen;
        case ERR_PRIVATE_KEY_EXPORT_FAILED:
            return kAsyncFailureExportKey;
        case ERR_INSUFFICIENT_RESOURCES:
            return kWorkerFailure;
        default:
            return kAsyncFailureUnknown;
    }
}

ChannelIDService::ChannelIDService(std::unique_ptr<ChannelIDStore> store, std::shared_ptr<TaskRunner> task_runner)
    : store_(std::move(store)), task_runner_(std::move(task_runner)) {}

// Requests may outlive the service. They become inactive without a callback, and a later Cancel
// finds job_ null and records nothing.
ChannelIDService::~ChannelIDService() {
    for (const auto& [domain, job] : inflight_)
        for (Request* request : *job) request->job_ = nullptr;
}

std::string ChannelIDService::GetDomainForHost(const std::string& host) {
    const std::string domain = GetRegistrableDomainOfHost(host, PrivateRegistryFilter::kInclude);
    return domain.empty() ? host : domain;
}

int ChannelIDService::GetOrCreateKey(const std::string& host, std::unique_ptr<ECPrivateKey>* key, CompletionCallback callback,
                                     Request& request) {
    const TimeTicks start = TimeTicks::Now();
    request.Cancel();
    if (!key || !callback || host.empty()) {
        kChannelIDOutcome.Add(kInvalidArguments);
        return ERR_INVALID_ARGUMENT;
    }
    const std::string domain = GetDomainForHost(host);
    ++requests_;

    // A domain stays in flight even when all its requests were cancelled, so a newcomer joins
    // instead of starting a second worker.
    if (inflight_.contains(domain)) {
        ++inflight_joins_;
    } else {
        std::shared_ptr<const ECPrivateKey> stored;
        const int result = store_->GetChannelID(
            domain, stored,
            weak_.GetWeakPtr().Bind([this](int error, const std::string& its_domain, const std::shared_ptr<const ECPrivateKey>& its_key) {
                GotChannelID(error, its_domain, its_key);
            }));
        if (result == OK) {
            ++key_store_hits_;
            *key = stored->Duplicate();
            kChannelIDOutcome.Add(kSyncSuccess);
            for (const HistogramSite* time : {&kGetCertTimeSync, &kGetCertTime}) time->AddTime(TimeTicks::Now() - start);
        }
        if (result != ERR_IO_PENDING && result != ERR_FILE_NOT_FOUND) return result;
        // Started before the job exists, so a failure leaves no domain in flight and the next
        // question tries again.
        if (result == ERR_FILE_NOT_FOUND && !StartWorker(domain)) {
            kChannelIDOutcome.Add(kWorkerFailure);
            return ERR_INSUFFICIENT_RESOURCES;
        }
    }
    // The store's callback and the worker's result must both come after this point: GotChannelID
    // and HandleResult ignore a domain that isn't in flight.
    std::shared_ptr<Job>& job = inflight_[domain];
    if (!job) job = std::make_shared<Job>();
    job->push_back(&request);
    request.job_ = job;
    request.start_ = start;
    request.callback_ = std::move(callback);
    request.key_ = key;
    return ERR_IO_PENDING;
}

/// The work goes on, so that the next one finds the key.
void ChannelIDService::Request::Cancel() {
    if (!job_) return;
    kChannelIDOutcome.Add(kAsyncCancelled);
    callback_ = nullptr;
    // HandleResult may be looping over this very list; a request taken out is no longer reached.
    // The exchanged pointer holds the list until remove has returned.
    std::exchange(job_, nullptr)->remove(this);
}

void ChannelIDService::GotChannelID(int error, const std::string& domain, const std::shared_ptr<const ECPrivateKey>& key) {
    if (!inflight_.contains(domain)) return;
    if (error == ERR_FILE_NOT_FOUND) {
        if (StartWorker(domain)) return;
        error = ERR_INSUFFICIENT_RESOURCES;
    }
    if (error == OK) ++key_store_hits_;
    HandleResult(error, domain, key.get());
}

bool ChannelIDService::StartWorker(const std::string& domain) {
    ++workers_created_;
    // The worker only carries this along, and the origin thread calls it. The service may be gone
    // by then, hence the weak pointer.
    auto deliver = weak_.GetWeakPtr().Bind([this](int error, const ChannelIDRecord& record) { GeneratedChannelID(error, record); });
    const bool is_posted = task_runner_->PostTask([domain, deliver = std::move(deliver), origin = GetCurrentThreadTaskRunner()] {
        const TimeTicks start = TimeTicks::Now();
        ChannelIDRecord made{domain, Time::Now(), ECPrivateKey::Generate()};
        if (made.key) kGenerateCertTime.AddTime(TimeTicks::Now() - start);
        PR_DetachThread();  // what NSPR keeps for a thread would stay as long as the pool's
        origin->PostTask(
            [deliver, record = std::move(made)]() mutable { deliver(record.key ? int(OK) : int(ERR_KEY_GENERATION_FAILED), record); });
    });
    if (!is_posted) LogError("ChannelIDServiceWorker couldn't be started.");
    return is_posted;
}

void ChannelIDService::GeneratedChannelID(int error, const ChannelIDRecord& record) {
    // Stored before anyone is told, so that a question asked from a callback can find the key. A
    // callback may also destroy the service, and store_ with it.
    if (error == OK) store_->SetChannelID(record);
    HandleResult(error, record.server_identifier, record.key.get());
}

/// Those who are told may ask again, cancel others, or destroy the service.
void ChannelIDService::HandleResult(int error, const std::string& domain, const ECPrivateKey* key) {
    const auto found = inflight_.find(domain);
    if (found == inflight_.end()) return;
    // Out of the map before the first callback, so that asking again starts a new job. From here
    // on the loop uses no member of the service.
    const std::shared_ptr<Job> job = std::move(found->second);
    inflight_.erase(found);
    while (!job->empty()) {
        Request& request = *job->front();
        job->pop_front();
        request.job_ = nullptr;
        kChannelIDOutcome.Add(OutcomeOfPending(error));
        if (error == OK)
            for (const HistogramSite* time : {&kGetCertTimeAsync, &kGetCertTime}) time->AddTime(TimeTicks::Now() - request.start_);
        if (key) *request.key_ = key->Duplicate();
        // Moved out of the request before it runs, since the callback may destroy the request or
        // ask with it again.
        std::exchange(request.callback_, nullptr)(error);
    }
}

}  // namespace net
