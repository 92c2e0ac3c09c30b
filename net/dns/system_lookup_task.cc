/*
 * Resolves a host name with a blocking lookup on the worker pool, and starts further attempts
 * beside it when no answer comes in time. Each attempt travels as its own copy: made at home,
 * filled in by DoLookup on a worker, and judged by OnLookupComplete back at home. The first to
 * come back settles the task, whether it succeeded or failed; later ones are only recorded. State,
 * log and callback are handled at home, and the posted tasks keep the object alive until the last
 * attempt is back.
 */
#include "net/dns/system_lookup_task.h"

#include <algorithm>

#include "net/dns/lookup_histograms.h"
#include "net/dns/network_change_notifier.h"
#include "net/runtime/metrics/histogram.h"
#include "net/runtime/threading/worker_pool.h"

namespace net {
namespace {

// The values index kResolveTimeByCategory, so both must keep the same order.
enum ResolveCategory { kResolveSuccess, kResolveFail, kResolveSpeculativeSuccess, kResolveSpeculativeFail, kResolveCategoryCount };

const HistogramSite kResolveCategory = HistogramSite::Enumeration("DNS.ResolveCategory", kResolveCategoryCount);
const HistogramSite kResolveTimeByCategory[] = {LookupTimes("DNS.ResolveSuccess"), LookupTimes("DNS.ResolveFail"),
                                                LookupTimes("DNS.ResolveSpeculativeSuccess"), LookupTimes("DNS.ResolveSpeculativeFail")};
// Indexed by the key's address family, like the failures below, so the order must follow that
// enumeration.
const HistogramSite kSuccessTimeByFamily[] = {LookupTimes("DNS.ResolveSuccess_FAMILY_UNSPEC"),
                                              LookupTimes("DNS.ResolveSuccess_FAMILY_IPV4"), LookupTimes("DNS.ResolveSuccess_FAMILY_IPV6")};
const HistogramSite kFailTimeByFamily[] = {LookupTimes("DNS.ResolveFail_FAMILY_UNSPEC"), LookupTimes("DNS.ResolveFail_FAMILY_IPV4"),
                                           LookupTimes("DNS.ResolveFail_FAMILY_IPV6")};
const HistogramSite kLookupOSErrors =
    HistogramSite::Custom("Net.OSErrorsForGetAddrinfo_Mac", CustomRangesFromArray({1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}));
const HistogramSite kEmptyAddressList = HistogramSite::Boolean("DNS.EmptyAddressListAndNoError");

const HistogramSite kAttemptSuccess = HistogramSite::Enumeration("DNS.AttemptSuccess", 100);
const HistogramSite kAttemptFailure = HistogramSite::Enumeration("DNS.AttemptFailure", 100);
const HistogramSite kAttemptDiscarded = HistogramSite::Enumeration("DNS.AttemptDiscarded", 100);
const HistogramSite kAttemptCancelled = HistogramSite::Enumeration("DNS.AttemptCancelled", 100);
const HistogramSite kAttemptSuccessDuration = LookupTimes("DNS.AttemptSuccessDuration");
const HistogramSite kAttemptFailDuration = LookupTimes("DNS.AttemptFailDuration");
const HistogramSite kTimeSavedByRetry = LookupTimes("DNS.AttemptTimeSavedByRetry");

// The caller's own procedure comes first, then the default one, then the system's.
SystemLookupParams WithLookupProc(SystemLookupParams params) {
    if (!params.proc) params.proc = GetDefaultAddressLookupProc();
    if (!params.proc) params.proc = std::make_shared<SystemAddressLookupProc>();
    return params;
}

/// What a new top-level domain answers at first, to warn those who have used its name privately.
bool SignalsNameCollision(const IPAndPort& endpoint) { return endpoint.address == IPAddressNumber{127, 0, 53, 53}; }

/// Leaves out what is 0.
DictValue LookupOutcomeParameters(uint32_t attempt_number, int result, int os_error) {
    DictValue parameters;
    if (attempt_number != 0) parameters.Set("attempt_number", int32_t(attempt_number));
    // A success has no error to tell of, so at most the attempt's number is left.
    if (result == OK) return parameters;
    parameters.Set("net_error", result);
    if (os_error == 0) return parameters;
    parameters.Set("os_error", os_error);
    parameters.Set("os_error_string", AddressLookupErrorText(os_error));
    return parameters;
}

}  // namespace

SystemLookupTask::SystemLookupTask(HostResolverKey key, const SystemLookupParams& params, Callback callback, const BoundNetLog& net_log)
    : key_(std::move(key)),
      params_(WithLookupProc(params)),
      net_log_(net_log),
      callback_(std::move(callback)),
      retry_delay_(params.unresponsive_delay) {}

void SystemLookupTask::Start() {
    net_log_.LogBegin(NetLogEventType::HOST_RESOLVER_IMPL_PROC_TASK);
    StartLookupAttempt();
}

// Does nothing once the task is completed. Lookups already on a worker can't be stopped; they come
// back, are counted and go no further. Dropping the callback also releases what it holds.
void SystemLookupTask::Cancel() {
    if (state_ != kWaiting) return;
    state_ = kCancelled;
    callback_ = nullptr;
    net_log_.LogEnd(NetLogEventType::HOST_RESOLVER_IMPL_PROC_TASK);
}

void SystemLookupTask::StartLookupAttempt() {
    // The clock starts before the task is posted, so the measured times include any wait for a
    // free worker.
    const Attempt attempt{++attempts_started_, TimeTicks::Now()};
    PostTaskToWorkerPool([self = shared_from_this(), attempt] { self->DoLookup(attempt); }, true);
    net_log_.LogEventWithParameters(NetLogEventType::HOST_RESOLVER_IMPL_ATTEMPT_STARTED,
                                    NetLog::MakeIntParameterCallback("attempt_number", int32_t(attempt.number)));
    // With max_retry_attempts at 2, attempts 1 and 2 set a timer and attempt 3 doesn't, which
    // makes three lookups at most.
    if (attempt.number <= params_.max_retry_attempts)
        origin_->PostDelayedTask([self = shared_from_this()] { self->RetryIfNotComplete(); }, retry_delay_);
}

void SystemLookupTask::RetryIfNotComplete() {
    if (state_ != kWaiting) return;
    // Grows before the next timer is set. With a delay of 6s and a factor of 2, the second attempt
    // starts after 6s and the third 12s later. The earlier attempts go on and may still win.
    retry_delay_ *= params_.retry_factor;
    StartLookupAttempt();
}

void SystemLookupTask::DoLookup(Attempt attempt) {
    // Several attempts may be here at once, so results go into the attempt and not into members.
    attempt.result = params_.proc->Resolve(key_.hostname, key_.address_family, key_.flags, attempt.addresses, attempt.os_error);
    // One such address is enough to turn even a successful lookup into an error.
    if (std::any_of(attempt.addresses.begin(), attempt.addresses.end(), SignalsNameCollision)) attempt.result = ERR_ICANN_NAME_COLLISION;
    origin_->PostTask([self = shared_from_this(), attempt = std::move(attempt)] { self->OnLookupComplete(attempt); });
}

void SystemLookupTask::OnLookupComplete(Attempt attempt) {
    const bool is_empty = attempt.result == OK && attempt.addresses.empty();
    kEmptyAddressList.Add(is_empty);
    // Comes before the offline check, so that an empty answer without a network is reported as
    // ERR_INTERNET_DISCONNECTED.
    if (is_empty) attempt.result = ERR_NAME_NOT_RESOLVED;
    if (attempt.result != OK && NetworkChangeNotifier::IsOffline()) attempt.result = ERR_INTERNET_DISCONNECTED;
    // Only the first attempt counts here, even if a retry has won or the task was cancelled, so
    // each task adds one sample at most.
    if (attempt.number == 1) RecordPerformanceHistograms(attempt);
    // Must run before state_ changes below, or the winning attempt would be counted as discarded.
    RecordAttemptHistograms(attempt);

    // Cancel has already ended the task's log entry, so nothing more is logged.
    if (state_ == kCancelled) return;
    net_log_.LogEventWithParameters(NetLogEventType::HOST_RESOLVER_IMPL_ATTEMPT_FINISHED, [&](NetLogDetailLevel) {
        return LookupOutcomeParameters(attempt.number, attempt.result, attempt.os_error);
    });
    // A late attempt still logs that it finished, but the callback has had its answer.
    if (state_ == kCompleted) return;

    state_ = kCompleted;
    if (attempt.number > 1) retry_won_at_ = TimeTicks::Now();
    net_log_.LogEndWithParameters(NetLogEventType::HOST_RESOLVER_IMPL_PROC_TASK, [&](NetLogDetailLevel) {
        // The number 0 leaves the attempt out, since this event is about the task as a whole.
        return attempt.result == OK ? attempt.addresses.AddressListParameters()
                                    : LookupOutcomeParameters(0, attempt.result, attempt.os_error);
    });
    // The member is emptied before the call. The callback may therefore cancel the task, which
    // finds it completed, and what it holds is released as soon as it returns.
    std::exchange(callback_, nullptr)(attempt.result, attempt.addresses);
}

void SystemLookupTask::RecordPerformanceHistograms(const Attempt& attempt) const {
    const Duration duration = TimeTicks::Now() - attempt.start_time;
    const bool succeeded = attempt.result == OK;
    ResolveCategory category = succeeded ? kResolveSuccess : kResolveFail;
    // A lookup counts as speculative if nobody had really asked for the name by the time the first
    // attempt came back.
    if (!had_non_speculative_request_) category = succeeded ? kResolveSpeculativeSuccess : kResolveSpeculativeFail;
    kResolveTimeByCategory[category].AddTime(duration);
    (succeeded ? kSuccessTimeByFamily : kFailTimeByFamily)[key_.address_family].AddTime(duration);
    // Without the sign, because the histogram has ranges for positive numbers only.
    if (!succeeded) kLookupOSErrors.Add(std::abs(attempt.os_error));
    kResolveCategory.Add(category);
}

void SystemLookupTask::RecordAttemptHistograms(const Attempt& attempt) const {
    const TimeTicks now = TimeTicks::Now();
    const bool succeeded = attempt.result == OK;
    (succeeded ? kAttemptSuccess : kAttemptFailure).Add(attempt.number);
    (succeeded ? kAttemptSuccessDuration : kAttemptFailDuration).AddTime(now - attempt.start_time);
    // If a retry won at 8s and the first attempt comes back at 11s, the retry saved 3s.
    if (attempt.number == 1 && retry_won_at_) kTimeSavedByRetry.AddTime(now - *retry_won_at_);
    // An attempt that returns after a cancellation is counted both as discarded and as cancelled.
    if (state_ != kWaiting) kAttemptDiscarded.Add(attempt.number);
    if (state_ == kCancelled) kAttemptCancelled.Add(attempt.number);
}

}  // namespace net
