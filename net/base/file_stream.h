#pragma once
#include <functional>
#include <memory>

#include "net/base/io_buffer.h"
#include "net/base/net_errors.h"
#include "net/runtime/files/file_path.h"
#include "net/runtime/task_runner.h"

namespace net {

/// A file for a thread that must not block: the system is called on the given runner, and the callback comes back here. One operation at
/// a time. Each answers ERR_IO_PENDING, or ERR_UNEXPECTED when the stream is in no state for it or the runner has ended.
///
/// It may be destroyed at any time, without waiting: no callback comes after that, and the file is closed on the runner.
class FileStream {
public:
    explicit FileStream(std::shared_ptr<TaskRunner> file_runner);
    ~FileStream();
    FileStream(const FileStream&) = delete;

    int Open(const FilePath& path, uint32_t file_flags, CompletionCallback callback);
    int Close(CompletionCallback callback);
    bool IsOpen() const;

    int Seek(int64_t offset, std::function<void(int64_t position_or_error)> callback);  // from the beginning
    // Both may move fewer bytes than asked for. Reading gives 0 at the end.
    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback);
    int Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback);
    int Flush(CompletionCallback callback);

private:
    class Context;
    const std::shared_ptr<Context> context_;
};

}  // namespace net
