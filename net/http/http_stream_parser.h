#pragma once
#include <memory>
#include <string>

#include "net/base/io_buffer.h"
#include "net/base/log/net_log.h"
#include "net/base/net_errors.h"
#include "net/http/chunked_body_decoder.h"
#include "net/http/http_stream.h"
#include "net/runtime/weak_ptr.h"

namespace net {

class ClientSocketHandle;
class RefillableIOBuffer;

/// Writes one HTTP/1.x request to a connection, and parses what comes back. Lives on the network thread.
///
///     StartRequest → ReadHeaders, again after each response of 100 to 199 → ReadBody until it gives 0 or an error → Close
///
/// Each of the first three answers at once, or ERR_IO_PENDING and calls back. A server may answer before it has read the whole request, and
/// then reset the connection: that error is held back until its answer is read.
class HttpStreamParser {
public:
    /// Connection and request outlive it. What is in the read buffer counts as the beginning of the response, and what comes after the
    /// response's end is left there.
    HttpStreamParser(ClientSocketHandle* connection, const HttpRequestInfo* request, std::shared_ptr<ResizableIOBuffer> read_buffer,
                     const BoundNetLog& net_log);
    ~HttpStreamParser();

    /// The request line ends in CR LF. The response is filled until the headers are read.
    int StartRequest(const std::string& request_line, const HttpRequestHeaders& headers, HttpResponseInfo* response,
                     CompletionCallback callback);
    /// ERR_CONNECTION_CLOSED, with headers in the response, when the connection ended within them.
    int ReadHeaders(CompletionCallback callback);
    int ReadBody(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback);
    /// Gives the connection back. One with surplus bytes is never used again: they would be taken for the next request's answer.
    void Close(bool not_reusable);

    bool BodyComplete() const;
    bool EndOfBodyKnowable() const { return chunk_decoder_ || body_length_ >= 0; }
    bool HasBufferedBytes() const { return leftover_offset_ < read_buf_->offset(); }
    bool ConnectionWasReused() const;
    void MarkConnectionReused();
    bool ConnectionReusable() const;

    /// The request's, so that the server may act on it.
    bool IsHeadSent() const { return header_bytes_ && header_bytes_->BytesConsumed() >= header_length_; }
    int64_t BytesReceived() const { return bytes_received_; }
    UploadProgress GetUploadProgress() const;
    void SslInfo(SSLInfo& info) const;
    void ClientCertRequest(SSLCertRequestInfo& info) const;

private:
    enum class State {
        kNone,
        kSendHeaders,
        kSendHeadersComplete,
        kSendBody,
        kSendBodyComplete,
        kReadBodyChunkComplete,
        kReadHeaders,
        kReadHeadersComplete,
        kReadBody,
        kReadBodyComplete,
        kDone,
    };

    int RunLoop(int result, CompletionCallback callback);
    int RunLoop(int result);
    CompletionCallback IOCallback();
    void ResumeAfterIO(int result);

    int MergeSmallBody(std::string& text);
    void LogBody(bool did_merge) const;
    int SendHeaders();
    int SendHeadersComplete(int result);
    int SendBody();
    int SendBodyComplete(int result);
    int ReadBodyChunkComplete(int result);

    int ReadHeadersFromSocket();
    int ReadHeadersComplete(int result);
    int TakeHeaderBytes(int count);
    int TakeEndWithinHeaders();
    int TakeHeldSendError(int result);
    int FindEndOfHeaders(int searched_before);
    int ParseHeaders(int end_offset);
    void FindBodyLength();

    int ReadBodyBytes();
    int ReadBodyComplete(int result);
    int JudgeEndOfConnection() const;
    int FinishBody(int result, int surplus);
    void KeepForNextResponse(std::string_view bytes);

    State state_ = State::kNone;
    ClientSocketHandle* const connection_;
    const HttpRequestInfo* const request_;
    HttpResponseInfo* response_ = nullptr;
    const BoundNetLog net_log_;
    CompletionCallback caller_callback_;

    // Sending.
    std::shared_ptr<ConsumableIOBuffer> header_bytes_;  // with a small body behind them
    int header_length_ = 0;
    std::shared_ptr<RefillableIOBuffer> body_read_buf_, body_send_buf_;  // the same, unless the body goes out in chunks
    bool last_chunk_framed_ = false;
    int held_send_error_ = OK;

    // Reading.
    const std::shared_ptr<ResizableIOBuffer> read_buf_;
    int leftover_offset_ = 0;      // in the read buffer: what hasn't been used yet
    int status_line_offset_ = -1;  // -1: not found yet
    int64_t bytes_received_ = 0;
    int64_t body_length_ = -1;  // -1: until the last chunk, or the end of the connection
    int64_t body_bytes_read_ = 0;
    std::unique_ptr<ChunkedBodyDecoder> chunk_decoder_;
    std::shared_ptr<IOBuffer> caller_buf_;
    int caller_buf_len_ = 0;

    WeakPtrMaker<HttpStreamParser> weak_{this};
};

}  // namespace net
