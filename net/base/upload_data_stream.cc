/*
 * Keeps the state of a body while a subclass supplies the bytes. A result that comes at once is
 * noted and returned; on ERR_IO_PENDING the callback is kept, until the subclass calls
 * FinishInitialization or FinishRead, which note the result likewise and then run it.
 */
#include "net/base/upload_data_stream.h"

#include <utility>

namespace net {

void UploadDataStream::Reset() {
    is_initialized_ = is_at_end_ = false;
    total_size_ = position_ = 0;
    callback_ = nullptr;
    DoReset();
}

int UploadDataStream::Initialize(CompletionCallback callback) {
    // Comes before DoInitialize, so that a total size set there survives.
    Reset();
    const int result = DoInitialize();
    if (result == ERR_IO_PENDING)
        callback_ = std::move(callback);
    else
        NoteInitialized(result);
    return result;
}

int UploadDataStream::ReadBody(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (is_at_end_) return 0;
    const int result = DoRead(std::move(buffer), length);
    if (result == ERR_IO_PENDING)
        callback_ = std::move(callback);
    else
        NoteRead(result);
    return result;
}

void UploadDataStream::NoteInitialized(int result) {
    if (result != OK) return;
    is_initialized_ = true;
    // An empty body of known size is at its end without a read.
    is_at_end_ = !is_chunked_ && total_size_ == 0;
}

void UploadDataStream::NoteRead(int result) {
    if (result > 0) position_ += uint64_t(result);
    if (!is_chunked_ && position_ == total_size_) is_at_end_ = true;
}

void UploadDataStream::FinishInitialization(int result) {
    NoteInitialized(result);
    RunCallback(result);
}

void UploadDataStream::FinishRead(int result) {
    NoteRead(result);
    RunCallback(result);
}

void UploadDataStream::RunCallback(int result) {
    // Emptied before the call, so that a callback stored by a new read isn't wiped.
    if (const auto callback = std::exchange(callback_, nullptr)) callback(result);  // which may read on, or end the stream
}

}  // namespace net
