#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "net/base/io_buffer.h"
#include "net/base/net_errors.h"

namespace net {

class UploadElementReader;

/// The body of a request, read piece by piece: initialise it, then read until it is at its end. Where the bytes come from is
/// up to each kind of body. Lives on the network thread.
class UploadDataStream {
public:
    UploadDataStream(bool is_chunked, int64_t identifier) : identifier_(identifier), is_chunked_(is_chunked) {}
    virtual ~UploadDataStream() = default;

    // Both give a result at once, or ERR_IO_PENDING and call back later.
    int Initialize(CompletionCallback callback);  // again from the beginning, if it has been read before
    int ReadBody(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback);  // a count; 0 at the end
    /// Gives up what is under way, without calling back.
    void Reset();

    bool IsChunked() const { return is_chunked_; }  // its size isn't known beforehand
    bool IsInitialized() const { return is_initialized_; }
    bool IsAtEnd() const { return is_at_end_; }
    uint64_t TotalSize() const { return total_size_; }
    uint64_t Position() const { return position_; }
    int64_t Identifier() const { return identifier_; }  // the same body has the same one
    virtual bool IsBodyInMemory() const { return false; }
    /// Null unless the body is made of such parts.
    virtual const std::vector<std::unique_ptr<UploadElementReader>>* GetElementReaderList() const { return nullptr; }

protected:
    // A body that answers ERR_IO_PENDING calls the matching completion later.
    virtual int DoInitialize() = 0;
    virtual int DoRead(std::shared_ptr<IOBuffer> buffer, int length) = 0;
    virtual void DoReset() = 0;
    void FinishInitialization(int result);
    void FinishRead(int result);

    void SetTotalSize(uint64_t size) { total_size_ = size; }
    void SetIsFinalChunk() { is_at_end_ = true; }

private:
    void NoteInitialized(int result);
    void NoteRead(int result);
    void RunCallback(int result);

    uint64_t total_size_ = 0, position_ = 0;
    const int64_t identifier_;
    const bool is_chunked_;
    bool is_initialized_ = false, is_at_end_ = false;
    CompletionCallback callback_;
};

}  // namespace net
