/*
 * Keeps a record for each URL id of how its server has fared, and uses it to refuse or delay
 * requests. A caller gets a shared entry from the registry, asks it whether to refuse, reserves a
 * send time, and reports the status code and a malformed body back; those reports feed the backoff
 * that later answers are drawn from. The registry tells by the shared pointer's use count whether
 * anyone still holds an entry, and drops rested ones on a periodic sweep.
 */
#include "net/url_request/throttling.h"

#include "net/base/ip_address.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/strings.h"
#include "net/url_request/url_request.h"

namespace net {

using namespace std::chrono_literals;

constexpr RetryBackoffPolicy kThrottlingPolicy = {
    .ignored_failures = 2,
    .initial_delay_ms = 700,
    .multiplier = 1.4,
    .jitter = 0.4,
    .max_delay_ms = 15 * 60 * 1000,
    .lifetime_ms = 2 * 60 * 1000,
    .always_delay = false,
};
constexpr Duration kSlidingWindow = 2s;
constexpr size_t kMostSendsPerWindow = 20;
constexpr int kRegistrationsBetweenCollections = 200;
constexpr size_t kMostThrottlingEntries = 1500;

static const HistogramSite kRequestThrottled = HistogramSite::Enumeration("Throttling.RequestThrottled", 2);

/// 502 and 504 are a gateway's, and say nothing of the server.
static bool IsSuccessForThrottling(int status_code) { return status_code != 500 && status_code != 503 && status_code != 509; }

ThrottlingEntry::ThrottlingEntry(std::string url_id, NetLog* net_log)
    : url_id_(std::move(url_id)),
      net_log_(BoundNetLog::Create(net_log, NetLogSourceType::EXPONENTIAL_BACKOFF_THROTTLING)),
      backoff_(kThrottlingPolicy) {}

// The backoff is consulted last, so a switched-off entry or a user gesture passes without asking
// it. The histogram gets a sample either way, so that refusals can be set against all the requests
// asked about.
bool ThrottlingEntry::ShouldRefuse(const URLRequest& request) {
    const bool is_refused = !is_backoff_disabled_ && !(request.load_flags() & LOAD_MAYBE_USER_GESTURE) && backoff_.ShouldDefer();
    if (is_refused) {
        net_log_.LogEventWithParameters(NetLogEventType::THROTTLING_REJECTED_REQUEST, [this](NetLogDetailLevel) {
            DictValue parameters;
            parameters.Set("url", url_id_);
            parameters.Set("num_failures", backoff_.failure_count());
            parameters.Set("release_after_ms", int32_t(backoff_.TimeUntilRelease().InMilliseconds()));
            return parameters;
        });
    }
    kRequestThrottled.Add(is_refused);
    return is_refused;
}

void ThrottlingEntry::NoteResponseCode(int status_code) { backoff_.NoteRequestResult(IsSuccessForThrottling(status_code)); }

void ThrottlingEntry::NoteMalformedBody(int status_code) {
    // A code that already counted as a failure must not be charged again for its body.
    if (!IsSuccessForThrottling(status_code)) return;
    for (int i = 0; i < 2; ++i) backoff_.NoteRequestResult(false);  // one of them takes the success back
}

Duration ThrottlingEntry::ReserveSendTime(TimeTicks earliest) {
    const TimeTicks now = TimeTicks::Now();
    // Send times never go backwards, because the window's release time is at least the last one
    // given out. That keeps the log sorted, which the trimming at its front and the look at its
    // back in HasRested rely on.
    const TimeTicks send_time = std::max({now, earliest, backoff_.ReleaseTime(), sliding_window_release_time_});
    send_log_.push_back(send_time);
    sliding_window_release_time_ = send_time;
    while (send_log_.front() + kSlidingWindow <= send_time || send_log_.size() > kMostSendsPerWindow) send_log_.pop_front();
    // With 20 sends reserved at 0 s, the release time becomes 2 s. The 21st caller gets 2 s as its
    // send time, the 20 old ones drop out of the log, and it is told to wait 2 s.
    if (send_log_.size() == kMostSendsPerWindow) sliding_window_release_time_ = send_log_.front() + kSlidingWindow;
    return send_time - now;
}

bool ThrottlingEntry::HasRested() const {
    // The last reserved time may still lie ahead, so an entry whose sender is waiting hasn't
    // rested either.
    return (send_log_.empty() || send_log_.back() + kSlidingWindow <= TimeTicks::Now()) && backoff_.CanForget();
}

std::string ThrottlingRegistry::IdForURL(const QURL& url) {
    if (!url.IsValid()) return url.PossiblyInvalidSpec();
    const auto replacements = URLReplacements().Clear(kUsername).Clear(kPassword).Clear(kQuery).Clear(kRef);
    // The path is lowercased too, so /A?x=1 and /a share one entry.
    return lowercaseAscii(url.WithReplacedParts(replacements).SpecOrEmpty());
}

std::shared_ptr<ThrottlingEntry> ThrottlingRegistry::EntryForURL(const QURL& url) {
    // This comes before the lookup, since collecting erases from the map and could take away the
    // very slot that the reference below points to.
    if (++registrations_since_collection_ == kRegistrationsBetweenCollections) Collect();
    const std::string id = IdForURL(url);
    std::shared_ptr<ThrottlingEntry>& entry = entries_[id];
    // A new slot holds null and falls through. So does a rested entry that nobody else holds: it
    // is replaced by a fresh one rather than reused.
    if (entry && (entry.use_count() > 1 || !entry->HasRested())) return entry;

    entry = std::make_shared<ThrottlingEntry>(id, net_log_);
    const std::string host = url.HostWithoutBrackets();
    if (!IsLoopbackHost(host)) return entry;
    entry->SwitchOffBackoff();  // somebody is writing that server
    if (!std::exchange(has_logged_loopback_, true) && net_log_)
        net_log_->AddGlobalEvent(NetLogEventType::THROTTLING_DISABLED_FOR_HOST, NetLog::MakeStringParameterCallback("host", &host));
    return entry;
}

void ThrottlingRegistry::Collect() {
    registrations_since_collection_ = 0;
    // A count of 1 means that the map is the sole owner. Beyond the limit, entries go in the order
    // of their ids, held or not; a holder keeps its object, but the next lookup makes another.
    std::erase_if(entries_, [](const auto& entry) { return entry.second.use_count() == 1 && entry.second->HasRested(); });
    while (entries_.size() > kMostThrottlingEntries) entries_.erase(entries_.begin());
}

}  // namespace net
