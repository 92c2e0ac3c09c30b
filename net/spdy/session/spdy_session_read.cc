#include "net/http/http_server_properties.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/task_runner.h"
#include "net/spdy/session/http_messages.h"
#include "net/spdy/session/spdy_session.h"

namespace net {

namespace {

constexpr int kReadSize = 8192;  // the size of the read buffer
// When others on the thread get a turn.
constexpr int kYieldAfterBytesRead = 32768;
constexpr Duration kYieldAfter = std::chrono::milliseconds(50);

constexpr size_t kMaxConcurrentStreamsLimit = 256;  // whatever the server offers
// Many answers can be owed to a peer that asks without end and never reads them.
constexpr size_t kMostQueuedWrites = 10000;

const HistogramSite kBytesReadEOF = HistogramSite::Counts("Net.SpdySession.BytesRead.EOF", 1, 100000000, 50);
const HistogramSite kCompression = HistogramSite::Linear("Net.SpdySynStreamCompressionPercentage", 1, 101, 102);

struct FramerErrorMeaning {
    int detail, net_error;
};
constexpr FramerErrorMeaning kFramerErrors[] = {
    {0, OK},
    {1, ERR_SPDY_PROTOCOL_ERROR},     // INVALID_CONTROL_FRAME
    {2, ERR_SPDY_FRAME_SIZE_ERROR},   // CONTROL_PAYLOAD_TOO_LARGE
    {3, ERR_SPDY_COMPRESSION_ERROR},  // ZLIB_INIT_FAILURE
    {4, ERR_SPDY_PROTOCOL_ERROR},     // UNSUPPORTED_VERSION
    {5, ERR_SPDY_COMPRESSION_ERROR},  // DECOMPRESS_FAILURE
    {6, ERR_SPDY_COMPRESSION_ERROR},  // COMPRESS_FAILURE
    {29, ERR_SPDY_PROTOCOL_ERROR},    // GOAWAY_DATA_REJECTED
    {30, ERR_SPDY_PROTOCOL_ERROR},    // RST_STREAM_DATA_REJECTED
    {8, ERR_SPDY_PROTOCOL_ERROR},     // SPDY_INVALID_DATA_FRAME_FLAGS
    {9, ERR_SPDY_PROTOCOL_ERROR},     // SPDY_INVALID_CONTROL_FRAME_FLAGS
    {31, ERR_SPDY_PROTOCOL_ERROR},    // UNEXPECTED_FRAME
};

DictValue StreamParameters(SpdyStreamId stream_id) {
    DictValue parameters;
    parameters.Set("stream_id", int32_t(stream_id));
    return parameters;
}

auto HeadersParameters(SpdyStreamId stream_id, bool fin, const SpdyHeaderBlock& headers) {
    return [=, &headers](NetLogDetailLevel level) {
        DictValue parameters = StreamParameters(stream_id);
        parameters.Set("headers", DescribeSpdyHeaders(headers, level));
        parameters.Set("fin", fin);
        return parameters;
    };
}

/// A hint or a "go on" before the response itself.
bool IsInformational(const SpdyHeaderBlock& headers) {
    const auto status = headers.find(":status");
    return status != headers.end() && status->second.size() == 3 && status->second.starts_with('1');
}

}  // namespace

// ---- The loop

void SpdySession::PumpReadLoop(ReadState expected_state, int result) {
    Check(!in_io_loop_, "!in_io_loop_");
    if (IsDraining()) return;
    Check(read_state_ == expected_state, "read_state_ == expected_state");
    in_io_loop_ = true;
    const TimeTicks yield_after = settings_.time_source() + kYieldAfter;
    int bytes_read = 0;
    for (;;) {
        if (read_state_ == ReadState::kRead) {
            result = DoRead();
        } else {
            bytes_read += std::max(result, 0);
            result = DoReadComplete(result);
        }
        if (IsDraining() || result == ERR_IO_PENDING) break;
        if (read_state_ == ReadState::kRead && (bytes_read > kYieldAfterBytesRead || settings_.time_source() > yield_after)) {
            GetCurrentThreadTaskRunner()->PostTask(GetWeakPtr().Bind([this] { PumpReadLoop(ReadState::kRead, OK); }));
            break;
        }
    }
    in_io_loop_ = false;
}

int SpdySession::DoRead() {
    read_state_ = ReadState::kReadComplete;
    return connection_->socket()->Read(read_buffer_, kReadSize,
                                       GetWeakPtr().Bind([this](int result) { PumpReadLoop(ReadState::kReadComplete, result); }));
}

int SpdySession::DoReadComplete(int result) {
    if (result == 0) {
        kBytesReadEOF.Add(total_bytes_received_);
        DrainSession(ERR_CONNECTION_CLOSED, "Connection closed");
        return ERR_CONNECTION_CLOSED;
    }
    if (result < 0) {
        DrainSession(result, "result is < 0.");
        return result;
    }
    total_bytes_received_ += result;
    last_read_time_ = settings_.time_source();
    std::string_view bytes(read_buffer_->data(), size_t(result));
    while (!bytes.empty() && !IsDraining()) bytes.remove_prefix(framer_->ProcessInput(bytes));
    if (write_queue_.GetSize() >= kMostQueuedWrites + created_streams_.size())  // which wait in there, too
        DrainSession(ERR_SPDY_PROTOCOL_ERROR, "The peer reads none of the answers that it asks for.");
    read_state_ = ReadState::kRead;
    return OK;
}

// ---- Faults

void SpdySession::OnFramerError(SpdyFramerError error) {
    const size_t code = size_t(error);
    const FramerErrorMeaning meaning =
        code < std::size(kFramerErrors) ? kFramerErrors[code] : FramerErrorMeaning{-1, ERR_SPDY_PROTOCOL_ERROR};
    RecordProtocolError(meaning.detail);
    DrainSession(meaning.net_error, "Framer error: " + std::to_string(code) + " (" + SpdyFramer::ErrorCodeToString(error) + ").");
}

void SpdySession::OnStreamError(SpdyStreamId stream_id, const std::string& description) {
    if (IsStreamActive(stream_id))
        ResetStream(stream_id, SpdyRstStreamStatus::PROTOCOL_ERROR, description);
    else
        SendRstStream(stream_id, IDLE, SpdyRstStreamStatus::PROTOCOL_ERROR, description);
}

bool SpdySession::OnUnknownFrame(SpdyStreamId stream_id, int /*wire_type*/) {
    return stream_id <= (stream_id % 2 ? stream_hi_water_mark_ : last_push_stream_id_);
}

SpdySession::ActiveStream* SpdySession::FindActive(SpdyStreamId stream_id) {
    const auto entry = active_streams_.find(stream_id);
    return entry == active_streams_.end() ? nullptr : &entry->second;
}

void SpdySession::FailStream(ActiveStream& active, const std::string& description) {
    active.stream->LogStreamError(ERR_SPDY_PROTOCOL_ERROR, description);
    ResetStream(active.stream->stream_id(), SpdyRstStreamStatus::PROTOCOL_ERROR, description);
}

void SpdySession::OnRstStreamFrame(SpdyStreamId stream_id, SpdyRstStreamStatus status) {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_RST_STREAM, [&](NetLogDetailLevel) {
        DictValue parameters = StreamParameters(stream_id);
        parameters.Set("status", int32_t(status));
        parameters.Set("description", "");
        return parameters;
    });
    const auto entry = active_streams_.find(stream_id);
    if (entry == active_streams_.end()) return LogWarning("Received RST for invalid stream" + std::to_string(stream_id));
    SpdyStream& stream = *entry->second.stream;

    const std::string with_status = " with status: " + std::to_string(int(status));
    if (status == SpdyRstStreamStatus::INVALID) {
        stream.OnDataReceived(nullptr);
    } else if (status == SpdyRstStreamStatus::INTERNAL_ERROR && stream.IsResponseComplete()) {
        // A server may answer before it has read all of the request, and then tell us to stop: with "no error", which the framer reports
        // like this.
        CloseActiveStreamEntry(entry, OK);
    } else if (status == SpdyRstStreamStatus::REFUSED_STREAM) {
        CloseActiveStreamEntry(entry, ERR_SPDY_SERVER_REFUSED_STREAM);
    } else if (status == SpdyRstStreamStatus::HTTP_1_1_REQUIRED) {
        stream.LogStreamError(ERR_HTTP_1_1_REQUIRED, "SPDY session closed because of stream" + with_status);
        MarkGoingAway(true);
        CloseActiveStreamEntry(entry, ERR_SPDY_SERVER_REFUSED_STREAM);  // of the others nobody knows what became
        DrainSession(ERR_HTTP_1_1_REQUIRED, "HTTP_1_1_REQUIRED for stream.");
    } else {
        constexpr int kRstStreamForActiveStream = 23;
        RecordProtocolError(kRstStreamForActiveStream);
        stream.LogStreamError(ERR_SPDY_PROTOCOL_ERROR, "SPDY stream closed" + with_status);
        CloseActiveStreamEntry(entry, ERR_SPDY_PROTOCOL_ERROR);
    }
}

// ---- Responses

void SpdySession::OnSynReplyFrame(SpdyStreamId stream_id, bool fin, const SpdyHeaderBlock& headers) {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_SYN_REPLY, HeadersParameters(stream_id, fin, headers));
    ActiveStream* const active = FindActive(stream_id);
    if (!active) return;
    AddHeaderBytes(*active->stream);
    if (GetProtocolVersion() >= HTTP2) return FailStream(*active, "HTTP/2 wasn't expecting SYN_REPLY.");
    if (!std::exchange(active->waiting_for_reply, false)) return FailStream(*active, "Received duplicate SYN_REPLY for stream.");
    DeliverFirstResponseHeaders(headers, *active->stream);
}

void SpdySession::OnHeadersFrame(SpdyStreamId stream_id, bool, uint8_t, SpdyStreamId, bool, bool fin, const SpdyHeaderBlock& headers) {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_RECV_HEADERS, HeadersParameters(stream_id, fin, headers));
    ActiveStream* const active = FindActive(stream_id);
    if (!active) return LogWarning("Received HEADERS for invalid stream " + std::to_string(stream_id));
    SpdyStream& stream = *active->stream;
    AddHeaderBytes(stream);
    if (active->waiting_for_reply && GetProtocolVersion() < HTTP2) return FailStream(*active, "Was expecting SYN_REPLY, not HEADERS.");
    if ((active->waiting_for_reply || stream.IsReservedRemote()) && IsInformational(headers)) return;  // the response is still to come
    if (std::exchange(active->waiting_for_reply, false) || stream.IsReservedRemote()) return DeliverFirstResponseHeaders(headers, stream);
    if (fin && GetProtocolVersion() >= HTTP2) return;  // trailers: nobody asks what they say, and the end of the data follows
    stream.OnAdditionalResponseHeadersReceived(headers);
}

/// The stream may be gone afterwards.
void SpdySession::DeliverFirstResponseHeaders(const SpdyHeaderBlock& headers, SpdyStream& stream) {
    stream.OnInitialResponseHeadersReceived(headers, Time::Now(), settings_.time_source());
}

void SpdySession::OnDataFrameStart(SpdyStreamId stream_id, size_t, bool) {
    if (ActiveStream* const active = FindActive(stream_id)) active->stream->AddRawReceivedBytes(GetDataFrameMinimumSize());
}

void SpdySession::OnDataPayload(SpdyStreamId stream_id, std::string_view data, bool fin) {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_RECV_DATA, [&](NetLogDetailLevel) {
        DictValue parameters = StreamParameters(stream_id);
        parameters.Set("size", int32_t(data.size()));
        parameters.Set("fin", fin);
        return parameters;
    });
    std::unique_ptr<SpdyBuffer> buffer;  // none at the end
    if (!data.empty()) {
        buffer = std::make_unique<SpdyBuffer>(data);
        if (flow_control_state_ == FLOW_CONTROL_STREAM_AND_SESSION) {
            DecreaseRecvWindowSize(int32_t(data.size()));
            // Also when nobody wants the data any more, the window comes back.
            buffer->AddConsumeCallback(
                GetWeakPtr().Bind([this](size_t size, SpdyBuffer::ConsumeSource) { IncreaseRecvWindowSize(int32_t(size)); }));
        }
    }
    ActiveStream* const active = FindActive(stream_id);
    if (!active) return;
    active->stream->AddRawReceivedBytes(data.size());
    if (active->waiting_for_reply) return FailStream(*active, "Data received before SYN_REPLY.");
    if (KeepsWithinUnclaimedLimit(*active->stream, data.size())) active->stream->OnDataReceived(std::move(buffer));
}

void SpdySession::OnDataPadding(SpdyStreamId stream_id, size_t length) {
    if (flow_control_state_ != FLOW_CONTROL_STREAM_AND_SESSION) return;
    DecreaseRecvWindowSize(int32_t(length));
    IncreaseRecvWindowSize(int32_t(length));
    if (ActiveStream* const active = FindActive(stream_id)) active->stream->OnPaddingConsumed(length);
}

// ---- Settings

void SpdySession::OnSettingsFrameStart(bool clear_persisted) {
    const auto properties = settings_.http_server_properties.lock();
    if (clear_persisted && properties) properties->ForgetSpdySettings(key_.host_port_pair);
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_RECV_SETTINGS, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("host", key_.host_port_pair.Text());
        parameters.Set("clear_persisted", clear_persisted);
        return parameters;
    });
    if (GetProtocolVersion() < HTTP2) return;
    SpdySettingsRecord ack;
    ack.is_ack = true;
    QueueSessionFrame(HIGHEST, SpdyFrameType::SETTINGS, framer_->framer().SerializeSettings(ack));
}

void SpdySession::OnSettingEntry(SpdySettingsId id, uint8_t flags, uint32_t value) {
    ApplySetting(id, value);
    if (const auto properties = settings_.http_server_properties.lock())
        properties->RememberSpdySetting(key_.host_port_pair, id, SpdySettingsFlags(flags), value);
    received_settings_ = true;
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_RECV_SETTING, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("id", SpdyProtocol::SerializeSettingId(GetProtocolVersion(), id));
        parameters.Set("flags", int32_t(flags));
        parameters.Set("value", int32_t(value));
        return parameters;
    });
}

void SpdySession::ApplySetting(SpdySettingsId id, uint32_t value) {
    if (id == SpdySettingsId::MAX_CONCURRENT_STREAMS) {
        const bool is_unlimited = value == 0 && GetProtocolVersion() < HTTP2;
        max_concurrent_streams_ = is_unlimited ? SIZE_MAX : std::min<size_t>(value, kMaxConcurrentStreamsLimit);
        MaybePostWriteLoop();
    } else if (id == SpdySettingsId::INITIAL_WINDOW_SIZE) {
        ApplyInitialWindowSize(value);
    } else if (id == SpdySettingsId::HEADER_TABLE_SIZE && GetProtocolVersion() >= HTTP2) {
        framer_->framer().ApplyHeaderTableSizeSetting(value);  // header blocks are made after the acknowledgement
    }
}

void SpdySession::ApplyInitialWindowSize(uint32_t size) {
    if (flow_control_state_ == FLOW_CONTROL_NONE)
        return net_log_.LogEvent(NetLogEventType::HTTP2_SESSION_INITIAL_WINDOW_SIZE_NO_FLOW_CONTROL);
    if (size > uint32_t(INT32_MAX))
        return net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_INITIAL_WINDOW_SIZE_OUT_OF_RANGE,
                                               NetLog::MakeIntParameterCallback("initial_window_size", int32_t(size)));
    const int32_t delta = int32_t(size) - stream_initial_send_window_size_;
    stream_initial_send_window_size_ = int32_t(size);
    std::vector<WeakPtr<SpdyStream>> streams;  // any of them may go, and take others with it
    for (const auto& [id, active] : active_streams_) streams.push_back(active.stream->GetWeakPtr());
    for (const auto& created : created_streams_) streams.push_back(created->GetWeakPtr());
    for (const auto& stream : streams)
        if (stream) stream->AdjustSendWindowSize(delta);
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_UPDATE_STREAMS_SEND_WINDOW_SIZE,
                                    NetLog::MakeIntParameterCallback("delta_window_size", delta));
}

void SpdySession::OnSendCompressedFrame(SpdyStreamId, SpdyFrameType type, size_t uncompressed_length, size_t frame_length) {
    if ((type != SpdyFrameType::SYN_STREAM && type != SpdyFrameType::HEADERS) || uncompressed_length == 0) return;
    const int64_t compressed = int64_t(frame_length) - int64_t(SpdyProtocol::MinimumSynStreamSize(GetProtocolVersion()));
    kCompression.Add(100 - compressed * 100 / int64_t(uncompressed_length));
}

}  // namespace net
