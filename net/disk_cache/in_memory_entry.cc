/*
 * Stores an entry's streams as strings and lays sparse bytes out over 4,096-byte pieces that are
 * entries themselves. ReadData and WriteData wrap Read and Write in log events; sparse transfers
 * first pass PrepareSparse, then go piece by piece through those same two, so ranks, times and
 * sizes are kept up for each piece. The entry reports its use and size for as long as the backend
 * lives. A doom runs through the backend, which calls LeaveCache and then drops the owner's
 * pointer; the destructor gives the bytes back.
 */
#include "net/disk_cache/in_memory_entry.h"

#include <cstring>

#include "net/disk_cache/in_memory_backend.h"
#include "net/disk_cache/net_log_parameters.h"
#include "platform/base/format.h"

namespace net {
namespace {

constexpr int kPieceBits = 12;
constexpr int kPieceSize = 1 << kPieceBits;
constexpr int kSparseStream = 1;

// Offset 5,000 is in piece 1, at position 904.
int64_t PieceOf(int64_t offset) { return offset >> kPieceBits; }
int PositionInPiece(int64_t offset) { return int(offset & (kPieceSize - 1)); }

BoundNetLog BeginLog(NetLog* net_log, const std::string& key) {
    const auto log = BoundNetLog::Create(net_log, NetLogSourceType::MEMORY_CACHE_ENTRY);
    log.LogBeginWithParameters(NetLogEventType::DISK_CACHE_MEM_ENTRY_IMPL,
                               [&](NetLogDetailLevel) { return DiskCacheEntryCreationParams(key, true); });
    return log;
}

}  // namespace

// The parameter has been moved from by the time the log begins, so the log gets `key_`, which has
// to be declared before `net_log_`.
InMemoryEntry::InMemoryEntry(WeakPtr<InMemoryBackend> backend, NetLog* net_log, std::string key)
    : backend_(std::move(backend)), key_(std::move(key)), net_log_(BeginLog(net_log, key_)) {}

// A piece has no key, so only its bytes count towards the size; the log tells it apart by its
// parent's key and its number.
InMemoryEntry::InMemoryEntry(InMemoryEntry& parent, int64_t piece)
    : backend_(parent.backend_),
      parent_(&parent),
      piece_(piece),
      net_log_(BeginLog(parent.net_log_.net_log(), dulm::format("Range_%s:%lld", parent.key_, piece))) {}

InMemoryEntry::~InMemoryEntry() {
    // Pieces go first, so that their log events end before the entry's own.
    pieces_.clear();
    // Needed for what goes without a doom, such as a piece destroyed with its parent: the rankings
    // would keep a dangling pointer.
    LeaveCache();
    if (backend_) {
        for (const auto& stream : streams_) backend_->OnSizeChanged(int(stream.size()), 0);
        backend_->OnSizeChanged(int(key_.size()), 0);
    }
    net_log_.LogEnd(NetLogEventType::DISK_CACHE_MEM_ENTRY_IMPL);
}

void InMemoryEntry::Doom() {
    // A second doom would erase by key again, and might hit a new entry made under the same key
    // since.
    if (!is_doomed_ && backend_) backend_->Doom(*this);
}

void InMemoryEntry::LeaveCache() {
    if (std::exchange(is_doomed_, true)) return;
    net_log_.LogEvent(NetLogEventType::ENTRY_DOOM);
    if (backend_) backend_->rankings().Remove(this);
}

void InMemoryEntry::NoteUse(bool is_modified) {
    last_used_ = Time::Now();
    if (is_modified) last_modified_ = last_used_;
    // MoveToFront also inserts what isn't in the list, and so would bring a doomed entry back.
    if (!is_doomed_ && backend_) backend_->rankings().MoveToFront(this);
}

int InMemoryEntry::LogResult(NetLogEventType type, int result) const {
    net_log_.LogEndWithParameters(type, [&](NetLogDetailLevel) { return EntryTransferResultParameters(result); });
    return result;
}

int InMemoryEntry::ReadData(int stream, int offset, char* buffer, int length) {
    constexpr auto type = NetLogEventType::ENTRY_READ_DATA;
    net_log_.LogBeginWithParameters(type, [&](NetLogDetailLevel) { return EntryTransferParameters(stream, offset, length); });
    return LogResult(type, Read(stream, offset, buffer, length));
}

int InMemoryEntry::Read(int stream, int offset, char* buffer, int length) {
    if (stream < 0 || stream >= CacheEntry::kStreamCount) return ERR_INVALID_ARGUMENT;
    const int size = DataSize(stream);
    // This comes before the check for a negative length, so at or past the end even that gives 0.
    // An empty read doesn't count as a use.
    if (length == 0 || offset < 0 || offset >= size) return 0;
    if (length < 0) return ERR_INVALID_ARGUMENT;
    NoteUse(false);
    return int(streams_[stream].copy(buffer, size_t(length), size_t(offset)));
}

int InMemoryEntry::WriteData(int stream, int offset, const char* bytes, int length, bool truncate) {
    constexpr auto type = NetLogEventType::ENTRY_WRITE_DATA;
    net_log_.LogBeginWithParameters(type, [&](NetLogDetailLevel) { return EntryTransferParameters(stream, offset, length, truncate); });
    return LogResult(type, Write(stream, offset, bytes, length, truncate));
}

int InMemoryEntry::Write(int stream, int offset, const char* bytes, int length, bool truncate) {
    if (stream < 0 || stream >= CacheEntry::kStreamCount || offset < 0 || length < 0) return ERR_INVALID_ARGUMENT;
    // With the backend gone the limit is 0, and nothing but an empty write at offset 0 succeeds.
    // The check below subtracts, so that offset + length can't overflow.
    const int limit = backend_ ? backend_->LargestStream() : 0;
    if (offset > limit || length > limit - offset) return ERR_FAILED;

    const int size = DataSize(stream), end = offset + length;
    // A gap is filled with zeros: 2 bytes written at 5 into a stream of 3 make it 7 long, with
    // zeros at 3 and 4.
    if (end > size || truncate) streams_[stream].resize(size_t(end));
    if (length) std::memcpy(streams_[stream].data() + offset, bytes, size_t(length));
    NoteUse(true);
    if (backend_) backend_->OnSizeChanged(size, DataSize(stream));
    return length;
}

int InMemoryEntry::PrepareSparse(int64_t offset, int length) {
    // Sparse bytes of the first piece lie in the same stream as plain data, so plain data there
    // rules them out.
    if (!is_sparse_ && DataSize(kSparseStream) > 0) return ERR_CACHE_OPERATION_NOT_SUPPORTED;
    is_sparse_ = true;
    // The spare kPieceSize lets an offset within the range be rounded up to the end of its piece
    // without overflow.
    return offset < 0 || length < 0 || offset > INT64_MAX - length - kPieceSize ? ERR_INVALID_ARGUMENT : OK;
}

std::shared_ptr<InMemoryEntry> InMemoryEntry::FindPiece(int64_t offset) {
    if (PieceOf(offset) == 0) return shared_from_this();
    const auto found = pieces_.find(PieceOf(offset));
    return found == pieces_.end() ? nullptr : found->second;
}

std::shared_ptr<InMemoryEntry> InMemoryEntry::FindOrMakePiece(int64_t offset) {
    if (auto piece = FindPiece(offset)) return piece;
    const auto piece = std::make_shared<InMemoryEntry>(*this, PieceOf(offset));
    pieces_[PieceOf(offset)] = piece;
    // The piece is still empty, so there is no size to report. It is ranked even if the entry is
    // doomed, and can still be evicted.
    if (backend_) backend_->rankings().PushFront(piece.get());
    return piece;
}

/// What can be read from there without leaving the piece.
int InMemoryEntry::BytesInPiece(int64_t offset) {
    const auto piece = FindPiece(offset);
    const int position = PositionInPiece(offset);
    // For a run from 10 up to 20, position 12 gives 8, while 5 and 20 give 0.
    return piece && position >= piece->first_sparse_byte_ ? std::max(0, piece->DataSize(kSparseStream) - position) : 0;
}

/// How far it is to bytes that can be read, or to the next piece.
int64_t InMemoryEntry::GapAt(int64_t offset) {
    const int position = PositionInPiece(offset);
    if (const auto piece = FindPiece(offset)) {
        // For a run from 10 up to 20, position 0 gives 10, and 20 gives 4,076, the way to the next
        // piece.
        const int first = std::max(piece->first_sparse_byte_, position);
        return (first < piece->DataSize(kSparseStream) ? first : kPieceSize) - position;
    }
    const auto next = pieces_.upper_bound(PieceOf(offset));
    // Without a later piece the gap reaches to INT64_MAX, which ends the caller's search at once.
    return (next == pieces_.end() ? INT64_MAX : next->first << kPieceBits) - offset;
}

int InMemoryEntry::ReadSparseData(int64_t offset, char* buffer, int length) {
    net_log_.LogBeginWithParameters(NetLogEventType::SPARSE_READ,
                                    [&](NetLogDetailLevel) { return SparseTransferParameters(offset, length); });
    int result = PrepareSparse(offset, length);
    int done = 0;
    // Stops at the first hole: with 4,096 bytes in piece 0 and 100 at the start of piece 1, a read
    // of 5,000 from 0 gives 4,196.
    while (result == OK && done < length && BytesInPiece(offset + done) > 0) {
        const auto piece = FindPiece(offset + done);
        net_log_.LogBeginWithParameters(NetLogEventType::SPARSE_READ_CHILD_DATA,
                                        [&](NetLogDetailLevel) { return SparseChildParameters(piece->net_log_.source(), length - done); });
        done += piece->ReadData(kSparseStream, PositionInPiece(offset + done), buffer + done, length - done);
        net_log_.LogEnd(NetLogEventType::SPARSE_READ_CHILD_DATA);
    }
    if (result == OK) NoteUse(false);
    net_log_.LogEnd(NetLogEventType::SPARSE_READ);
    return result == OK ? done : result;
}

int InMemoryEntry::WriteSparseData(int64_t offset, const char* bytes, int length) {
    net_log_.LogBeginWithParameters(NetLogEventType::SPARSE_WRITE,
                                    [&](NetLogDetailLevel) { return SparseTransferParameters(offset, length); });
    int result = PrepareSparse(offset, length);
    int done = 0;
    while (result >= 0 && done < length) {
        // Holding the piece marks it as in use, so the eviction that its own growth may start
        // doesn't take it.
        const auto piece = FindOrMakePiece(offset + done);
        const int position = PositionInPiece(offset + done);
        // 5,000 bytes from offset 4,000 are split into 96, 4,096 and 808.
        const int count = std::min(length - done, kPieceSize - position);
        const int size = piece->DataSize(kSparseStream);
        net_log_.LogBeginWithParameters(NetLogEventType::SPARSE_WRITE_CHILD_DATA,
                                        [&](NetLogDetailLevel) { return SparseChildParameters(piece->net_log_.source(), count); });
        result = piece->WriteData(kSparseStream, position, bytes + done, count, true);
        net_log_.LogEndWithErrorParameter(NetLogEventType::SPARSE_WRITE_CHILD_DATA, result);
        // Pieces written before the failure stay; the caller gets the error, not their count.
        if (result < 0) break;
        // A write that begins at the old end continues the run, which is why the size was taken
        // before it. Any other starts a new run, and what lies before it can no longer be read.
        if (position != size) piece->first_sparse_byte_ = position;
        done += count;
    }
    if (result >= 0) NoteUse(true);
    net_log_.LogEnd(NetLogEventType::SPARSE_WRITE);
    return result < 0 ? result : done;
}

CacheEntry::AvailableRange InMemoryEntry::GetAvailableRange(int64_t offset, int length) {
    net_log_.LogBeginWithParameters(NetLogEventType::SPARSE_GET_RANGE,
                                    [&](NetLogDetailLevel) { return SparseTransferParameters(offset, length); });
    CacheEntry::AvailableRange range{PrepareSparse(offset, length), offset};
    if (range.result == OK) {
        // `gap` skips holes, then `count` joins runs that touch across pieces. The last run may
        // pass the end of the request: asked for 200 bytes from 4,000 with two full pieces, this
        // counts 96 + 4,096 and returns 200. Looking doesn't count as a use.
        int64_t gap = 0, count = 0;
        while (gap < length && BytesInPiece(offset + gap) == 0) gap += GapAt(offset + gap);
        while (gap + count < length && BytesInPiece(offset + gap + count) > 0) count += BytesInPiece(offset + gap + count);
        if (count > 0) range = {int(std::min(count, length - gap)), offset + gap};
    }
    net_log_.LogEndWithParameters(NetLogEventType::SPARSE_GET_RANGE,
                                  [&](NetLogDetailLevel) { return SparseRangeLogParameters(range.start, range.result); });
    return range;
}

}  // namespace net
