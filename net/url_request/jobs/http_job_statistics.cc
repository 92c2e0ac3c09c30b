/*
 * Times a job and counts its bytes, and adds the results to histograms. A clock is cleared as it
 * is read, so a repeated call records nothing until the clock is started again. The total time is
 * split by how the job ended, by whether the cache answered and, for first-party hosts, by whether
 * QUIC was used. Packet times are gathered while the body is read and reported later, when an SDCH
 * statistic is asked for.
 */
#include "net/base/hosts_and_ports.h"
#include "net/http/session/http_network_session.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/url_request/jobs/http_job.h"
#include "net/url_request/url_request_context.h"

namespace net {

using namespace std::chrono_literals;

static const HistogramSite kTimeToFirstByte = HistogramSite::Times("Net.HttpTimeToFirstByte", 10ms, 3min);
static const HistogramSite kTotalTime = HistogramSite::Times("Net.HttpJob.TotalTime");
static const HistogramSite kTotalTimeSuccess = HistogramSite::Times("Net.HttpJob.TotalTimeSuccess");
static const HistogramSite kTotalTimeCancel = HistogramSite::Times("Net.HttpJob.TotalTimeCancel");
static const HistogramSite kTotalTimeCached = HistogramSite::Times("Net.HttpJob.TotalTimeCached");
static const HistogramSite kTotalTimeNotCached = HistogramSite::Times("Net.HttpJob.TotalTimeNotCached");
static const HistogramSite kPrefetchBytes = HistogramSite::Counts("Net.Prefetch.PrefilterBytesReadFromNetwork");

// Of the maker's own services; [0] without QUIC, [1] with it.
static const HistogramSite kFirstPartyTotalTime[] = {
    HistogramSite::Times("Net.HttpJob.TotalTime.NotQuic", 10ms, 3min),
    HistogramSite::Times("Net.HttpJob.TotalTime.Quic", 10ms, 3min),
};
static const HistogramSite kFirstPartyTotalTimeCached[] = {
    HistogramSite::Times("Net.HttpJob.TotalTimeCached.NotQuic", 10ms, 3min),
    HistogramSite::Times("Net.HttpJob.TotalTimeCached.Quic", 10ms, 3min),
};
static const HistogramSite kFirstPartyTotalTimeNotCached[] = {
    HistogramSite::Times("Net.HttpJob.TotalTimeNotCached.NotQuic", 10ms, 3min),
    HistogramSite::Times("Net.HttpJob.TotalTimeNotCached.Quic", 10ms, 3min),
};

static const HistogramSite kSdchDecodedBytes = HistogramSite::Counts("Sdch3.Network_Decode_Bytes_Processed_b", 500, 100000, 100);
static const HistogramSite kSdchExperimentDecode = HistogramSite::Times("Sdch3.Experiment3_Decode", 20ms, 10min, 100);
static const HistogramSite kSdchExperimentHoldback = HistogramSite::Times("Sdch3.Experiment3_Holdback", 20ms, 10min, 100);

void URLRequestHttpJob::StartFirstByteClock() {
    // A clock that already runs is left alone, so a second start does not shorten the measured
    // time.
    if (first_byte_clock_start_.IsNull()) first_byte_clock_start_ = Time::Now();
}

void URLRequestHttpJob::RecordTimeToFirstByte() {
    if (!first_byte_clock_start_.IsNull()) kTimeToFirstByte.AddTime(Time::Now() - std::exchange(first_byte_clock_start_, {}));
}

void URLRequestHttpJob::RecordTotalTime(DoneCause cause) {
    // A job whose transaction clock never started, or was already read, records nothing here, not
    // even its prefetch bytes.
    if (transaction_start_time_.IsNull()) return;
    const Duration total = TimeTicks::Now() - std::exchange(transaction_start_time_, {});
    kTotalTime.AddTime(total);
    (cause == DoneCause::kFinished ? kTotalTimeSuccess : kTotalTimeCancel).AddTime(total);
    // A job that ends before its headers are accepted counts only in the total and in success or
    // cancel. The cached and uncached samples together can therefore be fewer than the total ones.
    if (response_info_) {
        // The request may be gone by now; without it, or without session settings, the host does
        // not count as first-party.
        const HttpNetworkSessionSettings* const session = request() ? request()->RequestContext()->GetSessionParams() : nullptr;
        const bool is_first_party = session && IsFirstPartyServiceHost(request_info_.url.Part(kHost), session->first_party_domain);
        const bool over_quic = response_info_->connection_kind == ConnectionKind::kQUIC1SPDY3;
        const bool is_cached = response_info_->from_cache;
        (is_cached ? kTotalTimeCached : kTotalTimeNotCached).AddTime(total);
        if (is_first_party) {
            // The bool serves as the index: false picks [0], true picks [1].
            kFirstPartyTotalTime[over_quic].AddTime(total);
            (is_cached ? kFirstPartyTotalTimeCached : kFirstPartyTotalTimeNotCached)[over_quic].AddTime(total);
        }
    }
    // Asks the job's own is_from_cache_, since response_info_ may be null here.
    if (request_info_.load_flags & LOAD_PREFETCH && !is_from_cache_) kPrefetchBytes.Add(raw_byte_count());
}

void URLRequestHttpJob::NotePacketTimes() {
    if (!measures_packets_) return;
    last_packet_time_ = Time::Now();
    // A count of 0 marks the first packet. If the raw total is 1000 at the first call and 3000 at
    // the second, the first sets both times, the second moves only the last one, and 3000 bytes
    // remain.
    if (bytes_in_packets_ == 0) first_packet_time_ = last_packet_time_;
    bytes_in_packets_ = raw_byte_count();
}

void URLRequestHttpJob::RecordSdchPacketStats(SdchPacketStatistic statistic) const {
    // Null when no packet was measured. After a single packet both times are equal, and the
    // duration is 0.
    if (last_packet_time_.IsNull()) return;
    const Duration packets_took = last_packet_time_ - first_packet_time_;
    if (statistic == SdchPacketStatistic::kDecode) kSdchDecodedBytes.Add(bytes_in_packets_);
    if (statistic == SdchPacketStatistic::kExperimentDecode) kSdchExperimentDecode.AddTime(packets_took);
    if (statistic == SdchPacketStatistic::kExperimentHoldback) kSdchExperimentHoldback.AddTime(packets_took);
}

}  // namespace net
