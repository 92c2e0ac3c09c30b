/*
 * Ends a session, in steps or at once, and finds out by pings whether the peer still answers. A
 * session first leaves the pool's choice, then loses the streams that can't go on, and drains when
 * nothing is left or an error strikes; DrainSession is where all these paths meet. A ping plans a
 * delayed check, which drains the session if neither an answer nor anything else has come in time.
 * Closing streams may lead back into this code, so the state changes before they are closed.
 */
#include <algorithm>

#include "net/base/hosts_and_ports.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/task_runner.h"
#include "net/spdy/session/spdy_session.h"
#include "net/spdy/session/spdy_session_pool.h"

namespace net {

namespace {

// How long a connection may be silent before it has to prove that it is alive, and how long it may take for that.
constexpr Duration kIdlePingThreshold = std::chrono::seconds(10);
constexpr Duration kHungInterval = std::chrono::seconds(10);

/// For what is still to be written when a session ends: the peer may have stopped reading.
constexpr Duration kLongestFarewell = std::chrono::seconds(10);

// The samples have to stay below this; those recorded here are 22 and 25.
constexpr int kErrorDetails = 37;
const HistogramSite kErrorDetail = HistogramSite::Enumeration("Net.SpdySessionErrorDetails2", kErrorDetails);
const HistogramSite kFirstPartyErrorDetail = HistogramSite::Enumeration("Net.SpdySessionErrorDetails_Quemba2", kErrorDetails);
const HistogramSite kClosedOnError = HistogramSite::Sparse("Net.SpdySession.ClosedOnError");
// Gets one sample for each session that drains, whatever the error.
const HistogramSite kBytesRead = HistogramSite::Counts("Net.SpdySession.BytesRead.OtherErrors", 1, 100000000, 50);
const HistogramSite kPingRTT = HistogramSite::Times("Net.SpdyPing.RTT", std::chrono::milliseconds(1), std::chrono::minutes(10), 100);

/// None for what isn't the peer's fault, or what it knows already.
std::optional<SpdyGoAwayStatus> GoAwayStatusForError(int error) {
    switch (error) {
        case OK:
        case ERR_ABORTED:
        case ERR_SOCKET_NOT_CONNECTED:
        case ERR_NETWORK_CHANGED:
        case ERR_CONNECTION_CLOSED:
        case ERR_CONNECTION_RESET:
        case ERR_HTTP_1_1_REQUIRED:
            return std::nullopt;
        case ERR_SPDY_COMPRESSION_ERROR:
            return SpdyGoAwayStatus::COMPRESSION_ERROR;
        case ERR_SPDY_FRAME_SIZE_ERROR:
            return SpdyGoAwayStatus::FRAME_SIZE_ERROR;
        case ERR_SPDY_FLOW_CONTROL_ERROR:
            return SpdyGoAwayStatus::FLOW_CONTROL_ERROR;
        case ERR_SPDY_INADEQUATE_TRANSPORT_SECURITY:
            return SpdyGoAwayStatus::INADEQUATE_SECURITY;
        // Also for a ping without an answer and for a certificate error, which have no status of
        // their own here.
        default:
            return SpdyGoAwayStatus::PROTOCOL_ERROR;
    }
}

}  // namespace

// ---- Going away

void SpdySession::MarkGoingAway(bool wants_http11) {
    // Noted even if the session is going away already, since a later GOAWAY may be the first to
    // ask for HTTP/1.1. The properties may be gone by now.
    const auto properties = settings_.http_server_properties.lock();
    if (wants_http11 && properties) properties->MarkNeedsHttp11(key_.host_port_pair);
    if (!IsAvailable()) return;
    availability_ = Availability::kGoingAway;
    // Comes after the change of state, so that the pool finds the session unavailable, and is
    // reached only once, as the check above stops later calls.
    pool_->MakeSessionUnavailable(*this);
}

void SpdySession::OnGoAwayFrame(SpdyStreamId last_accepted_stream_id, SpdyGoAwayStatus status) {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_GOAWAY, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("last_accepted_stream_id", int32_t(last_accepted_stream_id));
        parameters.Set("active_streams", int32_t(active_streams_.size()));
        parameters.Set("unclaimed_streams", int32_t(unclaimed_pushed_streams_.size()));
        parameters.Set("status", int32_t(status));
        return parameters;
    });
    const bool wants_http11 = status == SpdyGoAwayStatus::HTTP_1_1_REQUIRED;
    MarkGoingAway(wants_http11);
    // True only if the server names a stream and we have given out an id: the mark starts at 1.
    // Set before any stream is closed, because whoever is told of that may ask HasOnlyKeptWaiting.
    has_taken_requests_ = last_accepted_stream_id > 0 && stream_hi_water_mark_ > 1;
    // The server has done nothing for the streams above, whatever made it go.
    AbandonStreamsAfter(last_accepted_stream_id, ERR_SPDY_SERVER_REFUSED_STREAM);
    // The streams above are closed by now with an error of their own; this ends the accepted ones,
    // too. The call below then does nothing, as the session is draining.
    if (wants_http11) DrainSession(ERR_HTTP_1_1_REQUIRED, "HTTP_1_1_REQUIRED for stream.");
    FinishGoingAwayIfIdle();
}

// With streams 1, 3, 5 and 7 active and 3 as the last good one, 5 and 7 are closed. The search
// starts afresh each time, since closing one stream may remove others and leave a kept iterator
// dangling.
void SpdySession::AbandonStreamsAfter(SpdyStreamId last_good_stream_id, int error) {
    for (;;) {
        const auto entry = active_streams_.upper_bound(last_good_stream_id);
        if (entry == active_streams_.end()) break;
        LogAbandonedStream(*entry->second.stream, error);
        ++streams_abandoned_count_;
        CloseActiveStreamEntry(entry, error);
    }
    // When a ping fails, active streams get ERR_SPDY_PING_FAILED, but those still waiting count as
    // refused: nothing of them was ever sent, so they can be tried again elsewhere.
    const int error_for_unsent = error == ERR_ABORTED ? ERR_ABORTED : ERR_SPDY_SERVER_REFUSED_STREAM;
    while (!created_streams_.empty()) {
        const WeakPtr<SpdyStream> stream = created_streams_.front()->GetWeakPtr();
        LogAbandonedStream(*stream, error_for_unsent);
        CloseCreatedStream(stream, error_for_unsent);
    }
    // Done last, to cover frames queued while the streams were closing.
    write_queue_.DropWritesAfterStreamId(last_good_stream_id);
}

/// Pushes that nobody has claimed don't count: nobody will find them here any more.
void SpdySession::FinishGoingAwayIfIdle() {
    // Unclaimed pushes are among the active streams, so equal numbers mean that nobody uses any.
    // With three active and two unclaimed, one is still in use and the session stays.
    if (availability_ != Availability::kGoingAway || active_streams_.size() > unclaimed_pushed_streams_.size()) return;
    // OK sends no GOAWAY and spares the active streams, which is why the pushes are closed
    // separately below.
    DrainSession(OK, "Finished going away");
    while (!active_streams_.empty()) CloseActiveStreamEntry(active_streams_.begin(), ERR_ABORTED);
}

/// For a pool that is full, while others wait for a socket. It isn't free at once.
bool SpdySession::CloseOneIdleConnection() {
    // Stricter than FinishGoingAwayIfIdle: even an unclaimed push keeps the session here.
    if (IsIdle()) DrainSession(ERR_CONNECTION_CLOSED, "Closing idle connection.");
    return false;
}

// ---- The end

void SpdySession::DrainSession(int error, const std::string& description) {
    // The first error counts. Closing the streams below may bring further calls, which end here.
    if (IsDraining()) return;
    MarkGoingAway();
    if (const auto status = GoAwayStatusForError(error)) {
        SpdyGoAwayRecord record;
        // Streams that the peer has opened are pushes, so this names the last of those, or 0 if
        // there was none.
        record.last_good_stream_id = last_push_stream_id_;
        record.status = *status;
        record.description = description;
        QueueSessionFrame(HIGHEST, SpdyFrameType::GOAWAY, framer_->framer().SerializeGoAway(record));
    }
    availability_ = Availability::kDraining;
    error_on_close_ = error;
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_CLOSE, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("net_error", error);
        parameters.Set("description", description);
        return parameters;
    });
    // Net errors are negative, and the histogram takes them as positive numbers; OK counts as 0.
    kClosedOnError.Add(-error);
    kBytesRead.Add(total_bytes_received_);
    // No id is above kLastStreamId, so OK leaves the active streams alone; with 0 all of them go,
    // as ids start at 1. Streams still waiting for an id are closed either way.
    AbandonStreamsAfter(error == OK ? kLastStreamId : 0, error);
    MaybePostWriteLoop();  // which writes what is queued, and then asks the pool to destroy the session
    GetCurrentThreadTaskRunner()->PostDelayedTask(GetWeakPtr().Bind([this] { pool_->RemoveUnavailableSession(*this); }), kLongestFarewell);
}

// A single https request over a connection with a certificate error ends the session for
// everybody: its streams get the certificate error, the caller a protocol error. Plain http
// requests may go on using it.
int SpdySession::CheckSecureAccess(const QURL& url) {
    if (!is_secure_ || certificate_error_ == OK || !url.IsSecureScheme()) return OK;
    constexpr int kRequestForSecureContentOverInsecureSession = 25;
    RecordProtocolError(kRequestForSecureContentOverInsecureSession);
    DrainSession(certificate_error_, "Tried to get SPDY stream for secure content over an unauthenticated session.");
    return ERR_SPDY_PROTOCOL_ERROR;
}

void SpdySession::RecordProtocolError(int detail) const {
    kErrorDetail.Add(detail);
    if (IsFirstPartyServiceHost(key_.host_port_pair.host, settings_.first_party_domain)) kFirstPartyErrorDetail.Add(detail);
}

// ---- Is anybody there?

void SpdySession::SendLivenessPing() {
    // Only one ping of ours is under way at a time, so the round trip can be measured from the
    // last one sent.
    if (pings_in_flight_ == 0 && settings_.enable_ping_checks) SendPing(next_ping_id_, false);
}

void SpdySession::SendLivenessPingIfSilent() {
    if (settings_.time_source() - last_read_time_ > kIdlePingThreshold) SendLivenessPing();
}

static void LogPing(const BoundNetLog& net_log, const char* type, uint64_t id, bool is_ack) {
    net_log.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_PING, [=](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("unique_id", int32_t(id));
        parameters.Set("type", type);
        parameters.Set("is_ack", is_ack);
        return parameters;
    });
}

void SpdySession::SendPing(uint64_t id, bool is_ack) {
    QueueSessionFrame(HIGHEST, SpdyFrameType::PING, framer_->CreatePingFrame(id, is_ack));
    LogPing(net_log_, "sent", id, is_ack);
    if (is_ack) return;
    // Stays odd, since in SPDY the parity of an id tells whose ping it is.
    next_ping_id_ += 2;
    ++pings_in_flight_;
    last_ping_sent_time_ = settings_.time_source();
    // If a ping goes out at 100 s while an upload is reckoned to take until 130 s, the answer is
    // due at 140 s and not at 110 s.
    ping_answer_due_ = std::max(last_ping_sent_time_, all_sent_by_) + kHungInterval;
    PlanToCheckPingStatus();
}

void SpdySession::OnPingFrame(uint64_t id, bool is_ack) {
    LogPing(net_log_, "received", id, is_ack);
    // In SPDY an even id is the server's own ping, which goes back with the same id, while an odd
    // one answers ours.
    const bool is_question = GetProtocolVersion() >= HTTP2 ? !is_ack : id % 2 == 0;
    if (is_question) return SendPing(id, true);
    if (--pings_in_flight_ < 0) {
        constexpr int kUnexpectedPing = 22;
        RecordProtocolError(kUnexpectedPing);
        DrainSession(ERR_SPDY_PROTOCOL_ERROR, "pings_in_flight_ is < 0.");
        // Back to 0, so that a check still pending stops instead of planning another.
        pings_in_flight_ = 0;
    } else if (pings_in_flight_ == 0) {
        kPingRTT.AddTime(settings_.time_source() - last_ping_sent_time_);
    }
}

void SpdySession::PlanToCheckPingStatus() {
    // One check at a time is enough: it reads the current deadline when it runs, and plans itself
    // anew if that has moved.
    if (!std::exchange(ping_check_pending_, true)) PostPingCheck(kHungInterval);
}

void SpdySession::PostPingCheck(Duration delay) {
    GetCurrentThreadTaskRunner()->PostDelayedTask(GetWeakPtr().Bind([this] { CheckPingStatus(); }), delay);
}

/// That something could be written is no sign of life: a dead line takes it, too.
void SpdySession::CheckPingStatus() {
    // Clearing the flag lets the next ping plan a check again.
    if (pings_in_flight_ == 0) {
        ping_check_pending_ = false;
        return;
    }
    // Anything read puts off the end. If the answer is due at 140 s but something came at 135 s, a
    // check at 140 s finds 5 s left and looks again at 145 s.
    const Duration left = std::max(ping_answer_due_, last_read_time_ + kHungInterval) - settings_.time_source();
    if (left <= Duration()) return DrainSession(ERR_SPDY_PING_FAILED, "Failed ping.");
    PostPingCheck(left);
}

}  // namespace net
