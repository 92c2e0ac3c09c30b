/*
 * Keeps sparse data as a file header and the key, followed by ranges, each a small header with its
 * bytes right after it. Opening scans that chain into a map by logical offset, which later reads,
 * writes and queries rely on to find data. A write overwrites the parts that ranges already hold
 * and appends new ranges for the gaps, so ranges never overlap, grow or move. They are dropped
 * only all together, by cutting the file back to its key.
 */
#include "net/disk_cache/simple/sparse_file.h"

#include <algorithm>

#include "net/disk_cache/simple/record_io.h"

namespace net {
// A missing file counts as empty and stays closed; the first Write then creates it.
std::optional<int32_t> SimpleSparseFile::OpenSparseFile() {
    file_.Initialize(path_, FileFlagOpen | FileFlagRead | FileFlagWrite);
    if (IsOpen()) return LoadSparseRanges();
    if (file_.error_details() == FileErrorNotFound) return 0;
    return {};
}

std::optional<int32_t> SimpleSparseFile::LoadSparseRanges() {
    EntryFileHeader header;
    if (!ReadRecord(file_, 0, header) || header.magic != kEntryFileMagic || header.version != kSparseFileVersion) return {};
    const int64_t file_size = file_.GetLength();
    sparse_ranges_.clear();
    int64_t total = 0;
    // The scan succeeds only if the last range ends exactly at the end of the file, so a cut-off
    // header or surplus bytes make it fail.
    for (sparse_tail_offset_ = FirstRangeOffset(); sparse_tail_offset_ != file_size;) {
        SparseRangeHeader range;
        if (!ReadRecord(file_, sparse_tail_offset_, range) || range.magic != kSparseRangeMagic) return {};
        const int64_t data = sparse_tail_offset_ + int64_t(sizeof range);
        // The last test keeps End() from overflowing.
        if (range.offset < 0 || range.length <= 0 || range.length > file_size - data || range.offset > INT64_MAX - range.length) return {};
        // With 0 to 100 loaded, a range at 100 passes, but one at 50 is refused, as is a second
        // one at 0.
        const auto next = FirstRangeEndingAfter(range.offset);
        if (next != sparse_ranges_.end() && next->first < range.offset + range.length) return {};  // they never overlap
        sparse_ranges_.insert({range.offset, {range.offset, range.length, range.crc, data}});
        sparse_tail_offset_ = data + range.length;
        total += range.length;
    }
    if (total > INT32_MAX) return {};
    return int32_t(total);
}

bool SimpleSparseFile::MakeSparseFile() {
    file_.Initialize(path_, FileFlagCreate | FileFlagRead | FileFlagWrite);
    if (!IsOpen()) return false;
    sparse_ranges_.clear();
    sparse_tail_offset_ = FirstRangeOffset();
    return WriteRecord(file_, 0, HeaderForKey(key_, kSparseFileVersion)) && WriteAll(file_, sizeof(EntryFileHeader), key_);
}

bool SimpleSparseFile::ResetSparseFile() {
    // The map is cleared only once the file has been cut, so after a failure it still describes
    // what is there.
    if (!file_.SetLength(FirstRangeOffset())) return false;
    sparse_ranges_.clear();
    sparse_tail_offset_ = FirstRangeOffset();
    return true;
}

bool SimpleSparseFile::WriteRangeHeader(const SparseRangeInfo& range) {
    const SparseRangeHeader header{.offset = range.offset, .length = range.length, .crc = range.crc};
    return WriteRecord(file_, range.file_offset - int64_t(sizeof header), header);
}

// The CRC covers the whole range, so a partial read goes unchecked. A stored 0 means that none is
// known.
bool SimpleSparseFile::ReadRangeData(const SparseRangeInfo& range, int64_t offset, char* buffer, int length) {
    if (file_.Read(range.file_offset + offset, buffer, length) != length) return false;
    const bool is_whole = offset == 0 && length == range.length;
    return !is_whole || range.crc == 0 || ContinueCrc(0, {buffer, size_t(length)}) == range.crc;
}

bool SimpleSparseFile::OverwriteRangeData(SparseRangeInfo& range, int64_t offset, std::string_view bytes) {
    const bool is_whole = offset == 0 && int64_t(bytes.size()) == range.length;
    const uint32_t crc = is_whole ? ContinueCrc(0, bytes) : 0;
    // A partial overwrite would need the untouched bytes for a new CRC, so it stores 0 instead.
    // The header goes first: if the data then fails, no old CRC is left to vouch for mixed bytes.
    if (crc != range.crc) {
        range.crc = crc;
        if (!WriteRangeHeader(range)) return false;
    }
    return WriteAll(file_, range.file_offset + offset, bytes);
}

bool SimpleSparseFile::AppendRange(int64_t offset, std::string_view bytes) {
    const SparseRangeInfo range{offset, int64_t(bytes.size()), ContinueCrc(0, bytes),
                                sparse_tail_offset_ + int64_t(sizeof(SparseRangeHeader))};
    if (!WriteRangeHeader(range) || !WriteAll(file_, range.file_offset, bytes)) return false;
    // Map and tail change only after both writes succeed, so the next append starts over a failed
    // one.
    sparse_ranges_.insert({offset, range});
    sparse_tail_offset_ = range.file_offset + range.length;
    return true;
}

// As ranges don't overlap, only the one before the lower bound can hold the offset. With 0 to 100
// and 200 to 300, offset 50 gives the first, 100 already the second.
SimpleSparseFile::Ranges::iterator SimpleSparseFile::FirstRangeEndingAfter(int64_t offset) {
    const auto next = sparse_ranges_.lower_bound(offset);
    if (next == sparse_ranges_.begin()) return next;
    const auto previous = std::prev(next);
    return previous->second.End() > offset ? previous : next;
}

int SimpleSparseFile::Read(int64_t offset, char* buffer, int length) {
    int done = 0;
    for (auto next = FirstRangeEndingAfter(offset); done < length && next != sparse_ranges_.end(); ++next) {
        const SparseRangeInfo& range = next->second;
        const int64_t position = offset + done;
        if (range.offset > position) break;
        const int count = int(std::min<int64_t>(length - done, range.End() - position));
        if (!ReadRangeData(range, position - range.offset, buffer + done, count)) return ERR_CACHE_READ_FAILURE;
        done += count;
    }
    return done;
}

int SimpleSparseFile::Write(int64_t offset, const char* data, int length, uint64_t maximum_size, int32_t& sparse_size) {
    if (!IsOpen() && !MakeSparseFile()) return ERR_CACHE_WRITE_FAILURE;
    // The length counts in full, even where it will only overwrite. The INT32_MAX cap keeps
    // sparse_size from overflowing.
    if (uint64_t(sparse_size) + uint64_t(length) > std::min<uint64_t>(maximum_size, INT32_MAX)) {
        if (!ResetSparseFile()) return ERR_CACHE_WRITE_FAILURE;
        sparse_size = 0;
    }
    const std::string_view bytes(data, size_t(length));
    int done = 0;
    const auto append = [&](int64_t count) {
        if (!AppendRange(offset + done, bytes.substr(size_t(done), size_t(count)))) return false;
        done += int(count);
        // Only appended bytes add to the size; overwritten ones were counted before.
        sparse_size += int32_t(count);
        return true;
    };
    // With a range from 100 to 200, writing 50 to 250 appends 50 bytes, overwrites 100 and appends
    // 50. Inserting into the map leaves `next` valid, and the new range lies before it, so it
    // isn't visited.
    for (auto next = FirstRangeEndingAfter(offset); done < length && next != sparse_ranges_.end(); ++next) {
        SparseRangeInfo& range = next->second;
        if (range.offset >= offset + length) break;
        if (range.offset > offset + done && !append(range.offset - offset - done)) return ERR_CACHE_WRITE_FAILURE;
        const int64_t position = offset + done;
        const auto count = size_t(std::min<int64_t>(length - done, range.End() - position));
        if (!OverwriteRangeData(range, position - range.offset, bytes.substr(size_t(done), count))) return ERR_CACHE_WRITE_FAILURE;
        done += int(count);
    }
    if (done < length && !append(length - done)) return ERR_CACHE_WRITE_FAILURE;
    return length;
}

// Joins ranges that touch. With 100 to 200 and 200 to 260, asking for 200 bytes from 50 gives 150
// bytes from 100, cut off at 250.
CacheEntry::AvailableRange SimpleSparseFile::GetAvailableRange(int64_t offset, int length) {
    const int64_t end = offset + length;
    auto next = FirstRangeEndingAfter(offset);
    if (next == sparse_ranges_.end() || next->second.offset >= end) return {0, offset};
    const int64_t start = std::max(offset, next->second.offset);
    int64_t available_to = start;
    for (; next != sparse_ranges_.end() && next->second.offset <= available_to && available_to < end; ++next)
        available_to = next->second.End();
    return {int(std::min(available_to, end) - start), start};
}

}  // namespace net
