#include "platform/storage/input_stream.h"

#include "platform/storage/file_handle.h"

namespace dulm {

namespace {
class DataStream : public NSInputStream {
public:
    explicit DataStream(Data data) : data_(std::move(data)) {}
    void open() override { open_ = true; }
    int64_t read(void* into, size_t atMost) override {
        if (!open_) return -1;
        const size_t count = std::min(atMost, data_.size() - at_);
        if (count) std::memcpy(into, data_.bytes() + at_, count);
        at_ += count;
        return int64_t(count);
    }
    bool hasBytesAvailable() override { return open_ && at_ < data_.size(); }
    void close() override { open_ = false; }

private:
    const Data data_;
    size_t at_ = 0;
    bool open_ = false;
};

class FileStream : public NSInputStream {
public:
    explicit FileStream(std::string path) : path_(std::move(path)) {}
    void open() override {
        if (file_) return;
        auto file = NSFileHandle::open(path_, NSFileHandle::Open::Reading);
        error_ = file.error();
        if (file) file_ = *file;
    }
    int64_t read(void* into, size_t atMost) override {
        if (!file_ || error_) return -1;
        auto bytes = file_->read(atMost);
        error_ = bytes.error();
        if (!bytes) return -1;
        atEnd_ = bytes->empty();
        if (!atEnd_) std::memcpy(into, bytes->bytes(), bytes->size());
        return int64_t(bytes->size());
    }
    bool hasBytesAvailable() override { return file_ && !error_ && !atEnd_; }
    void close() override { file_ = nullptr; }
    NSError streamError() const override { return error_; }

private:
    const std::string path_;
    std::shared_ptr<NSFileHandle> file_;
    bool atEnd_ = false;
    NSError error_;
};
}  // namespace

std::shared_ptr<NSInputStream> NSInputStream::fromData(Data data) { return make<DataStream>(std::move(data)); }
std::shared_ptr<NSInputStream> NSInputStream::fromFile(const std::string& path) { return make<FileStream>(path); }

}  // namespace dulm
