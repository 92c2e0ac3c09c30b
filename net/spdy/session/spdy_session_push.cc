#include "net/spdy/session/http_messages.h"
#include "net/spdy/session/spdy_session.h"

namespace net {

static constexpr size_t kMaxPushedStreams = 1000;

void SpdySession::OnSynStreamFrame(SpdyStreamId stream_id, SpdyStreamId associated_to_stream_id, uint8_t priority, bool fin,
                                   bool unidirectional, const SpdyHeaderBlock& headers) {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_PUSHED_SYN_STREAM, [&](NetLogDetailLevel level) {
        DictValue parameters;
        parameters.Set("headers", DescribeSpdyHeaders(headers, level));
        parameters.Set("fin", fin);
        parameters.Set("unidirectional", unidirectional);
        parameters.Set("priority", int32_t(priority));
        parameters.Set("stream_id", int32_t(stream_id));
        parameters.Set("associated_stream", int32_t(associated_to_stream_id));
        return parameters;
    });
    // One block says what the request would have been, and begins the response.
    SpdyHeaderBlock request_headers, response_headers;
    for (const auto& [name, value] : headers) {
        const bool is_of_request = GetProtocolVersion() < SPDY3 ? name == "url" : name == ":host" || name == ":scheme" || name == ":path";
        (is_of_request ? request_headers : response_headers).emplace(name, value);
    }
    if (!AcceptPushedStream(stream_id, associated_to_stream_id, priority, request_headers)) return;
    if (ActiveStream* const active = FindActive(stream_id)) DeliverFirstResponseHeaders(response_headers, *active->stream);
}

void SpdySession::OnPushPromiseFrame(SpdyStreamId stream_id, SpdyStreamId promised_stream_id, const SpdyHeaderBlock& headers) {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_RECV_PUSH_PROMISE, [&](NetLogDetailLevel level) {
        DictValue parameters;
        parameters.Set("headers", DescribeSpdyHeaders(headers, level));
        parameters.Set("id", int32_t(stream_id));
        parameters.Set("promised_stream_id", int32_t(promised_stream_id));
        return parameters;
    });
    AcceptPushedStream(promised_stream_id, stream_id, 0, headers);
}

bool SpdySession::AcceptPushedStream(SpdyStreamId stream_id, SpdyStreamId associated_id, uint8_t spdy_priority,
                                     const SpdyHeaderBlock& headers) {
    const std::string id_text = std::to_string(stream_id), associated_text = std::to_string(associated_id);
    if (stream_id % 2 == 1) {
        LogWarning("Received invalid push stream id " + id_text);
        if (GetProtocolVersion() > SPDY2) CloseSessionOnError(ERR_SPDY_PROTOCOL_ERROR, "Odd push stream id.");
        return false;
    }
    if (GetProtocolVersion() > SPDY2 && stream_id <= last_push_stream_id_) {
        LogWarning("Received push stream id lesser or equal to the last accepted before " + id_text);
        CloseSessionOnError(ERR_SPDY_PROTOCOL_ERROR, "New push stream id must be greater than the last accepted.");
        return false;
    }
    if (IsStreamActive(stream_id)) {
        LogWarning("Received push for active stream " + id_text);
        return false;
    }
    last_push_stream_id_ = stream_id;
    const PriorityLevel priority = PriorityLevelFromSpdyPriority(spdy_priority);
    const auto refuse = [&](SpdyRstStreamStatus status, const std::string& reason) {
        SendRstStream(stream_id, priority, status, reason);
        return false;
    };
    if (!IsAvailable()) return refuse(SpdyRstStreamStatus::REFUSED_STREAM, "push stream request received when going away");
    if (associated_id == 0)
        return refuse(SpdyRstStreamStatus::REFUSED_STREAM, "Received invalid associated stream id 0 for pushed stream " + id_text);

    ++streams_pushed_count_;
    const QURL url = BuildUrlFromSpdyHeaders(headers, GetProtocolVersion());
    if (!url.IsValid()) return refuse(SpdyRstStreamStatus::PROTOCOL_ERROR, "Pushed stream url was invalid: " + url.PossiblyInvalidSpec());
    ActiveStream* const associated = FindActive(associated_id);
    if (!associated) return refuse(SpdyRstStreamStatus::INVALID_STREAM, "Received push for inactive associated stream " + associated_text);
    // A server speaks only for itself, but for a proxy that we trust with all that isn't secure.
    if (settings_.trusted_proxy == key_.host_port_pair) {
        if (url.HasScheme("https"))
            return refuse(SpdyRstStreamStatus::REFUSED_STREAM, "Rejected push of Cross Origin HTTPS content " + associated_text);
    } else if (url.OriginOnly() != associated->stream->GetUrlFromHeaders().OriginOnly()) {
        return refuse(SpdyRstStreamStatus::REFUSED_STREAM, "Rejected Cross Origin Push Stream " + associated_text);
    }
    if (unclaimed_pushed_streams_.contains(url))
        return refuse(SpdyRstStreamStatus::PROTOCOL_ERROR, "Received duplicate pushed stream with url: " + url.SpecOrEmpty());

    if (pushed_stream_count_ >= kMaxPushedStreams) return refuse(SpdyRstStreamStatus::REFUSED_STREAM, "Stream concurrency limit reached.");

    auto stream = std::make_unique<SpdyStream>(SPDY_PUSH_STREAM, GetWeakPtr(), url, priority, stream_initial_send_window_size_,
                                               settings_.stream_max_recv_window_size, net_log_);
    SpdyStream& pushed = *stream;
    pushed.set_stream_id(stream_id);
    AddHeaderBytes(GetProtocolVersion() >= HTTP2 ? *associated->stream : pushed);
    unclaimed_pushed_streams_[url] = {stream_id, settings_.time_source()};
    SweepUnclaimedPushedStreams();
    AddActiveStream(std::move(stream));
    pushed.OnPushPromiseHeadersReceived();
    ++pushed_stream_count_;
    return true;
}

SpdySession::UnclaimedPushedStreams::iterator SpdySession::FindUnclaimed(const SpdyStream& stream) {
    const auto unclaimed = unclaimed_pushed_streams_.find(stream.url());
    return unclaimed != unclaimed_pushed_streams_.end() && unclaimed->second.stream_id == stream.stream_id()
               ? unclaimed
               : unclaimed_pushed_streams_.end();
}

void SpdySession::ForgetUnclaimed(UnclaimedPushedStreams::iterator unclaimed) {
    unclaimed_data_size_ -= unclaimed->second.data_size;
    unclaimed_pushed_streams_.erase(unclaimed);
}

/// What nobody has asked for must not take up the window that the requests share, of which up to a half waits to be given back. Otherwise
/// the stream is gone.
bool SpdySession::KeepsWithinUnclaimedLimit(const SpdyStream& stream, size_t more_data) {
    const auto unclaimed = stream.type() == SPDY_PUSH_STREAM ? FindUnclaimed(stream) : unclaimed_pushed_streams_.end();
    if (unclaimed == unclaimed_pushed_streams_.end()) return true;
    unclaimed->second.data_size += more_data;
    unclaimed_data_size_ += more_data;
    if (unclaimed_data_size_ <= size_t(settings_.session_max_recv_window_size / 4)) return true;
    ResetStream(stream.stream_id(), SpdyRstStreamStatus::REFUSED_STREAM, "Too much data that nobody has claimed.");
    return false;
}

/// Those that nobody has asked for in all that time.
void SpdySession::SweepUnclaimedPushedStreams() {
    const TimeTicks now = settings_.time_source();
    if (now < next_push_sweep_time_) return;
    next_push_sweep_time_ = now + kUnclaimedPushLifetime;
    std::vector<SpdyStreamId> expired;
    for (const auto& [url, pushed] : unclaimed_pushed_streams_)
        if (pushed.created < now - kUnclaimedPushLifetime) expired.push_back(pushed.stream_id);
    for (const SpdyStreamId stream_id : expired) {
        const ActiveStream* const active = FindActive(stream_id);
        if (!active) continue;
        LogAbandonedStream(*active->stream, ERR_INVALID_SPDY_STREAM);
        ++streams_abandoned_count_;
        ResetStream(stream_id, SpdyRstStreamStatus::REFUSED_STREAM, "Stream not claimed.");
    }
}

int SpdySession::ClaimPushedStream(const QURL& url, WeakPtr<SpdyStream>& stream, const BoundNetLog& net_log) {
    stream = {};
    if (IsDraining()) return ERR_SPDY_SERVER_REFUSED_STREAM;  // another connection will take it
    if (const int result = CheckSecureAccess(url); result != OK) return result;
    const auto unclaimed = unclaimed_pushed_streams_.find(url);
    if (unclaimed == unclaimed_pushed_streams_.end()) return OK;
    const SpdyStreamId stream_id = unclaimed->second.stream_id;
    ForgetUnclaimed(unclaimed);
    ActiveStream* const active = FindActive(stream_id);
    if (!active) return OK;
    net_log.LogEventWithParameters(NetLogEventType::HTTP2_STREAM_ADOPTED_PUSH_STREAM, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("stream_id", int32_t(stream_id));
        parameters.Set("url", url.SpecWithoutCredentialsAndRef());
        return parameters;
    });
    ++streams_pushed_and_claimed_count_;
    stream = active->stream->GetWeakPtr();
    return OK;
}

}  // namespace net
