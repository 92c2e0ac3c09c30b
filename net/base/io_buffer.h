#pragma once
#include <cstddef>
#include <memory>
#include <string>

#include "net/runtime/logging.h"
#include "net/runtime/pickle.h"

namespace net {

/// Bytes that a read or write which is still under way needs: both sides hold the buffer, and the last one frees it, on
/// whatever thread.
class IOBuffer {
public:
    explicit IOBuffer(size_t size) : owned_(new char[CheckedSize(size)]), data_(owned_.get()) {}
    virtual ~IOBuffer() = default;
    IOBuffer(const IOBuffer&) = delete;
    char* data() const { return data_; }

protected:
    explicit IOBuffer(char* elsewhere) : data_(elsewhere) {}
    static int CheckedSize(size_t size) {  // sizes travel as results, beside error codes
        Check(size < INT32_MAX, "size < INT32_MAX");
        return int(size);
    }
    std::unique_ptr<char[]> owned_;
    char* data_;
};

class IOBufferWithSize : public IOBuffer {
public:
    explicit IOBufferWithSize(size_t size) : IOBuffer(size), size_(int(size)) {}
    int size() const { return size_; }

private:
    const int size_;
};

/// Over a text of its own.
class StringIOBuffer : public IOBuffer {
public:
    explicit StringIOBuffer(std::string text) : IOBuffer(nullptr), text_(std::move(text)) {
        CheckedSize(text_.size());
        data_ = text_.data();
    }
    int size() const { return int(text_.size()); }

private:
    std::string text_;
};

/// Over a record, which is written first.
class PickleBackedIOBuffer : public IOBuffer {
public:
    PickleBackedIOBuffer() : IOBuffer(nullptr) {}
    Pickle& pickle() { return pickle_; }
    void Finish() { data_ = const_cast<char*>(pickle_.Bytes().data()); }  // then nothing more is written

private:
    Pickle pickle_;
};

/// Over memory that outlives it.
class BorrowedIOBuffer : public IOBuffer {
public:
    explicit BorrowedIOBuffer(char* memory) : IOBuffer(memory) {}
};

/// Hands out another buffer bit by bit: `data` moves on with what has been consumed.
class ConsumableIOBuffer : public IOBuffer {
public:
    ConsumableIOBuffer(std::shared_ptr<IOBuffer> base, size_t size)
        : IOBuffer(base->data()), base_(std::move(base)), size_(CheckedSize(size)) {}
    void Consume(int count) { SetConsumed(consumed_ + count); }
    void SetConsumed(int consumed) {
        Check(consumed >= 0 && consumed <= size_, "consumed >= 0 && consumed <= size_");
        consumed_ = consumed;
        data_ = base_->data() + consumed;
    }
    int BytesRemaining() const { return size_ - consumed_; }
    int BytesConsumed() const { return consumed_; }
    int size() const { return size_; }

private:
    const std::shared_ptr<IOBuffer> base_;
    const int size_;
    int consumed_ = 0;
};

/// Grows while it is filled: `data` is where the next bytes go.
class ResizableIOBuffer : public IOBuffer {
public:
    ResizableIOBuffer() : IOBuffer(nullptr) {}
    void SetCapacity(size_t capacity) {
        bytes_.resize(CheckedSize(capacity));
        SetOffset(std::min(offset_, int(capacity)));
    }
    void SetOffset(int offset) {
        Check(offset >= 0 && offset <= capacity(), "offset >= 0 && offset <= capacity()");
        offset_ = offset;
        data_ = bytes_.data() + offset;
    }
    int capacity() const { return int(bytes_.size()); }
    int offset() const { return offset_; }
    int RemainingCapacity() const { return capacity() - offset_; }
    char* StartOfBuffer() { return bytes_.data(); }

private:
    std::string bytes_;
    int offset_ = 0;
};

}  // namespace net
