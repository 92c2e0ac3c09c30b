#pragma once
#include <memory>
#include <string>
#include <vector>

#include "net/base/upload_data_stream.h"
#include "net/runtime/weak_ptr.h"

namespace net {

/// One part of a request's body. Like the body, it answers at once or calls back later.
class UploadElementReader {
public:
    virtual ~UploadElementReader() = default;
    virtual int Initialize(CompletionCallback callback) = 0;  // again from the beginning, if it has been read before
    virtual uint64_t ContentLength() const = 0;
    virtual uint64_t BytesRemaining() const = 0;
    virtual bool IsInMemory() const = 0;
    virtual int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) = 0;  // a count or an error
};

class OwnedBytesReader : public UploadElementReader {
public:
    explicit OwnedBytesReader(std::string bytes) : bytes_(std::move(bytes)) {}
    int Initialize(CompletionCallback) override;
    uint64_t ContentLength() const override { return bytes_.size(); }
    uint64_t BytesRemaining() const override { return bytes_.size() - position_; }
    bool IsInMemory() const override { return true; }
    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback) override;

private:
    const std::string bytes_;
    size_t position_ = 0;
};

/// A body of known size: its parts, one after the other. Once a part has failed, every read gives that part's error, so that no spoilt
/// body is taken for whole; a part that ends before its length counts as ERR_UPLOAD_FILE_CHANGED. Lives on the network thread.
class ElementUploadStream : public UploadDataStream {
public:
    using Readers = std::vector<std::unique_ptr<UploadElementReader>>;

    ElementUploadStream(Readers readers, int64_t identifier) : UploadDataStream(false, identifier), readers_(std::move(readers)) {}
    static std::unique_ptr<ElementUploadStream> FromSingleReader(std::unique_ptr<UploadElementReader> reader, int64_t identifier);

    bool IsBodyInMemory() const override;
    const Readers* GetElementReaderList() const override { return &readers_; }

private:
    int DoInitialize() override { return InitializeFrom(0); }
    int DoRead(std::shared_ptr<IOBuffer> buffer, int length) override;
    void DoReset() override;

    int InitializeFrom(size_t index);
    int Fill(const std::shared_ptr<ConsumableIOBuffer>& buffer);
    void TakeReadResult(ConsumableIOBuffer& buffer, int result);

    const Readers readers_;
    size_t reading_ = 0;  // which of them
    int read_error_ = OK;
    WeakPtrMaker<ElementUploadStream> weak_{this};
};

}  // namespace net
