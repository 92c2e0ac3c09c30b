#include "net/disk_cache/blockfile/entry_stream.h"

#include "net/disk_cache/blockfile/backend_impl.h"
#include "platform/base/format.h"

namespace net {

int32_t EntryStream::Size() const { return entry_.record()->stream_sizes[index_]; }
CellAddress EntryStream::Address() const { return entry_.record()->stream_cells[index_]; }

void EntryStream::SetSize(int32_t size) {
    unreported_size_ += size - Size();
    entry_.record()->stream_sizes[index_] = size;
    entry_.record().MarkModified();
}

void EntryStream::SetStorage(CellAddress address) {
    entry_.record()->stream_cells[index_] = address;
    entry_.record().Store();
    external_file_ = nullptr;
}

std::shared_ptr<CacheFile> EntryStream::OpenFile() {
    if (external_file_) return external_file_;
    auto file = entry_.backend().FileForCell(Address());
    if (Address().IsExternal()) external_file_ = file;
    return file;
}

// ---- Reading ----

int EntryStream::Read(int32_t offset, const std::shared_ptr<IOBuffer>& buffer, int32_t length, const CompletionCallback& callback) {
    if (offset >= Size() || offset < 0 || length == 0) return 0;
    if (length < 0) return ERR_INVALID_ARGUMENT;
    BackendImpl& backend = entry_.backend();
    const TimeTicks began = TimeTicks::Now();
    length = std::min(length, Size() - offset);
    entry_.UpdateRank(false);
    backend.OnStatsEvent(CacheStats::kReadData);
    backend.AddTransferredBytes(length);

    const CellAddress address = Address();
    if (buffer_ && buffer_->ServesRead(address.IsSet() ? Size() : 0, offset, length)) {
        length = buffer_->Read(offset, buffer->data(), length);
        backend.histograms().Time("ReadTime", began);
        return length;
    }
    if (!address.IsSet()) {
        entry_.DoomOnCacheThread();
        return ERR_FAILED;
    }
    if (buffer_) {  // part of what is read may be on the disk, and part of it not yet
        if (!Flush(0)) return ERR_CACHE_READ_FAILURE;
        buffer_ = nullptr;
    }
    const auto file = OpenFile();
    if (!file) {
        entry_.DoomOnCacheThread();
        LogError(dulm::format("No file for %x", address.value()));
        return ERR_FILE_NOT_FOUND;
    }
    const int64_t file_offset = int64_t(address.DataOffset()) + offset;
    if (callback && address.IsExternal()) {  // a cell is read at once: it's small, and could be freed meanwhile
        backend.file_io().PostRead(file, buffer, length, file_offset,
                                   entry_.TrackIO(callback, [](EntryImpl& entry) { entry.DoomOnCacheThread(); }));
        backend.histograms().Time("AsyncReadDispatchTime", began);
        return ERR_IO_PENDING;
    }
    if (!file->Read(buffer->data(), length, file_offset)) {
        entry_.DoomOnCacheThread();
        return ERR_CACHE_READ_FAILURE;
    }
    backend.histograms().Time("ReadTime", began);
    return length;
}

// ---- Writing ----

int EntryStream::Write(int32_t offset, const std::shared_ptr<IOBuffer>& buffer, int32_t length, const CompletionCallback& callback,
                       bool truncate) {
    if (offset < 0 || length < 0) return ERR_INVALID_ARGUMENT;
    BackendImpl& backend = entry_.backend();
    const int64_t end = int64_t(offset) + length;
    if (end > backend.StreamSizeLimit()) {
        backend.NoteOversizedRequest(end);
        return ERR_FAILED;
    }
    const TimeTicks began = TimeTicks::Now();
    const bool extends = Size() < end;
    truncate = truncate && Size() > end;
    if (!PrepareWrite(offset, length, truncate)) return ERR_FAILED;
    if (extends || truncate) SetSize(int32_t(end));
    entry_.UpdateRank(true);
    backend.OnStatsEvent(CacheStats::kWriteData);
    backend.AddTransferredBytes(length);

    if (length == 0 && !extends && !truncate) return 0;
    if (buffer_) {
        buffer_->Write(offset, length ? buffer->data() : nullptr, length);
        backend.histograms().Time("WriteTime", began);
        return length;
    }
    if (end == 0) return 0;
    const auto file = OpenFile();
    if (!file) {
        entry_.MarkDamaged();
        return ERR_FILE_NOT_FOUND;
    }
    const CellAddress address = Address();
    if (address.IsExternal() && (truncate || (extends && length == 0)) && !file->SetLength(end)) {
        entry_.MarkDamaged();
        return ERR_FAILED;
    }
    if (length == 0) return 0;
    const int64_t file_offset = int64_t(address.DataOffset()) + offset;
    if (callback && address.IsExternal()) {
        backend.file_io().PostWrite(file, buffer, length, file_offset,
                                    entry_.TrackIO(callback, [](EntryImpl& entry) { entry.MarkDamaged(); }));
        backend.histograms().Time("AsyncWriteDispatchTime", began);
        return ERR_IO_PENDING;
    }
    if (!file->Write(buffer->data(), length, file_offset)) {
        entry_.MarkDamaged();
        return ERR_CACHE_WRITE_FAILURE;
    }
    backend.histograms().Time("WriteTime", began);
    return length;
}

/// Decides where the bytes go: into the buffer if there is one afterwards, else straight into the file.
bool EntryStream::PrepareWrite(int32_t offset, int32_t length, bool truncate) {
    if (truncate) return Truncate(offset, length);
    if (length == 0 && offset <= Size()) return true;
    if (Address().IsBlockCell() && ((buffer_ && !Flush(0)) || !PullIntoBuffer())) return false;
    if (Address().IsSet() && !buffer_ && offset < kLargestBlockCell && !CopyToBuffer()) return false;
    if (!buffer_) buffer_ = std::make_unique<StreamBuffer>(entry_.backend());
    return MakeRoomInBuffer(offset, length);
}

bool EntryStream::Truncate(int32_t offset, int32_t length) {
    const int32_t new_size = offset + length;
    if (new_size == 0) {
        FreeStorage();
        buffer_ = nullptr;
        return true;
    }
    if (buffer_ && !Address().IsSet()) {
        SetSize(new_size);
        if (new_size > buffer_->start())
            buffer_->Truncate(new_size);
        else
            buffer_->Reset();
        return MakeRoomInBuffer(offset, length);
    }
    if (buffer_) {
        if (offset > buffer_->start()) buffer_->Truncate(new_size);
        SetSize(new_size);
        if (!Flush(0)) return false;
        buffer_ = nullptr;
    }
    if (new_size > kLargestBlockCell) return true;
    if (Size() > new_size) SetSize(new_size);
    return PullIntoBuffer();
}

/// What a block cell holds at most.
bool EntryStream::CopyToBuffer() {
    const int32_t length = std::min(Size(), kLargestBlockCell);
    char bytes[kLargestBlockCell];
    const auto file = OpenFile();
    buffer_ = nullptr;
    if (!file || !file->Read(bytes, length, Address().DataOffset())) return false;
    buffer_ = std::make_unique<StreamBuffer>(entry_.backend());
    buffer_->Write(0, bytes, length);
    return true;
}

bool EntryStream::PullIntoBuffer() {
    if (!CopyToBuffer()) return false;
    const int32_t size = Size();
    FreeStorage();
    SetSize(size);
    return true;
}

bool EntryStream::MakeRoomInBuffer(int32_t offset, int32_t length) {
    const bool leaves_gap = (buffer_->end() != 0 && offset > buffer_->end()) || offset > Size();
    if (leaves_gap && Address().IsExternal()) {
        if (!Flush(0)) return false;
        buffer_ = nullptr;
        return true;
    }
    if (buffer_->FitsWrite(offset, length)) return true;
    if (!Flush(int64_t(offset) + length)) return false;
    if (offset > buffer_->end() || !buffer_->FitsWrite(offset, length)) buffer_ = nullptr;
    return true;
}

bool EntryStream::Flush(int64_t minimum_length) {
    const int64_t length = std::max<int64_t>(Size(), minimum_length);
    if (length && !Address().IsSet()) {
        const CellAddress address = entry_.backend().AllocateStorage(length);
        if (!address.IsSet()) return false;
        SetStorage(address);
    }
    if (Size() == 0 || buffer_->end() == 0) return true;
    const auto file = OpenFile();
    if (!file || !file->Write(buffer_->data(), buffer_->size(), int64_t(Address().DataOffset()) + buffer_->start())) return false;
    if (Address().IsExternal() && file->GetLength() < Size() && !file->SetLength(Size())) return false;  // it may end in a gap
    buffer_->Reset();
    return true;
}

// ---- The end ----

bool EntryStream::Save() {
    const bool is_saved = !buffer_ || Flush(0);
    if (!is_saved) LogError("Failed to save user data");
    if (unreported_size_) entry_.backend().AdjustStoredBytes(Size() - unreported_size_, Size());
    unreported_size_ = 0;
    buffer_ = nullptr;
    return is_saved;
}

void EntryStream::FreeStorage() {
    const CellAddress address = Address();
    entry_.backend().AdjustStoredBytes(Size() - unreported_size_, 0);
    unreported_size_ = 0;
    if (Size() == 0 && !address.value()) return;
    entry_.record()->stream_sizes[index_] = 0;
    SetStorage(CellAddress());  // first, so that nothing leads to a cell that is free
    entry_.backend().DeleteStorage(address);
}

std::string EntryStream::Contents() {
    std::string bytes(size_t(Size()), '\0');
    if (buffer_ && buffer_->start() == 0 && buffer_->size() >= Size()) {
        buffer_->Read(0, bytes.data(), Size());
        return bytes;
    }
    const auto file = OpenFile();
    return file && file->Read(bytes.data(), Size(), Address().DataOffset()) ? bytes : "";
}

}  // namespace net
