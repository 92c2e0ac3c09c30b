/*
 * Stores a huge stream with gaps by cutting it into pieces of 1 MiB, each of them a cache entry of
 * its own, called a child. The parent entry keeps a bitmap of its children, and each child a
 * bitmap of its blocks of 1 KiB. BeginSparseOperation takes one operation at a time; RunChildStep
 * handles the part that falls into one child, and the loop goes on until all is done, a gap or an
 * error comes, or a child's operation is pending, in which case OnChildStepDone takes it up again.
 * One child is open at a time, and its bitmap is in memory until ReleaseChild saves it.
 */
#include "net/disk_cache/blockfile/sparse_control.h"

#include "net/disk_cache/blockfile/backend_impl.h"
#include "net/disk_cache/net_log_parameters.h"
#include "platform/base/format.h"

namespace net {

constexpr int kSparseIndex = 2, kSparseData = 1;  // streams
// Offset 3,000,000 lies in child 2, which begins at 2,097,152, at 902,848 within it, and so in its
// block 881.
constexpr int kChildBits = 20, kChildSize = 1 << kChildBits;
constexpr int kBlockBits = 10, kBlockSize = 1 << kBlockBits;
constexpr int kBlocksInChild = kChildSize / kBlockSize;
constexpr int kFirstChildren = 1024;  // that a new map has room for
// In bytes. 8192 bytes are 65,536 bits, and as many children of 1 MiB reach exactly to
// `kSparseEnd`, so these constants can only change together.
constexpr int kLargestChildrenMap = 8192;
constexpr int kSparseHeaderSize = sizeof(SparseIndexHeader);
// The header and 1024 bits, which are 128 bytes. SelectChild takes no child whose index has
// another size.
constexpr int kChildRecordSize = kSparseHeaderSize + kBlocksInChild / 8;
constexpr int64_t kSparseEnd = int64_t(1) << 36;

// Both numbers are in hex: key "k", signature 0x1f and number 26 give "Range_k:1f:1a". With the
// signature in the key, a parent that is created anew doesn't come upon children of an earlier one
// with the same key.
static std::string ChildKey(const std::string& parent_key, int64_t signature, int number) {
    return "Range_" + parent_key + dulm::format(":%llx:%llx", signature, int64_t(number));
}

// There is no callback, so anything but the full size at return, a short write too, counts as a
// failure.
static bool WriteSparseIndex(EntryImpl& entry, int offset, std::string bytes) {
    const auto buffer = std::make_shared<StringIOBuffer>(std::move(bytes));
    return entry.CacheThreadWrite(kSparseIndex, offset, buffer, buffer->size(), nullptr, false) == buffer->size();
}

// The header's layout in memory is its layout in the file; it is read back with `memcpy`.
static std::string BytesOf(const SparseIndexHeader& header) { return {reinterpret_cast<const char*>(&header), sizeof header}; }

// ---- The parent ----

int SparseControl::Init() {
    // An entry with data in this stream is an ordinary one and can't become sparse.
    if (parent_.stream(kSparseData).Size() != 0) return ERR_CACHE_OPERATION_NOT_SUPPORTED;
    const int result = parent_.stream(kSparseIndex).Size() == 0 ? CreateSparseHeader() : OpenSparseHeader();
    // The destructor goes by this. Without it, a map would be written into an entry that was
    // refused.
    is_initialised_ = result == OK;
    return result;
}

int SparseControl::CreateSparseHeader() {
    // A child can't have children of its own.
    if (parent_.record()->entry_flags & kSparseChildFlag) return ERR_CACHE_OPERATION_NOT_SUPPORTED;
    header_.signature = Time::Now().InMicroseconds();
    header_.magic = IndexFileHeader::kMagic;
    header_.parent_key_length = parent_.record()->key_length;
    children_map_.Resize(kFirstChildren);
    // Only the header is written here; the map follows when the object is destroyed. The flag
    // comes after the write, so a failure doesn't leave the entry marked as a parent.
    if (!WriteSparseIndex(parent_, 0, BytesOf(header_))) return ERR_CACHE_OPERATION_NOT_SUPPORTED;
    parent_.AddEntryFlags(kSparseParentFlag);
    return OK;
}

// From 128 to 8192 bytes. An index shorter than its header gives a negative size and is refused as
// well.
static bool IsChildrenMapSize(int64_t size) { return size >= kFirstChildren / 8 && size <= kLargestChildrenMap && size % 4 == 0; }

int SparseControl::OpenSparseHeader() {
    EntryStream& index = parent_.stream(kSparseIndex);
    if (!IsChildrenMapSize(index.Size() - kSparseHeaderSize) || !(parent_.record()->entry_flags & kSparseParentFlag))
        return ERR_CACHE_OPERATION_NOT_SUPPORTED;
    const std::string bytes = index.Contents();
    if (bytes.empty()) return ERR_CACHE_READ_FAILURE;
    memcpy(&header_, bytes.data(), sizeof header_);
    if (header_.magic != IndexFileHeader::kMagic || header_.parent_key_length != parent_.record()->key_length)
        return ERR_CACHE_OPERATION_NOT_SUPPORTED;
    children_map_.SetBytes(std::string_view(bytes).substr(sizeof header_));
    return OK;
}

// Begins behind the header, which stays as it was written at creation.
void SparseControl::SaveChildrenMap() { WriteSparseIndex(parent_, kSparseHeaderSize, std::string(children_map_.Bytes())); }

SparseControl::~SparseControl() {
    // The open child's record is saved before the map that leads to it.
    ReleaseChild();
    if (is_initialised_) SaveChildrenMap();
}

// ---- Reading and writing ----

static int CheckSparseRange(int64_t offset, int32_t length) {
    if (offset < 0 || length < 0) return ERR_INVALID_ARGUMENT;
    // Subtracts instead of adding, so a huge offset can't overflow. A range that ends exactly at
    // `kSparseEnd` is refused too: for 1024 bytes the last offset allowed is `kSparseEnd` - 1025.
    // The number of a child thus stays below 65,536.
    return offset >= kSparseEnd - length ? ERR_CACHE_OPERATION_NOT_SUPPORTED : OK;
}

int SparseControl::BeginSparseOperation(Operation operation, int64_t offset, const Buffer& buffer, int32_t length,
                                        const CompletionCallback& callback) {
    if (operation_ != kNone) return ERR_CACHE_OPERATION_NOT_SUPPORTED;
    const int error = CheckSparseRange(offset, length);
    // A valid range without a buffer returns OK and starts nothing.
    if (error != OK || !buffer) return error;

    operation_ = operation;
    offset_ = offset;
    user_buffer_ = std::make_shared<ConsumableIOBuffer>(buffer, size_t(length));
    remaining_ = length;
    user_callback_ = callback;
    result_ = 0;
    is_pending_ = is_aborted_ = false;
    parent_.net_log().LogBeginWithParameters(operation == kRead ? NetLogEventType::SPARSE_READ : NetLogEventType::SPARSE_WRITE,
                                             [&](NetLogDetailLevel) { return SparseTransferParameters(offset, length); });
    RunChildSteps();
    if (is_pending_) return ERR_IO_PENDING;
    // Dropped before the end is announced: the result is returned here, and the callback must not
    // deliver it a second time.
    user_callback_ = nullptr;
    FinishSparseOperation();
    return result_;
}

void SparseControl::RunChildSteps() {
    while (RunChildStep()) {}
}

/// True when there is more to do at once.
bool SparseControl::RunChildStep() {
    if (remaining_ == 0 || result_ < 0) return false;
    const bool is_write = operation_ == kWrite;
    // A child that is missing ends a read with what it has so far. For a write false means that
    // none could be created, and `result_` has the error.
    if (!SelectChild(offset_, is_write ? Missing::kCreate : Missing::kSkip)) return false;
    child_offset_ = int32_t(offset_ & (kChildSize - 1));
    // 2000 bytes at offset 1,048,000 become 576 bytes in child 0, and in the next step 1424 bytes
    // at the beginning of child 1.
    int32_t length = std::min(remaining_, kChildSize - child_offset_);
    if (!is_write) {
        const int32_t stored = StoredRun(child_offset_, child_offset_ + length);
        // Cutting `remaining_` as well makes this the last step, so the caller gets a short count
        // and nothing from behind the gap.
        if (stored < length) remaining_ = length = stored;  // it ends here
        if (length == 0) return false;
    }

    parent_.net_log().LogBeginWithParameters(is_write ? NetLogEventType::SPARSE_WRITE_CHILD_DATA : NetLogEventType::SPARSE_READ_CHILD_DATA,
                                             [&](NetLogDetailLevel) { return SparseChildParameters(child_->net_log().source(), length); });
    CompletionCallback on_done;
    // Holds a reference to the parent until the child is done. Without a callback from the user
    // none is passed on to the child either.
    if (user_callback_) on_done = [this, parent = parent_.Ref()](int result) { OnChildStepDone(result); };
    const int result = is_write ? child_->CacheThreadWrite(kSparseData, child_offset_, user_buffer_, length, on_done, false)
                                : child_->CacheThreadRead(kSparseData, child_offset_, user_buffer_, length, on_done);
    if (result == ERR_IO_PENDING) {
        is_pending_ = true;
        return false;
    }
    AccountChildResult(result);
    // 0 stops the loop too: nothing has moved on, and the same step would be repeated for ever.
    return result > 0;
}

// Both ways lead here, the immediate one and the one through OnChildStepDone. An error replaces
// the count of bytes that earlier steps had reached.
void SparseControl::AccountChildResult(int result) {
    parent_.net_log().LogEndWithErrorParameter(
        operation_ == kWrite ? NetLogEventType::SPARSE_WRITE_CHILD_DATA : NetLogEventType::SPARSE_READ_CHILD_DATA, result);
    if (result < 0) {
        result_ = result;
        return;
    }
    if (operation_ == kWrite) RecordWrittenBlocks(result);
    result_ += result;
    offset_ += result;
    remaining_ -= result;
    user_buffer_->Consume(result);
}

void SparseControl::OnChildStepDone(int result) {
    // Reset first, because RunChildSteps may set it again; the last line then sees whether the
    // operation goes on.
    is_pending_ = false;
    AccountChildResult(result);
    // What the child has done is still counted after an abort, but no further step begins.
    if (is_aborted_)
        parent_.net_log().LogEvent(NetLogEventType::CANCELLED);
    else if (result > 0)
        RunChildSteps();
    if (!is_pending_) FinishSparseOperation();
}

void SparseControl::FinishSparseOperation() {
    parent_.net_log().LogEnd(operation_ == kRead ? NetLogEventType::SPARSE_READ : NetLogEventType::SPARSE_WRITE);
    operation_ = kNone;
    is_aborted_ = false;
    user_buffer_ = nullptr;
    // What they start may need this again.
    const auto waiting = std::exchange(abort_callbacks_, {});
    // The user hears of the end first, then those who wait for the abort. They get OK whatever the
    // operation's result was.
    if (const auto callback = std::exchange(user_callback_, nullptr)) callback(result_);
    for (const auto& [parent, callback] : waiting) callback(OK);
}

// OK means that there is nothing to wait for and the callback won't be called. Otherwise it is
// called once, when the operation has ended, and the parent is held until then.
int SparseControl::WaitForAbort(const CompletionCallback& callback) {
    if (!is_aborted_) return OK;
    abort_callbacks_.emplace_back(parent_.Ref(), callback);
    return ERR_IO_PENDING;
}

// ---- Children ----

bool SparseControl::SelectChild(int64_t offset, Missing missing) {
    const int number = int(offset >> kChildBits);
    const std::string key = ChildKey(parent_.GetKey(), header_.signature, number);
    // Successive operations within the same 1 MiB keep the child open. Any other child is saved
    // and closed before the next is opened.
    if (child_ && child_->GetKey() == key) return true;
    ReleaseChild();
    if (!children_map_.Get(number)) return HandleMissingChild(key, number, missing);
    // A set bit is only a hint: if the child can't be opened, it is treated like one that never
    // was.
    child_ = parent_.backend().OpenEntryByKey(key);
    if (!child_) return HandleMissingChild(key, number, missing);

    const bool is_child = child_->record()->entry_flags & kSparseChildFlag && child_->stream(kSparseIndex).Size() == kChildRecordSize;
    const std::string record = is_child ? child_->stream(kSparseIndex).Contents() : "";
    // Empty both for an entry that isn't a proper child and for a record that can't be read;
    // either way the child is given up.
    if (record.empty()) return DiscardChild(key, number, missing);
    memcpy(&child_header_, record.data(), sizeof child_header_);
    if (child_header_.signature != header_.signature || child_header_.magic != IndexFileHeader::kMagic)
        return DiscardChild(key, number, missing);
    child_map_.SetBytes(std::string_view(record).substr(sizeof child_header_));
    // A partial block has from 0 to 1023 bytes. With any other value only that block is forgotten,
    // and the whole blocks in the map still count.
    if (child_header_.last_block_length < 0 || child_header_.last_block_length >= kBlockSize) {
        child_header_.last_block = -1;
        child_header_.last_block_length = 0;
    }
    return true;
}

bool SparseControl::HandleMissingChild(const std::string& key, int number, Missing missing) {
    // Reads and searches stop here; only a write creates a child.
    if (missing == Missing::kSkip) return false;
    child_ = parent_.backend().CreateEntryByKey(key);
    if (!child_) {
        result_ = ERR_CACHE_READ_FAILURE;
        return false;
    }
    child_->AddEntryFlags(kSparseChildFlag);
    child_header_ = header_;
    child_map_ = BitArray(kBlocksInChild);
    // Saved at once with an empty map, so the child has a complete record before the parent's map
    // names it.
    SaveChildRecord();
    MarkChildPresent(number, true);
    return true;
}

bool SparseControl::DiscardChild(const std::string& key, int number, Missing missing) {
    MarkChildPresent(number, false);
    child_->DoomOnCacheThread();
    // Let go without ReleaseChild, which would write a record into the doomed entry.
    child_ = nullptr;
    return HandleMissingChild(key, number, missing);
}

void SparseControl::MarkChildPresent(int number, bool is_present) {
    // A new map has room for 1024 children, which is 1 GiB; it grows when a write goes beyond
    // that.
    if (number >= children_map_.size()) children_map_.Resize(number + 1);
    children_map_.Set(number, is_present);
}

void SparseControl::SaveChildRecord() { WriteSparseIndex(*child_, 0, BytesOf(child_header_) + std::string(child_map_.Bytes())); }

void SparseControl::ReleaseChild() {
    if (child_) SaveChildRecord();
    child_ = nullptr;
}

void SparseControl::RecordWrittenBlocks(int written) {
    // 1000 bytes written at 1500 end at 2500: `first` is 1, `last` is 2 and `tail` is 452. Block 1
    // counts only if its first 476 bytes were stored before; if not, `first` becomes 2.
    const int end = child_offset_ + written, last = end >> kBlockBits, tail = end & (kBlockSize - 1);
    int first = child_offset_ >> kBlockBits;
    const int offset_in_first = child_offset_ & (kBlockSize - 1);
    // A block counts from its beginning only.
    if (offset_in_first && (child_header_.last_block != first || child_header_.last_block_length < offset_in_first)) ++first;
    // A write inside one block that doesn't continue its beginning leaves no trace in the map,
    // such as 100 bytes at 1500 in an empty child.
    if (first > last) return;
    // A write up to the child's end makes `last` 1024, past the map, but `tail` is 0 then and the
    // map isn't asked.
    const bool has_tail = tail && !child_map_.Get(last);
    // There is room for one partial block in each child, so a new one takes the place of the one
    // before.
    child_header_.last_block = has_tail ? last : -1;
    child_header_.last_block_length = has_tail ? tail : 0;
    child_map_.FillRange(first, last, true);
}

/// How many bytes are stored without a gap, beginning with the first.
int SparseControl::StoredRun(int begin, int end) const {
    // With blocks 0 and 1 in the map and 452 bytes of block 2, the stored part ends at 2500. From
    // 1500 that leaves 1000 bytes; from 3000 the clamp makes it 0.
    const int first = begin >> kBlockBits;
    const int missing = child_map_.NextBitWithValue(first, kBlocksInChild, false).value_or(kBlocksInChild);
    const int tail = missing == child_header_.last_block ? child_header_.last_block_length : 0;
    const int stored = std::min((missing << kBlockBits) + tail, child_->record()->stream_sizes[kSparseData]);  // the map may be damaged
    return std::clamp(stored, begin, end) - begin;
}

int SparseControl::FindAvailableRange(int64_t offset, int32_t length, int64_t& start) {
    start = offset;
    // SelectChild would replace the child that a running operation is using.
    if (operation_ != kNone) return ERR_CACHE_OPERATION_NOT_SUPPORTED;
    const int error = CheckSparseRange(offset, length);
    if (error != OK) return error;
    parent_.net_log().LogBeginWithParameters(NetLogEventType::SPARSE_GET_RANGE,
                                             [&](NetLogDetailLevel) { return SparseTransferParameters(offset, length); });
    int found = 0;
    // The run found ends at the latest with its child, so it can be shorter than what is stored
    // without a gap.
    for (int64_t place = offset, end = offset + length; place < end && found == 0;) {
        const int64_t child_start = place & ~int64_t(kChildSize - 1), child_end = std::min(end, child_start + kChildSize);
        if (!SelectChild(place, Missing::kSkip)) {
            place = child_end;
            continue;
        }
        // After the first place it goes on from block to block, since data counts only from a
        // block's beginning: if 1500 has nothing, 2048 is next. `start` is set before `place`
        // moves on.
        for (; place < child_end && found == 0; place = ((place >> kBlockBits) + 1) << kBlockBits) {
            found = StoredRun(int(place - child_start), int(child_end - child_start));
            if (found) start = place;
        }
    }
    parent_.net_log().LogEndWithParameters(NetLogEventType::SPARSE_GET_RANGE,
                                           [&](NetLogDetailLevel) { return SparseRangeLogParameters(start, found); });
    return found;
}

// ---- Deleting ----

namespace {

// Belongs to the tasks that are posted for it, and goes away with the last one. Each task dooms
// one child, so other work of the thread gets its turn in between.
struct SparseChildSweeper {
    std::weak_ptr<BackendImpl> backend;
    std::string parent_key;
    int64_t signature;
    BitArray children;

    static void DeleteNextChild(const std::shared_ptr<SparseChildSweeper>& sweeper) {
        const auto backend = sweeper->backend.lock();
        const auto number = sweeper->children.NextBitWithValue(0, sweeper->children.size(), true);
        // Ends when the backend is gone or no bit is left.
        if (!backend || !number) return;
        backend->CacheThreadDoom(ChildKey(sweeper->parent_key, sweeper->signature, *number));
        // Cleared whatever became of the child, so each task gets on to the next one and the sweep
        // comes to an end.
        sweeper->children.Set(*number, false);
        Post(sweeper);
    }
    static void Post(const std::shared_ptr<SparseChildSweeper>& sweeper) {
        GetCurrentThreadTaskRunner()->PostTask([sweeper] { DeleteNextChild(sweeper); });
    }
};

}  // namespace

// Reads the parent's stored index, so it has to be called while that can still be read. The
// sweeper gets copies of the key, the signature and the map and doesn't need the parent
// afterwards. An entry whose streams don't look like a sparse parent's is left alone.
void SparseControl::DeleteChildren(EntryImpl& parent) {
    EntryStream& index = parent.stream(kSparseIndex);
    if (!IsChildrenMapSize(index.Size() - kSparseHeaderSize) || parent.stream(kSparseData).Size() != 0) return;
    const std::string bytes = index.Contents();
    if (bytes.empty()) return;
    parent.net_log().LogEvent(NetLogEventType::SPARSE_DELETE_CHILDREN);
    SparseIndexHeader header;
    memcpy(&header, bytes.data(), sizeof header);
    const auto sweeper = std::make_shared<SparseChildSweeper>();
    sweeper->backend = parent.backend().weak_from_this();
    sweeper->parent_key = parent.GetKey();
    sweeper->signature = header.signature;
    sweeper->children.SetBytes(std::string_view(bytes).substr(sizeof header));
    SparseChildSweeper::Post(sweeper);
}

}  // namespace net
