#include "net/base/element_upload_stream.h"

#include <algorithm>

namespace net {

int OwnedBytesReader::Initialize(CompletionCallback) {
    position_ = 0;
    return OK;
}

int OwnedBytesReader::Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback) {
    const size_t count = bytes_.copy(buffer->data(), size_t(length), position_);
    position_ += count;
    return int(count);
}

std::unique_ptr<ElementUploadStream> ElementUploadStream::FromSingleReader(std::unique_ptr<UploadElementReader> reader,
                                                                           int64_t identifier) {
    Readers readers;
    readers.push_back(std::move(reader));
    return std::make_unique<ElementUploadStream>(std::move(readers), identifier);
}

bool ElementUploadStream::IsBodyInMemory() const {
    return std::all_of(readers_.begin(), readers_.end(), [](const auto& reader) { return reader->IsInMemory(); });
}

void ElementUploadStream::DoReset() {
    weak_.InvalidateWeakPtrs();
    reading_ = 0;
    read_error_ = OK;
}

int ElementUploadStream::InitializeFrom(size_t index) {
    for (; index < readers_.size(); ++index) {
        const int result = readers_[index]->Initialize(weak_.GetWeakPtr().Bind([this, index](int late_result) {
            if (late_result == OK) late_result = InitializeFrom(index + 1);
            if (late_result != ERR_IO_PENDING) FinishInitialization(late_result);
        }));
        if (result != OK) return result;
    }
    uint64_t size = 0;
    for (const auto& reader : readers_) size += reader->ContentLength();
    SetTotalSize(size);
    return OK;
}

int ElementUploadStream::DoRead(std::shared_ptr<IOBuffer> buffer, int length) {
    return Fill(std::make_shared<ConsumableIOBuffer>(std::move(buffer), length));
}

int ElementUploadStream::Fill(const std::shared_ptr<ConsumableIOBuffer>& buffer) {
    while (read_error_ == OK && reading_ < readers_.size() && buffer->BytesRemaining() > 0) {
        UploadElementReader& reader = *readers_[reading_];
        if (reader.BytesRemaining() == 0) {
            ++reading_;
            continue;
        }
        const int result = reader.Read(buffer, buffer->BytesRemaining(), weak_.GetWeakPtr().Bind([this, buffer](int late_result) {
            TakeReadResult(*buffer, late_result);
            if (const int filled = Fill(buffer); filled != ERR_IO_PENDING) FinishRead(filled);
        }));
        if (result == ERR_IO_PENDING) return result;
        TakeReadResult(*buffer, result);
    }
    if (reading_ == readers_.size() && Position() + uint64_t(buffer->BytesConsumed()) < TotalSize()) read_error_ = ERR_UPLOAD_FILE_CHANGED;
    return read_error_ == OK ? buffer->BytesConsumed() : read_error_;
}

void ElementUploadStream::TakeReadResult(ConsumableIOBuffer& buffer, int result) {
    if (result > 0)
        buffer.Consume(result);
    else
        read_error_ = result == 0 ? ERR_UPLOAD_FILE_CHANGED : result;
}

}  // namespace net
