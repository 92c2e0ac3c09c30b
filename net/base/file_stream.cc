#include "net/base/file_stream.h"

#include <cerrno>

#include "net/runtime/files/file.h"

namespace net {

/// Outlives the stream until its file is closed. While an operation is under way, the file and the result belong to the runner;
/// everything else always belongs to the stream's thread.
class FileStream::Context : public std::enable_shared_from_this<Context> {
public:
    using Call = std::function<int64_t(File& file)>;  // negative, with `errno`, for a failure
    using Callback = std::function<void(int64_t result)>;

    explicit Context(std::shared_ptr<TaskRunner> runner) : runner_(std::move(runner)) {}
    bool IsOpen() const { return is_open_; }

    int Start(Call call, Callback callback, TrackedLocation from = TrackedLocation::Here()) {
        Check(!async_in_progress_, "!async_in_progress_");
        const auto self = shared_from_this();
        async_in_progress_ =
            runner_->PostTaskAndReply([self, call = std::move(call)] { self->Run(call); }, [self] { self->OnAsyncCompleted(); }, from);
        if (!async_in_progress_) return ERR_UNEXPECTED;
        callback_ = std::move(callback);
        return ERR_IO_PENDING;
    }

    int StartIfOpen(Call call, Callback callback, TrackedLocation from = TrackedLocation::Here()) {
        return is_open_ ? Start(std::move(call), std::move(callback), from) : ERR_UNEXPECTED;
    }

    void Abandon() {
        is_abandoned_ = true;
        callback_ = nullptr;
        if (!async_in_progress_ && is_open_) runner_->PostTask([self = shared_from_this()] { self->file_.Close(); });
    }

private:
    void Run(const Call& call) {
        result_ = call(file_);
        if (result_ >= 0) return;
        result_ = MapPosixErrorToNetError(errno);
        if (result_ == ERR_IO_PENDING) result_ = ERR_FAILED;  // a device that would have had to wait; nothing more will come
    }

    void OnAsyncCompleted() {
        async_in_progress_ = false;
        is_open_ = file_.HasDescriptor();
        if (is_abandoned_) return Abandon();
        if (const auto callback = std::exchange(callback_, nullptr)) callback(result_);
    }

    const std::shared_ptr<TaskRunner> runner_;
    File file_;
    int64_t result_ = OK;
    Callback callback_;
    bool is_open_ = false, async_in_progress_ = false, is_abandoned_ = false;
};

FileStream::FileStream(std::shared_ptr<TaskRunner> file_runner) : context_(std::make_shared<Context>(std::move(file_runner))) {}

FileStream::~FileStream() { context_->Abandon(); }

bool FileStream::IsOpen() const { return context_->IsOpen(); }

int FileStream::Open(const FilePath& path, uint32_t file_flags, CompletionCallback callback) {
    if (IsOpen()) return ERR_UNEXPECTED;
    const auto open = [=](File& file) {
        file.Initialize(path, file_flags & ~FileFlagAsync);
        return file.HasDescriptor() ? 0 : -1;
    };
    return context_->Start(open, std::move(callback));
}

int FileStream::Close(CompletionCallback callback) {
    const auto close = [](File& file) {
        file.Close();
        return 0;
    };
    return context_->Start(close, std::move(callback));
}

int FileStream::Seek(int64_t offset, std::function<void(int64_t)> callback) {
    return context_->StartIfOpen([=](File& file) { return file.Seek(File::kFromBegin, offset); }, std::move(callback));
}

int FileStream::Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    return context_->StartIfOpen([=](File& file) { return file.ReadAtCurrentPosNoBestEffort(buffer->data(), length); },
                                 std::move(callback));
}

int FileStream::Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    return context_->StartIfOpen([=](File& file) { return file.WriteAtCurrentPosNoBestEffort(buffer->data(), length); },
                                 std::move(callback));
}

int FileStream::Flush(CompletionCallback callback) {
    return context_->StartIfOpen([](File& file) { return file.Flush() ? 0 : -1; }, std::move(callback));
}

}  // namespace net
