/*
 * Answers certificate checks from a cache, or has worker threads do them, with equal questions
 * sharing one job. Verify builds a key, looks in the cache, then among the jobs in flight, and
 * starts a job only when both fail. A caller who has to wait owns a WaitingRequest, and destroying
 * it withdraws the question. When the worker is done, the reply takes the job out of inflight_,
 * may cache the answer and calls those who wait. The trust generation in each key keeps answers
 * from before a change of trust away from later questions.
 */
#include "net/cert/multi_threaded_cert_verifier.h"

#include <private/pprthred.h>

#include <list>

#include "net/cert/trust_anchors.h"
#include "net/runtime/logging.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/threading/worker_pool.h"
#include "platform/system/security.h"

namespace net {

using namespace std::chrono_literals;

// Counted from when the answer is stored, not from when the question was asked.
constexpr Duration kAnswerLifetime = 30min;
static const HistogramSite kJobLatency = HistogramSite::Times("Net.CertVerifier_Job_Latency", 1ms, 10min, 100);
static const HistogramSite kFirstJobLatency = HistogramSite::Times("Net.CertVerifier_First_Job_Latency", 1ms, 10min, 100);

// The pointer leads into the map, so use it before the cache changes again. An entry found to be
// out of date is removed on the spot.
const CertVerifierCachedResult* CertVerifierResultCache::Get(const CertVerifierCacheKey& key) {
    const auto found = entries_.find(key);
    if (found == entries_.end()) return nullptr;
    if (found->second.IsValidAt(Time::Now())) return &found->second.result;
    entries_.erase(found);
    return nullptr;
}

void CertVerifierResultCache::Put(const CertVerifierCacheKey& key, CertVerifierCachedResult result) {
    // Replacing an entry doesn't make the map grow, so only a new key needs room.
    if (!entries_.contains(key) && entries_.size() >= kMostEntries) Compact();
    const Time now = Time::Now();
    entries_[key] = {std::move(result), now, now + kAnswerLifetime};
}

void CertVerifierResultCache::Compact() {
    // Outdated entries go first. If that isn't enough, entries are dropped from the front of the
    // map, whatever their age, until one more fits within kMostEntries.
    std::erase_if(entries_, [now = Time::Now()](const auto& entry) { return !entry.second.IsValidAt(now); });
    while (entries_.size() >= kMostEntries) entries_.erase(entries_.begin());
}

DictValue MakeCertVerifyResultLogParameters(const CertificateVerifyResult& result) {
    DictValue parameters;
    parameters.Set("has_md5", result.has_md5);
    parameters.Set("has_md2", result.has_md2);
    parameters.Set("has_md4", result.has_md4);
    parameters.Set("is_issued_by_known_root", result.is_issued_by_known_root);
    parameters.Set("is_issued_by_additional_trust_anchor", result.is_issued_by_additional_trust_anchor);
    parameters.Set("common_name_fallback_used", result.common_name_fallback_used);
    parameters.Set("cert_status", int32_t(result.cert_status));
    // This dereferences verified_cert, so it has to be set for failed checks too.
    parameters.Set("verified_cert", MakeCertificateChainLogParameters(*result.verified_cert));
    ArrayValue hashes;
    for (const HashValue& hash : result.public_key_hashes) hashes.emplace_back(hash.ToString());
    parameters.Set("public_key_hashes", std::move(hashes));
    return parameters;
}

/// One who waits for a job.
class MultiThreadedCertVerifier::WaitingRequest : public Request {
public:
    WaitingRequest(Job* job, CompletionCallback callback, CertificateVerifyResult* result, const BoundNetLog& net_log);
    ~WaitingRequest() override;

    void Post(const CertVerifierCachedResult& answer) {
        // Cleared before the callback runs: if that destroys the request, the destructor finds no
        // job and neither logs a cancellation nor touches the job's list.
        job_ = nullptr;
        net_log_.LogEnd(NetLogEventType::CERT_VERIFIER_REQUEST);
        *result_ = answer.result;
        const CompletionCallback callback = std::move(callback_);  // which may destroy this
        callback(answer.error);
    }
    // The owner may keep the request after the job is gone. Its callback will never run, and its
    // destructor has nothing left to do.
    void OnJobCancelled() { job_ = nullptr, callback_ = nullptr; }

private:
    Job* job_;  // null when it is done or gone
    CompletionCallback callback_;
    CertificateVerifyResult* const result_;
    const BoundNetLog net_log_;
};

/// One question on its way, with all who have asked it.
class MultiThreadedCertVerifier::Job {
public:
    Job(MultiThreadedCertVerifier* verifier, const CertVerifierCacheKey& key, const X509Certificate& certificate, NetLog* net_log)
        : is_first(verifier->requests_ == 1),
          net_log(BoundNetLog::Create(net_log, NetLogSourceType::CERT_VERIFIER_JOB)),
          verifier_(verifier),
          key_(key) {
        this->net_log.LogBeginWithParameters(NetLogEventType::CERT_VERIFIER_JOB,
                                             [&](NetLogDetailLevel) { return MakeCertificateChainLogParameters(certificate); });
    }
    // A finished job has no verifier_ any more and leaves quietly. The rest is for one whose
    // verifier goes away while it is in flight, or whose Start failed; the latter has no requests
    // yet.
    ~Job() {
        if (!verifier_) return;
        net_log.LogEvent(NetLogEventType::CANCELLED);
        net_log.LogEnd(NetLogEventType::CERT_VERIFIER_JOB);
        for (WaitingRequest* request : requests) request->OnJobCancelled();
    }

    /// `verify` runs on a worker thread.
    bool Start(std::function<int(CertificateVerifyResult*)> verify) {
        // Shared by the worker and the reply, so the worker still has somewhere to write if the
        // job is destroyed meanwhile.
        const auto answer = std::make_shared<CertVerifierCachedResult>();
        return PostTaskToWorkerPoolAndReply(
            [answer, verify = std::move(verify)] {
                answer->error = verify(&answer->result);
                PR_DetachThread();  // else NSPR keeps a record of each thread that ever verified
            },
            weak_.GetWeakPtr().Bind([this, answer] { OnJobCompleted(std::move(*answer)); }), true);
    }

    // Verify raises requests_ before it makes a job, so a count of 1 means the verifier's very
    // first question.
    const bool is_first;
    const BoundNetLog net_log;
    std::list<WaitingRequest*> requests;  // in the order in which they came

private:
    void OnJobCompleted(CertVerifierCachedResult answer) {
        // Once out of the map, the job can't be joined: a callback that asks the same question
        // again gets the cached answer or a new job.
        const auto self = verifier_->inflight_.extract(key_);  // destroys this at the end
        net_log.LogEndWithParameters(NetLogEventType::CERT_VERIFIER_JOB,
                                     [&](NetLogDetailLevel) { return MakeCertVerifyResultLogParameters(answer.result); });
        const Duration latency = TimeTicks::Now() - start_;
        kJobLatency.AddTime(latency);
        if (is_first) kFirstJobLatency.AddTime(latency);

        // Those who asked get their answer, but nobody else does after the trust has changed.
        const bool may_change_soon = answer.error != OK && answer.result.lacks_an_answer;
        // For example, a job that began in generation 3 and ends in generation 4 isn't cached. Nor
        // is a failure that lacks an answer, so the next question tries again.
        if (key_.trust_generation == verifier_->trust_generation_ && !may_change_soon) verifier_->cache_.Put(key_, answer);
        // From here on the verifier isn't touched, since a callback may destroy it.
        verifier_ = nullptr;
        // The front is fetched anew each time because a callback may destroy other waiting
        // requests, which then remove themselves from this list. Each one is taken off before its
        // own callback for the same reason.
        while (!requests.empty()) {
            WaitingRequest* const request = requests.front();
            requests.pop_front();
            request->Post(answer);
        }
    }

    MultiThreadedCertVerifier* verifier_;  // null once it is done
    const CertVerifierCacheKey key_;
    const TimeTicks start_ = TimeTicks::Now();
    WeakPtrMaker<Job> weak_{this};
};

MultiThreadedCertVerifier::WaitingRequest::WaitingRequest(Job* job, CompletionCallback callback, CertificateVerifyResult* result,
                                                          const BoundNetLog& net_log)
    : job_(job), callback_(std::move(callback)), result_(result), net_log_(net_log) {
    net_log_.LogBegin(NetLogEventType::CERT_VERIFIER_REQUEST);
    net_log_.LogEventWithParameters(NetLogEventType::CERT_VERIFIER_REQUEST_BOUND_TO_JOB, job->net_log.source().MakeParametersCallback());
    // The list holds plain pointers; the caller owns the request, and the destructor takes it off
    // the list.
    job->requests.push_back(this);
}

MultiThreadedCertVerifier::WaitingRequest::~WaitingRequest() {
    if (!job_) return;
    net_log_.LogEvent(NetLogEventType::CANCELLED);
    net_log_.LogEnd(NetLogEventType::CERT_VERIFIER_REQUEST);
    // The job goes on even when nobody waits any more, and its answer can still be cached.
    job_->requests.remove(this);
}

std::unique_ptr<CertVerifier> CreateDefaultCertVerifier() {
    return std::make_unique<MultiThreadedCertVerifier>(CertVerifyProc::CreateDefault(), GetAnchorsOfSettings);
}

MultiThreadedCertVerifier::MultiThreadedCertVerifier(std::shared_ptr<const CertVerifyProc> verify_proc, CertTrustAnchorProvider anchors)
    : verify_proc_(std::move(verify_proc)), anchors_(std::move(anchors)) {}

// Destroying inflight_ cancels its jobs: those who wait are let go without a callback.
MultiThreadedCertVerifier::~MultiThreadedCertVerifier() = default;

int MultiThreadedCertVerifier::Verify(X509CertificateRef certificate, const std::string& host, const std::string& ocsp_response, int flags,
                                      CRLSetRef crl_set, CertificateVerifyResult* result, CompletionCallback callback,
                                      std::unique_ptr<Request>* request, const BoundNetLog& net_log) {
    // Withdraws whatever the caller still had waiting there. It also leaves null behind on each
    // return but ERR_IO_PENDING.
    request->reset();
    if (!result || !callback || host.empty()) return ERR_INVALID_ARGUMENT;
    ++requests_;

    std::vector<X509CertificateRef> anchors;
    // Fetched for each question. Their fingerprints join the key below, so an answer found with
    // other anchors isn't reused.
    if (anchors_ && verify_proc_->AcceptsExtraTrustAnchors()) anchors = anchors_();
    CertVerifierCacheKey key{
        flags, host, {dulm::sha1(ocsp_response), certificate->fingerprint(), certificate->ca_fingerprint()}, trust_generation_};
    for (const X509CertificateRef& anchor : anchors) key.hashes.push_back(anchor->fingerprint());
    // A hit is returned directly, and the callback isn't called.
    if (const CertVerifierCachedResult* known = cache_.Get(key)) {
        ++cache_hits_;
        *result = known->result;
        return known->error;
    }

    auto job = inflight_.find(key);
    if (job != inflight_.end()) {
        ++inflight_joins_;
    } else {
        auto made = std::make_unique<Job>(this, key, *certificate, net_log.net_log());
        // Captures copies, as the worker runs after Verify has returned and maybe after the
        // verifier is gone; the copied pointer keeps the procedure alive.
        const auto verify = [=, proc = verify_proc_](CertificateVerifyResult* found) {
            return proc->Verify(certificate, host, ocsp_response, flags, crl_set, anchors, found);
        };
        // Only a job that has started enters the map. One that failed would stay there for good,
        // and later callers would join it and wait in vain.
        if (!made->Start(verify)) {
            LogError("CertVerifierWorker couldn't be started.");
            return ERR_INSUFFICIENT_RESOURCES;
        }
        job = inflight_.emplace(key, std::move(made)).first;
    }
    *request = std::make_unique<WaitingRequest>(job->second.get(), std::move(callback), result, net_log);
    return ERR_IO_PENDING;
}

// Jobs in flight carry on and answer those who already wait, but new questions have a new key and
// don't join them.
void MultiThreadedCertVerifier::OnCACertChanged() {
    ++trust_generation_;
    cache_.Clear();
}

}  // namespace net
