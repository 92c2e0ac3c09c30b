/*
 * Keeps cache entries in memory by key and drops those used longest ago when their bytes pass a
 * limit. The map owns the entries; the rankings only link them, together with the pieces of sparse
 * entries, which their parents own. Callers get a wrapper that shares ownership, and that extra
 * reference is what protects an open entry from eviction. Entries report growth and shrinkage
 * through OnSizeChanged, so the total falls when an entry is destroyed, not when it is doomed.
 * Results are returned directly and the callbacks stay unused.
 */
#include "net/disk_cache/in_memory_backend.h"

#include "net/disk_cache/net_log_parameters.h"
#include "net/runtime/system.h"

namespace net {
namespace {

constexpr int32_t kDefaultSize = 10 << 20;
constexpr int32_t kLargestDefaultSize = 50 << 20;
// Eviction goes this far below the limit, so that the next small write doesn't have to evict
// again.
constexpr int32_t kEvictionMargin = 1 << 20;

// With 1 GiB of memory this gives 21,474,836 bytes; from 2,621,440,000 bytes upwards the cap
// holds. The minimum is taken in 64 bits, so the cast can't overflow.
int32_t DefaultSize() {
    const uint64_t memory = PhysicalMemoryBytes();
    return memory ? int32_t(std::min(memory / 50, uint64_t(kLargestDefaultSize))) : kDefaultSize;
}

/// A caller's hold on an entry.
class OpenInMemoryEntry : public CacheEntry {
public:
    explicit OpenInMemoryEntry(std::shared_ptr<InMemoryEntry> entry) : entry_(std::move(entry)) {}

    void Doom() override { entry_->Doom(); }
    std::string GetKey() const override { return entry_->key(); }
    Time GetLastUsed() const override { return entry_->last_used(); }
    Time GetLastModified() const override { return entry_->last_modified(); }
    int GetDataSize(int stream) const override { return entry_->DataSize(stream); }
    int ReadData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback) override {
        return entry_->ReadData(stream, offset, buffer ? buffer->data() : nullptr, length);
    }
    int WriteData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback, bool truncate) override {
        return entry_->WriteData(stream, offset, buffer ? buffer->data() : nullptr, length, truncate);
    }
    int ReadSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback) override {
        return entry_->ReadSparseData(offset, buffer->data(), length);
    }
    int WriteSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback) override {
        return entry_->WriteSparseData(offset, buffer->data(), length);
    }
    AvailableRange GetAvailableRange(int64_t offset, int length, RangeCallback) override {
        return entry_->GetAvailableRange(offset, length);
    }
    bool CanBeSparse() const override { return entry_->IsSparse(); }
    void CancelSparseIO() override {}
    int ReadyForSparseIO(CompletionCallback) override { return OK; }

private:
    const std::shared_ptr<InMemoryEntry> entry_;
};

CacheEntryResult Opened(std::shared_ptr<InMemoryEntry> entry) {
    if (!entry) return {ERR_FAILED};
    return {OK, std::make_unique<OpenInMemoryEntry>(std::move(entry))};
}

/// The latest used first, as they were when the walk began.
class InMemoryIterator : public CacheIterator {
public:
    explicit InMemoryIterator(WeakPtr<InMemoryBackend> backend) : backend_(std::move(backend)) {}

    // The first call takes a snapshot of weak pointers, so later use can't reorder the walk and
    // waiting entries don't count as in use. Entries made after it are not seen.
    CacheEntryResult OpenNextEntry(CacheEntryCallback) override {
        if (!backend_) return {ERR_FAILED};
        if (!std::exchange(has_begun_, true)) {
            // Pieces of sparse entries are ranked too, but have no key of their own, so they are
            // left out.
            const auto& rankings = backend_->rankings();
            for (InMemoryEntry* entry = nullptr; (entry = rankings.NextOrHead(entry));)
                if (!entry->parent()) entries_.push_back(entry->weak_from_this());
        }
        while (next_ < entries_.size()) {
            auto entry = entries_[next_++].lock();
            // A doomed entry can still be locked while somebody has it open, so the flag has to be
            // checked as well.
            if (entry && !entry->IsDoomed()) return Opened(std::move(entry));
        }
        return {ERR_FAILED};
    }

private:
    const WeakPtr<InMemoryBackend> backend_;
    bool has_begun_ = false;
    std::vector<std::weak_ptr<InMemoryEntry>> entries_;
    size_t next_ = 0;
};

}  // namespace

InMemoryBackend::InMemoryBackend(int32_t max_bytes, NetLog* net_log)
    : max_size_(max_bytes > 0 ? max_bytes : DefaultSize()), net_log_(net_log) {}

// Done while the members still exist: a doom needs the map and the rankings, and destroyed entries
// report their sizes.
InMemoryBackend::~InMemoryBackend() { DoomAllEntries({}); }

std::shared_ptr<InMemoryEntry> InMemoryBackend::Find(const std::string& key) const {
    const auto found = entries_.find(key);
    return found == entries_.end() ? nullptr : found->second;
}

CacheEntryResult InMemoryBackend::OpenEntry(const std::string& key, CacheEntryCallback) { return Opened(Find(key)); }

CacheEntryResult InMemoryBackend::CreateEntry(const std::string& key, CacheEntryCallback) {
    if (entries_.contains(key)) return {ERR_FAILED};
    const auto entry = std::make_shared<InMemoryEntry>(weak_.GetWeakPtr(), net_log_, key);
    entries_[key] = entry;
    rankings_.PushFront(entry.get());
    // This may evict at once. The new entry survives, since the map and `entry` make two owners,
    // which counts as in use.
    OnSizeChanged(0, int(key.size()));
    return Opened(entry);
}

int InMemoryBackend::DoomEntry(const std::string& key, CompletionCallback) {
    const auto entry = Find(key);
    if (!entry) return ERR_FAILED;
    Doom(*entry);
    return OK;
}

int InMemoryBackend::DoomAllEntries(CompletionCallback) {
    while (!entries_.empty()) Doom(*entries_.begin()->second);
    return OK;
}

/// Pieces of sparse entries have times of their own, so a later use of the entry doesn't save them.
int InMemoryBackend::DoomEntriesBetween(Time initial, Time end, CompletionCallback) {
    // Collected first, since dooming changes the list that is walked. Dooming a sparse entry can
    // also destroy pieces that come later in `found`; their weak pointers then lock to null.
    std::vector<std::weak_ptr<InMemoryEntry>> found;
    for (InMemoryEntry* entry = nullptr; (entry = rankings_.NextOrHead(entry));)
        if (entry->last_used() >= initial && (end.IsNull() || entry->last_used() < end)) found.push_back(entry->weak_from_this());
    for (const auto& weak : found)
        if (const auto entry = weak.lock()) entry->Doom();
    return OK;
}

int InMemoryBackend::DoomEntriesSince(Time initial, CompletionCallback callback) {
    return DoomEntriesBetween(initial, {}, std::move(callback));
}

std::unique_ptr<CacheIterator> InMemoryBackend::CreateIterator() { return std::make_unique<InMemoryIterator>(weak_.GetWeakPtr()); }

void InMemoryBackend::OnExternalCacheHit(const std::string& key) {
    // Only the rank changes, not last_used(), so DoomEntriesBetween still goes by the old time.
    if (const auto entry = Find(key)) rankings_.MoveToFront(entry.get());
}

void InMemoryBackend::Doom(InMemoryEntry& entry) {
    // Erasing drops the owner's pointer, perhaps the last one, while the entry and its key are
    // still needed here.
    const auto alive = entry.shared_from_this();
    entry.LeaveCache();
    if (entry.parent())
        entry.parent()->DropPiece(entry);
    else
        entries_.erase(entry.key());
}

void InMemoryBackend::OnSizeChanged(int old_size, int new_size) {
    current_size_ += new_size - old_size;
    // Only growth evicts. Dooming in Evict destroys entries, which report their shrinkage here,
    // and that must not start a second walk.
    if (new_size > old_size && current_size_ > max_size_) Evict();
}

void InMemoryBackend::Evict() {
    // With a limit of 10,485,760 bytes it goes on down to 9,437,184; with one below 1 MiB, until
    // nothing is left that isn't in use.
    const int32_t target = std::max(max_size_ - kEvictionMargin, 0);
    for (InMemoryEntry* entry = rankings_.PreviousOrTail(nullptr); entry && current_size_ > target;) {
        // Taken before the doom, which unlinks `entry`. Dooming a sparse entry can destroy its
        // pieces as well, so `newer` has to move past those, or the walk would go on from freed
        // memory.
        InMemoryEntry* newer = rankings_.PreviousOrTail(entry);
        if (!entry->IsInUse()) {
            while (newer && newer->parent() == entry) newer = rankings_.PreviousOrTail(newer);  // it goes, too
            Doom(*entry);
        }
        entry = newer;
    }
}

}  // namespace net
