#pragma once
#include "net/disk_cache/blockfile/bit_array.h"
#include "net/disk_cache/blockfile/entry_impl.h"

namespace net {

/// At the start of stream 2 of an entry with sparse data, and of its children.
struct SparseIndexHeader {
    int64_t signature;  // when the parent's sparse data was begun: ties children to it
    uint32_t magic;
    int32_t parent_key_length;
    int32_t last_block;         // of a child: the block of which only the beginning is written; -1 for none
    int32_t last_block_length;  // how much of it
    uint32_t reserved[10];
};
static_assert(sizeof(SparseIndexHeader) == 64);

/// The sparse data of one entry: bytes at any place below 64 GB. Each MB that has any is stream 1 of an entry of its own, a child, which
/// remembers the blocks of 1 kB that are written; the parent remembers its children. Lives on the cache thread, as long as the parent is
/// in use.
class SparseControl {
public:
    enum Operation { kNone, kRead, kWrite };
    using Buffer = std::shared_ptr<IOBuffer>;

    explicit SparseControl(EntryImpl& parent) : parent_(parent) {}
    ~SparseControl();
    SparseControl(const SparseControl&) = delete;

    int Init();
    static bool MayHoldSparse(int32_t stream_1_size, int32_t stream_2_size) { return stream_1_size == 0 && stream_2_size != 0; }

    /// The number of bytes, or an error; ERR_IO_PENDING only with a callback, which then gets it. One at a time.
    int BeginSparseOperation(Operation operation, int64_t offset, const Buffer& buffer, int32_t length, const CompletionCallback& callback);
    /// How many bytes are stored from the first one in this range on, at most to the end of a child.
    int FindAvailableRange(int64_t offset, int32_t length, int64_t& start);

    void RequestAbort() { is_aborted_ = operation_ != kNone; }
    int WaitForAbort(const CompletionCallback& callback);

    /// Dooms them one by one, in tasks of their own.
    static void DeleteChildren(EntryImpl& parent);

private:
    int CreateSparseHeader();
    int OpenSparseHeader();
    void SaveChildrenMap();

    void RunChildSteps();
    bool RunChildStep();
    void AccountChildResult(int result);
    void OnChildStepDone(int result);
    void FinishSparseOperation();

    enum class Missing { kSkip, kCreate };
    bool SelectChild(int64_t offset, Missing missing);
    bool HandleMissingChild(const std::string& key, int number, Missing missing);
    bool DiscardChild(const std::string& key, int number, Missing missing);
    void MarkChildPresent(int number, bool is_present);
    void SaveChildRecord();
    void ReleaseChild();
    void RecordWrittenBlocks(int written);
    int StoredRun(int begin, int end) const;

    EntryImpl& parent_;
    bool is_initialised_ = false;
    SparseIndexHeader header_{};
    BitArray children_map_;

    EntryRef child_;  // the one that was needed last
    SparseIndexHeader child_header_{};
    BitArray child_map_;

    Operation operation_ = kNone;
    bool is_pending_ = false, is_aborted_ = false;
    CompletionCallback user_callback_;
    std::vector<std::pair<EntryRef, CompletionCallback>> abort_callbacks_;
    int64_t offset_ = 0;
    std::shared_ptr<ConsumableIOBuffer> user_buffer_;
    int32_t remaining_ = 0;  // of the bytes that were asked for
    int32_t child_offset_ = 0;
    int32_t result_ = 0;
};

}  // namespace net
