/*
 * Runs an HTTP/1.x exchange as a state machine: StartRequest, ReadHeaders and ReadBody each set a
 * first state and enter RunLoop, whose steps name the next state and return a count or an error. A
 * step that waits for the socket or the upload stream leaves its Complete state set, and
 * IOCallback resumes there with the result. One read buffer serves the headers and whatever came
 * with them: its offset is the number of bytes filled, and leftover_offset_ marks the first unused
 * one. Bytes behind a finished response move to its front, where the next ReadHeaders finds them.
 */
#include "net/http/http_stream_parser.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <utility>

#include "net/base/upload_data_stream.h"
#include "net/http/http_request_info.h"
#include "net/http/http_response_info.h"
#include "net/http/http_text.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/socket/pool/client_socket_handle.h"
#include "platform/base/format.h"

namespace net {

// Sending.
static constexpr size_t kBodySendBufferSize = 16384;
// The read buffer for chunks is smaller by this much: 16384 - 12 = 16372 bytes, which is 3FF4 in
// hex. Four digits and two line ends take 8 bytes, so a full chunk fits with its framing.
static constexpr size_t kChunkFramingSize = 12;        // at most, of a chunk that fits into the send buffer: its size, and two line ends
static constexpr size_t kLargestMergedRequest = 1400;  // so that it fits into one packet

// Reading.
static constexpr int kHeaderReadStep = 4096;
// Compared with the bytes in the buffer only while the end of the headers hasn't been found, so a
// block whose end came with the last read is still accepted.
static constexpr int kMostHeaderBytes = 256 * 1024;
static constexpr int kBytesToKnowHTTP09 = 8;  // without a status line among them there will be none

// kParserInvoked is counted at each call of ParseHeaders, the others beside it, so that they can
// be read as shares of it. kEventCount is only the bound for the histogram.
enum HeaderParserEvent { kParserInvoked, kNoStatusLine, kHeadersCutShort, kBlanksBeforeStatusLine, kBytesBeforeStatusLine, kEventCount };
const HistogramSite kHeaderParserEvents = HistogramSite::Enumeration("Net.HttpHeaderParserEvent", kEventCount);

/// Is filled, then emptied from the front: `data` is where the next byte to be sent stands.
class RefillableIOBuffer : public IOBuffer {
public:
    explicit RefillableIOBuffer(size_t capacity) : IOBuffer(capacity), capacity_(int(capacity)) {}
    int capacity() const { return capacity_; }
    int BytesRemaining() const { return filled_; }
    // DidConsume has moved data_ forward, so it must go back to the start of the memory before the
    // next filling. Otherwise a read of capacity() bytes would run past the end.
    void Clear() {
        data_ = owned_.get();
        filled_ = 0;
    }
    // For bytes that somebody else has already written at data_, as ReadBody does after Clear.
    void DidAppend(int count) { filled_ += count; }
    // Doesn't compare with the capacity: the caller has to know that the bytes fit behind those
    // already there.
    void Append(std::string_view bytes) {
        std::memcpy(data_ + filled_, bytes.data(), bytes.size());
        DidAppend(int(bytes.size()));
    }
    // After a write of 30 out of 100 bytes, data_ stands 30 further on and 70 remain, so the next
    // write begins with the first unsent byte.
    void DidConsume(int count) {
        data_ += count;
        filled_ -= count;
    }

private:
    const int capacity_;
    int filled_ = 0;
};

HttpStreamParser::HttpStreamParser(ClientSocketHandle* connection, const HttpRequestInfo* request,
                                   std::shared_ptr<ResizableIOBuffer> read_buffer, const BoundNetLog& net_log)
    : connection_(connection), request_(request), net_log_(net_log), read_buf_(std::move(read_buffer)) {}

HttpStreamParser::~HttpStreamParser() = default;

// The callback is kept only when the loop has to wait. A result that is there at once is returned,
// and the callback is dropped, so the caller never hears of it twice.
int HttpStreamParser::RunLoop(int result, CompletionCallback callback) {
    result = RunLoop(result);
    if (result == ERR_IO_PENDING) caller_callback_ = std::move(callback);
    return result;
}

// The state is reset to kNone before its step runs. A step that sets no new state thereby ends the
// loop, and its result goes to the caller. One that returns ERR_IO_PENDING must have set the state
// that will take the result.
int HttpStreamParser::RunLoop(int result) {
    do {
        switch (std::exchange(state_, State::kNone)) {
            case State::kSendHeaders:
                result = SendHeaders();
                break;
            case State::kSendHeadersComplete:
                result = SendHeadersComplete(result);
                break;
            case State::kSendBody:
                result = SendBody();
                break;
            case State::kSendBodyComplete:
                result = SendBodyComplete(result);
                break;
            case State::kReadBodyChunkComplete:
                result = ReadBodyChunkComplete(result);
                break;
            case State::kReadHeaders:
                result = ReadHeadersFromSocket();
                break;
            case State::kReadHeadersComplete:
                result = ReadHeadersComplete(result);
                break;
            case State::kReadBody:
                result = ReadBodyBytes();
                break;
            case State::kReadBodyComplete:
                result = ReadBodyComplete(result);
                break;
            case State::kNone:
            case State::kDone:
                return result;
        }
    } while (result != ERR_IO_PENDING && state_ != State::kNone && state_ != State::kDone);
    return result;
}

// The callback is taken out of its member before it is called, because it may start the next
// operation, which stores a callback of its own.
void HttpStreamParser::ResumeAfterIO(int result) {
    result = RunLoop(result);
    if (result != ERR_IO_PENDING) std::exchange(caller_callback_, nullptr)(result);  // which may destroy the parser
}

// Goes through a weak pointer, since the operation may finish when the parser is already gone.
CompletionCallback HttpStreamParser::IOCallback() {
    return weak_.GetWeakPtr().Bind([this](int result) { ResumeAfterIO(result); });
}

// ---- Sending

// A line end inside a value would begin another header, or another request, whose answer nobody expects.
static bool IsWellFormed(std::string_view request_line, const HttpRequestHeaders& headers) {
    // The explicit length 3 makes the zero byte one of the characters looked for. Without it the
    // text would end in front of that byte.
    const auto line_end = [](std::string_view text) { return text.find_first_of(std::string_view("\r\n\0", 3)); };
    // The first line end must stand two bytes before the end of the request line. For "GET /
    // HTTP/1.1\r\n" that is 14 of 16; with a second line inside, the first one is found too early.
    return line_end(request_line) == request_line.size() - 2 && std::all_of(headers.begin(), headers.end(), [&](const auto& header) {
               return line_end(header.name) == kNotFound && line_end(header.value) == kNotFound;
           });
}

int HttpStreamParser::StartRequest(const std::string& request_line, const HttpRequestHeaders& headers, HttpResponseInfo* response,
                                   CompletionCallback callback) {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP_TRANSACTION_SEND_REQUEST_HEADERS,
                                    [&](NetLogDetailLevel level) { return headers.MakeLogParameters(request_line, level); });
    // Checked before anything is stored or written, so a refused request leaves no byte on the
    // connection.
    if (!IsWellFormed(request_line, headers)) return ERR_INVALID_ARGUMENT;
    response_ = response;
    IPAndPort peer;
    // A socket that has no peer address fails here, still before the first write.
    if (const int result = connection_->socket()->GetPeerAddress(peer); result != OK) return result;
    response_->socket_address = HostPortPair::FromIPAndPort(peer);

    std::string text = request_line + headers.FormatAsText();
    // Taken before a body is merged into the text. IsHeadSent and the handling of a reset compare
    // with the length of the headers alone.
    header_length_ = int(text.size());
    if (const int result = MergeSmallBody(text); result != OK) return result;
    header_bytes_ = std::make_shared<ConsumableIOBuffer>(std::make_shared<StringIOBuffer>(text), text.size());

    state_ = State::kSendHeaders;
    return RunLoop(OK, std::move(callback));
}

void HttpStreamParser::LogBody(bool did_merge) const {
    net_log_.LogEventWithParameters(NetLogEventType::HTTP_TRANSACTION_SEND_REQUEST_BODY, [&](NetLogDetailLevel) {
        const UploadDataStream& body = *request_->upload_data_stream;
        DictValue parameters;
        // The log parameter is an int, so larger sizes are capped instead of wrapping around.
        parameters.Set("length", int(std::min<uint64_t>(body.TotalSize(), INT32_MAX)));
        parameters.Set("is_chunked", body.IsChunked());
        parameters.Set("did_merge", did_merge);
        return parameters;
    });
}

// One that is in memory goes out in the same write as the headers. Its stream is then at its end.
int HttpStreamParser::MergeSmallBody(std::string& text) {
    UploadDataStream* const body = request_->upload_data_stream;
    // Headers of 1300 bytes with a body of 100 make 1400 and are merged; with 1301 the body goes
    // out by itself. An empty body returns here too, and is not logged.
    if (!body || !body->IsBodyInMemory() || body->TotalSize() == 0 || text.size() + body->TotalSize() > kLargestMergedRequest) return OK;
    for (size_t missing = size_t(body->TotalSize()); missing > 0;) {
        const auto piece = std::make_shared<IOBuffer>(missing);
        // No callback is given, since a body in memory is expected to answer at once. It may come
        // in several pieces; 0 before the promised size is an error, as the headers in the text
        // already go with that size.
        const int count = body->ReadBody(piece, int(missing), nullptr);
        if (count <= 0) return count == 0 ? ERR_UNEXPECTED : count;
        text.append(piece->data(), size_t(count));
        missing -= size_t(count);
    }
    LogBody(true);
    return OK;
}

int HttpStreamParser::SendHeaders() {
    // Headers may take several writes, but the time of the request is that of the first.
    if (header_bytes_->BytesConsumed() == 0) response_->request_time = Time::Now();
    state_ = State::kSendHeadersComplete;
    return connection_->socket()->Write(header_bytes_, header_bytes_->BytesRemaining(), IOCallback());
}

int HttpStreamParser::SendHeadersComplete(int result) {
    // A reset is held back only if the headers had gone out completely, for otherwise the server
    // can't have answered this request. Other errors end the request at once.
    if (result < 0) {
        // The server may have answered without waiting for the body that was merged.
        if (result != ERR_CONNECTION_RESET || header_bytes_->BytesConsumed() < header_length_) return result;
        // The state stays kNone, so sending ends with OK and the caller goes on to ReadHeaders,
        // where the error is weighed.
        held_send_error_ = result;
        return OK;
    }
    // A write may take fewer bytes than offered. The rest goes through SendHeaders again.
    header_bytes_->Consume(result);
    if (header_bytes_->BytesRemaining() > 0) {
        state_ = State::kSendHeaders;
        return OK;
    }
    const UploadDataStream* const body = request_->upload_data_stream;
    // A chunked body is sent even when it is empty, because its last chunk must still go out. A
    // merged one is at its end and is skipped here.
    if (!body || !(body->IsChunked() || (body->TotalSize() > 0 && !body->IsAtEnd()))) return OK;

    body_send_buf_ = std::make_shared<RefillableIOBuffer>(kBodySendBufferSize);
    // Plain bytes are read straight into the buffer they are sent from. Chunks need a second one,
    // since their size is known only after the read but stands in front of them.
    body_read_buf_ = body->IsChunked() ? std::make_shared<RefillableIOBuffer>(kBodySendBufferSize - kChunkFramingSize) : body_send_buf_;
    LogBody(false);
    state_ = State::kSendBody;
    return OK;
}

// Alternates between writing what is in the send buffer and refilling it. The stream is asked for
// more only when the buffer is empty, so Clear can't lose unsent bytes.
int HttpStreamParser::SendBody() {
    if (body_send_buf_->BytesRemaining() > 0) {
        state_ = State::kSendBodyComplete;
        return connection_->socket()->Write(body_send_buf_, body_send_buf_->BytesRemaining(), IOCallback());
    }
    // Reached when the last chunk has been written out completely. Another read would frame a
    // second one.
    if (last_chunk_framed_) return OK;
    body_read_buf_->Clear();
    state_ = State::kReadBodyChunkComplete;
    return request_->upload_data_stream->ReadBody(body_read_buf_, body_read_buf_->capacity(), IOCallback());
}

int HttpStreamParser::SendBodyComplete(int result) {
    // The headers are out by now, so an answer may be waiting. The rest of the body is given up
    // and the send counts as done.
    if (result == ERR_CONNECTION_RESET) {
        held_send_error_ = result;
        return OK;
    }
    if (result < 0) return result;
    body_send_buf_->DidConsume(result);
    state_ = State::kSendBody;
    return OK;
}

// Three bytes "abc" become "3\r\nabc\r\n". A read of 0 bytes gives "0\r\n\r\n", which tells the
// server that the body is over, and last_chunk_framed_ stops SendBody after it.
int HttpStreamParser::ReadBodyChunkComplete(int result) {
    if (result < 0) return result;
    if (request_->upload_data_stream->IsChunked()) {
        last_chunk_framed_ = result == 0;
        body_send_buf_->Clear();
        body_send_buf_->Append(dulm::format("%X\r\n", result));
        body_send_buf_->Append({body_read_buf_->data(), size_t(result)});
        body_send_buf_->Append("\r\n");
    } else if (result == 0) {
        return OK;
    } else {
        // The bytes are in the send buffer already, as both pointers name the same one. Only the
        // count is missing.
        body_send_buf_->DidAppend(result);
    }
    state_ = State::kSendBody;
    return OK;
}

// ---- Reading the headers

int HttpStreamParser::ReadHeaders(CompletionCallback callback) {
    if (state_ == State::kDone) return ERR_CONNECTION_CLOSED;
    const int left_over = read_buf_->offset();  // came with the response before
    state_ = State::kReadHeaders;
    if (left_over > 0) {
        net_log_.LogBegin(NetLogEventType::HTTP_STREAM_PARSER_READ_HEADERS);
        // The kept bytes are treated as if they had just been read: the offset goes back to 0 and
        // their number is passed on as the result. The log entry is begun here because
        // ReadHeadersComplete ends it.
        read_buf_->SetOffset(0);
        state_ = State::kReadHeadersComplete;
    }
    return RunLoop(left_over, std::move(callback));
}

int HttpStreamParser::ReadHeadersFromSocket() {
    net_log_.LogBegin(NetLogEventType::HTTP_STREAM_PARSER_READ_HEADERS);
    state_ = State::kReadHeadersComplete;
    // After KeepForNextResponse the capacity is just what was kept, so there may be no room at
    // all. A read of 0 bytes couldn't be told from the end of the connection.
    if (read_buf_->RemainingCapacity() == 0) read_buf_->SetCapacity(size_t(read_buf_->capacity() + kHeaderReadStep));
    return connection_->socket()->Read(read_buf_, read_buf_->RemainingCapacity(), IOCallback());
}

int HttpStreamParser::ReadHeadersComplete(int result) {
    // Turned into an error before it is logged, so that the log shows an end of the connection as
    // such.
    if (result == 0) result = ERR_CONNECTION_CLOSED;
    net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_STREAM_PARSER_READ_HEADERS, result);
    if (result > 0)
        result = TakeHeaderBytes(result);
    else if (result == ERR_CONNECTION_CLOSED)
        result = TakeEndWithinHeaders();
    else
        state_ = State::kDone;
    // While more header bytes are needed the held error waits. It is weighed once the headers are
    // parsed or have failed.
    return held_send_error_ == OK || state_ == State::kReadHeaders ? result : TakeHeldSendError(result);
}

int HttpStreamParser::TakeHeaderBytes(int count) {
    const int known = read_buf_->offset();
    // After an interim response the buffer starts again at 0, so the time is that of the final
    // response's first bytes.
    if (known == 0) response_->response_time = Time::Now();
    read_buf_->SetOffset(known + count);
    const int end = FindEndOfHeaders(known);
    if (end < 0) {
        const bool is_too_much = read_buf_->offset() >= kMostHeaderBytes;
        state_ = is_too_much ? State::kDone : State::kReadHeaders;
        return is_too_much ? ERR_RESPONSE_HEADERS_TOO_BIG : OK;
    }
    // An end of 0 means that there is no status line. Nothing is taken from the buffer then, and
    // all of it is left as body.
    if (const int result = ParseHeaders(end); result != OK) {
        state_ = State::kDone;
        return result;
    }
    FindBodyLength();
    leftover_offset_ = end;
    // A length of -1 goes on to ReadBody as well. Only a response known to have no body is
    // finished here.
    if (body_length_ != 0) return OK;

    KeepForNextResponse({});
    // Another response follows, so the search for a status line and the length start afresh. The
    // state stays kNone, which lets ReadHeaders be called again; bytes_received_ keeps counting
    // over all of them.
    if (response_->headers->response_code() / 100 == 1) {
        status_line_offset_ = -1;
        body_length_ = -1;
    } else {
        state_ = State::kDone;
    }
    return OK;
}

int HttpStreamParser::TakeEndWithinHeaders() {
    state_ = State::kDone;
    // Closed means that it had ended before the request came, which can then be sent again. After an interim response it hadn't.
    if (read_buf_->offset() == 0) return connection_->is_reused() && bytes_received_ == 0 ? ERR_CONNECTION_CLOSED : ERR_EMPTY_RESPONSE;
    const bool has_status_line = status_line_offset_ >= 0;
    // Some servers leave out the empty line, but none ends within another one. A secure connection has an end of its own, so somebody may
    // have cut this one to hide the rest.
    const bool ends_within_line = has_status_line && read_buf_->StartOfBuffer()[read_buf_->offset() - 1] != '\n';
    if (ends_within_line || request_->url.IsSecureScheme()) return ERR_RESPONSE_HEADERS_TRUNCATED;
    // With "hello" and then the end, fewer than 8 bytes have come and no status line was found.
    // Parsing 0 bytes makes HTTP/0.9 headers, and the five bytes are left for ReadBody.
    if (const int result = ParseHeaders(has_status_line ? read_buf_->offset() : 0); result != OK) return result;
    if (has_status_line)
        kHeaderParserEvents.Add(kHeadersCutShort);
    else
        state_ = State::kNone;  // what came is a body
    return ERR_CONNECTION_CLOSED;
}

// The answer to a request that the server didn't read to its end: only one that explains itself counts.
int HttpStreamParser::TakeHeldSendError(int result) {
    // An interim response passes, but the error stays held and is weighed again at the next one.
    // For a 200 the headers are dropped, so the caller sees the reset and not a success.
    if (result >= 0 && response_->headers) {
        const int kind = response_->headers->response_code() / 100;
        if (kind == 1 || kind == 4 || kind == 5) return result;
    }
    state_ = State::kDone;
    response_->headers = nullptr;
    return held_send_error_;
}

// -1: they go on.
int HttpStreamParser::FindEndOfHeaders(int searched_before) {
    const std::string_view bytes(read_buf_->StartOfBuffer(), size_t(read_buf_->offset()));
    // The place of the status line is remembered, so later calls search only for the empty line.
    // With fewer than 8 bytes and no status line the answer is to wait; from 8 on it is 0, meaning
    // all is body.
    if (status_line_offset_ < 0) {
        const size_t found = LocateStatusLine(bytes);
        if (found == kNotFound) return bytes.size() < kBytesToKnowHTTP09 ? -1 : 0;
        status_line_offset_ = int(found);
    }
    // The empty line may have begun with the last two bytes before.
    const size_t end = FindHeaderBlockEnd(bytes, size_t(std::max(status_line_offset_, searched_before - 2)));
    return end == kNotFound ? -1 : int(end);
}

// Comparing each value with the first is enough: if none differs from it, none differs from
// another. Repeating the same value is allowed.
static bool HasDifferentValues(const HttpResponseHeaders& headers, std::string_view name) {
    size_t iterator = 0;
    std::string first, other;
    if (!headers.NextHeaderValue(iterator, name, first)) return false;
    while (headers.NextHeaderValue(iterator, name, other))
        if (other != first) return true;
    return false;
}

// For a header that is one value, though its file name may have commas.
static bool HasDifferentLines(const HttpResponseHeaders& headers, std::string_view name) {
    std::set<std::string> values;
    std::string line_name, value;
    for (size_t iterator = 0; headers.NextHeaderLine(iterator, line_name, value);)
        if (EqualsIgnoringAsciiCase(line_name, name)) values.insert(value);
    return values.size() > 1;
}

// Which of two lengths or places counts, another reader on the way may have seen differently.
static int FindContradiction(const HttpResponseHeaders& headers) {
    // With Transfer-Encoding present the lengths aren't compared, so differing ones don't refuse
    // the response.
    if (!headers.HasHeaderNamed("Transfer-Encoding") && HasDifferentValues(headers, "Content-Length"))
        return ERR_RESPONSE_HEADERS_MULTIPLE_CONTENT_LENGTH;
    if (HasDifferentLines(headers, "Content-Disposition")) return ERR_RESPONSE_HEADERS_MULTIPLE_CONTENT_DISPOSITION;
    if (HasDifferentValues(headers, "Location")) return ERR_RESPONSE_HEADERS_MULTIPLE_LOCATION;
    return OK;
}

// The response is filled in only after all checks, so a refused block leaves its headers as they
// were.
int HttpStreamParser::ParseHeaders(int end_offset) {
    kHeaderParserEvents.Add(kParserInvoked);
    const std::string_view bytes(read_buf_->StartOfBuffer(), size_t(end_offset));
    std::shared_ptr<HttpResponseHeaders> headers;
    if (status_line_offset_ < 0) {
        kHeaderParserEvents.Add(kNoStatusLine);
        // Whoever kept the connection knows status lines. This is the late rest of an earlier answer.
        if (connection_->is_reused()) return ERR_INVALID_RESPONSE;
        headers = std::make_shared<HttpResponseHeaders>("HTTP/0.9 200 OK");
    } else {
        if (status_line_offset_ > 0) {
            const std::string_view junk = bytes.substr(0, size_t(status_line_offset_));
            const bool is_blank = junk.find_first_not_of(std::string_view(" \t\r\n\0", 5)) == junk.npos;
            kHeaderParserEvents.Add(is_blank ? kBlanksBeforeStatusLine : kBytesBeforeStatusLine);
        }
        // Counted from the start of the buffer, so bytes in front of the status line are included.
        // Without a status line nothing is added, as ReadBodyComplete will count those bytes as
        // body.
        bytes_received_ += end_offset;
        headers = std::make_shared<HttpResponseHeaders>(NormalizeHeaderBlock(bytes));
    }
    if (const int result = FindContradiction(*headers); result != OK) return result;
    response_->headers = headers;
    response_->connection_kind = ConnectionKind::kHTTP1;
    response_->vary_data.ComputeDigest(*request_, *headers);
    return OK;
}

void HttpStreamParser::FindBodyLength() {
    body_length_ = response_->headers->BodyLength(request_->method);
    // The decoder's existence is what marks a body as chunked for all later steps.
    if (body_length_ < 0 && response_->headers->UsesChunkedEncoding()) chunk_decoder_ = std::make_unique<ChunkedBodyDecoder>();
}

// ---- Reading the body

int HttpStreamParser::ReadBody(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (state_ == State::kDone) return 0;
    caller_buf_ = std::move(buffer);
    caller_buf_len_ = length;
    state_ = State::kReadBody;
    return RunLoop(OK, std::move(callback));
}

int HttpStreamParser::ReadBodyBytes() {
    state_ = State::kReadBodyComplete;
    // What came with the headers is used up before the socket is read. It passes through
    // ReadBodyComplete like fresh bytes, so chunks and surplus are handled in one place.
    if (const int available = read_buf_->offset() - leftover_offset_; available > 0) {
        const int count = std::min(available, caller_buf_len_);
        std::memcpy(caller_buf_->data(), read_buf_->StartOfBuffer() + leftover_offset_, size_t(count));
        leftover_offset_ += count;
        return count;
    }
    // The read buffer is empty now and its memory can go. From here on the socket fills the
    // caller's buffer directly.
    read_buf_->SetCapacity(0);
    leftover_offset_ = 0;
    return BodyComplete() ? 0 : connection_->socket()->Read(caller_buf_, caller_buf_len_, IOCallback());
}

int HttpStreamParser::ReadBodyComplete(int result) {
    if (result == 0) result = JudgeEndOfConnection();
    if (result <= 0) return FinishBody(result, 0);

    // Counts everything that came, framing included. FinishBody takes off again what lies behind
    // the end.
    bytes_received_ += result;
    if (chunk_decoder_) {
        // Decodes in place: the result is the number of body bytes left in the caller's buffer,
        // without sizes and line ends.
        result = chunk_decoder_->FilterChunkedData(caller_buf_->data(), result);
        if (result == 0 && !chunk_decoder_->reached_eof()) {
            state_ = State::kReadBody;  // 0 would be taken for the end
            return OK;
        }
        if (result > 0) body_bytes_read_ += result;
        if (result < 0 || chunk_decoder_->reached_eof()) return FinishBody(result, chunk_decoder_->bytes_after_eof());
    } else {
        body_bytes_read_ += result;
        if (BodyComplete()) {
            // If 24 bytes come for a Content-Length of 5, the surplus is 19 and the caller is
            // given 5.
            const int surplus = int(body_bytes_read_ - body_length_);
            return FinishBody(result - surplus, surplus);
        }
    }
    caller_buf_ = nullptr;
    return result;
}

int HttpStreamParser::JudgeEndOfConnection() const {
    // Without chunks or a length, the end of the connection is the regular end of the body, and
    // the caller gets 0.
    if (EndOfBodyKnowable() && !BodyComplete()) return chunk_decoder_ ? ERR_INCOMPLETE_CHUNKED_ENCODING : ERR_CONTENT_LENGTH_MISMATCH;
    return OK;
}

// The surplus stands in the caller's buffer, behind the body's last bytes.
int HttpStreamParser::FinishBody(int result, int surplus) {
    state_ = State::kDone;
    bytes_received_ -= surplus;
    // An error is negative and must not move the pointer in front of the buffer. The surplus is
    // copied before the buffer is released.
    KeepForNextResponse({caller_buf_->data() + std::max(result, 0), size_t(surplus)});
    caller_buf_ = nullptr;
    return result;
}

// The bytes given, and then those of the read buffer that nobody has taken.
void HttpStreamParser::KeepForNextResponse(std::string_view bytes) {
    // Copied out first, because resizing may move the memory it comes from. The given bytes were
    // taken from the stream earlier and so go in front: with "AB" behind the body in the caller's
    // buffer and "CDE" still unread, "ABCDE" is kept.
    std::string kept(bytes);
    kept.append(read_buf_->StartOfBuffer() + leftover_offset_, size_t(read_buf_->offset() - leftover_offset_));
    read_buf_->SetCapacity(kept.size());
    std::copy(kept.begin(), kept.end(), read_buf_->StartOfBuffer());
    read_buf_->SetOffset(int(kept.size()));
    leftover_offset_ = 0;
}

// ---- The end, and what others ask

void HttpStreamParser::Close(bool not_reusable) {
    // Disconnects before the handle is reset, since afterwards the socket is no longer this
    // stream's to close.
    if ((not_reusable || HasBufferedBytes()) && connection_->socket()) connection_->socket()->Disconnect();
    connection_->Reset();
}

// A body without length or chunks is never complete by this measure, even when the connection has
// ended.
bool HttpStreamParser::BodyComplete() const {
    return chunk_decoder_ ? chunk_decoder_->reached_eof() : body_length_ >= 0 && body_bytes_read_ >= body_length_;
}

// Any type other than UNUSED counts here, so also a connection that lay idle without having
// served.
bool HttpStreamParser::ConnectionWasReused() const { return connection_->reuse_type() != ClientSocketHandle::UNUSED; }

void HttpStreamParser::MarkConnectionReused() { connection_->set_reuse_type(ClientSocketHandle::REUSED_IDLE); }

bool HttpStreamParser::ConnectionReusable() const {
    // Unused bytes rule out another request even on a healthy socket.
    return connection_->socket() && connection_->socket()->IsConnectedAndIdle() && !HasBufferedBytes();
}

UploadProgress HttpStreamParser::GetUploadProgress() const {
    const UploadDataStream* const body = request_->upload_data_stream;
    // A request without a body reports default progress, so callers needn't check for one.
    return body ? UploadProgress{.position = body->Position(), .size = body->TotalSize()} : UploadProgress();
}

void HttpStreamParser::SslInfo(SSLInfo& info) const {
    if (request_->url.IsSecureScheme() && connection_->socket()) connection_->socket()->GetSSLInfo(info);
}

void HttpStreamParser::ClientCertRequest(SSLCertRequestInfo& info) const {
    if (request_->url.IsSecureScheme() && connection_->socket()) connection_->socket()->GetSSLCertRequestInfo(info);
}

}  // namespace net
