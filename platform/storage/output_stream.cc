/*
 * Provides the two streams behind `NSOutputStream`, one to a file and one to memory. Both take
 * bytes only between `open` and `close` and answer -1 otherwise; the file stream also keeps the
 * error that stopped it.
 */
#include "platform/storage/output_stream.h"

#include "platform/storage/file_handle.h"

namespace dulm {

namespace {
class FileStream : public NSOutputStream {
public:
    FileStream(std::string path, bool append) : path_(std::move(path)), append_(append) {}

    void open() override {
        // A second `open` must not empty a file that is being written.
        if (file_) return;
        auto file = NSFileHandle::open(path_, append_ ? NSFileHandle::Open::Appending : NSFileHandle::Open::UpdatingOrNew);
        if (!file) {
            error_ = file.error();
            return;
        }
        // Old content is cut off first, or the end of a longer file would remain behind the new
        // bytes.
        if (!append_) error_ = (*file)->truncate(0).error();
        // Without a file kept here, `write` refuses, so a failed `open` shows there too.
        if (!error_) file_ = *file;
    }
    int64_t write(const void* bytes, size_t count) override {
        if (!file_ || error_) return -1;
        error_ = file_->write(std::string_view(static_cast<const char*>(bytes), count)).error();
        return error_ ? -1 : int64_t(count);
    }
    void close() override { file_ = nullptr; }
    NSError streamError() const override { return error_; }

private:
    const std::string path_;
    const bool append_;
    std::shared_ptr<NSFileHandle> file_;
    NSError error_;
};

class MemoryStream : public NSOutputStream {
public:
    void open() override { open_ = true; }
    int64_t write(const void* bytes, size_t count) override {
        if (!open_) return -1;
        taken_.append(static_cast<const char*>(bytes), count);
        return int64_t(count);
    }
    // The bytes stay: `data` still gives them after closing, and opening again continues behind
    // them.
    void close() override { open_ = false; }
    Data data() const override { return Data(taken_); }

private:
    bool open_ = false;
    std::string taken_;
};
}  // namespace

std::shared_ptr<NSOutputStream> NSOutputStream::toFile(const std::string& path, bool append) { return make<FileStream>(path, append); }
std::shared_ptr<NSOutputStream> NSOutputStream::toMemory() { return make<MemoryStream>(); }

}  // namespace dulm
