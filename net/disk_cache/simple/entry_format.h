#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "net/runtime/time.h"

// What the files of an entry hold, byte for byte. They are named after the hash of its key:
//
//     6a810647363e99a9_0    header, key, stream 1, its end record, stream 0, its end record
//     6a810647363e99a9_1    header, key, stream 2, its end record; missing while that stream is empty
//     6a810647363e99a9_s    header, key, sparse ranges, each after its header; missing without any
//
// Numbers are little-endian.

namespace net {

constexpr uint64_t kEntryFileMagic = 0xfcfb6d1ba7725c30;
constexpr uint32_t kEntryFileVersion = 5;
constexpr uint32_t kSparseFileVersion = 6;
constexpr uint32_t kMaxKeyLength = 16 << 20;  // far more than any address has; a damaged file can name any length

struct EntryFileHeader {
    uint64_t magic = kEntryFileMagic;
    uint32_t version = kEntryFileVersion;
    uint32_t key_length = 0;
    uint32_t key_hash = 0;
    uint32_t padding = 0;
};
static_assert(sizeof(EntryFileHeader) == 24);

constexpr uint64_t kStreamEndMagic = 0xf4fa6f45970d41d8;
constexpr uint32_t kStreamEndHasCrc = 1;

struct StreamEndRecord {
    uint64_t magic = kStreamEndMagic;
    uint32_t flags = 0;
    uint32_t crc = 0;  // if the flags say so
    int32_t stream_size = 0;
    uint32_t padding = 0;
};
static_assert(sizeof(StreamEndRecord) == 24);

constexpr uint64_t kSparseRangeMagic = 0xeb97bf016553676b;

struct SparseRangeHeader {
    uint64_t magic = kSparseRangeMagic;
    int64_t offset = 0;
    int64_t length = 0;
    uint32_t crc = 0;  // 0: not known
    uint32_t padding = 0;
};
static_assert(sizeof(SparseRangeHeader) == 32);

/// The first 64 bits of its SHA-1 digest. Names its files.
uint64_t SimpleCacheEntryHashFromKey(std::string_view key);
constexpr int kStreamFileCount = 2;
std::string SimpleCacheFilenameForStream(uint64_t entry_hash, int file);
std::string SimpleCacheSparseFilename(uint64_t entry_hash);
/// Reads the 16 digits with which all those names begin.
bool EntryHashFromFileName(std::string_view digits, uint64_t& entry_hash);

constexpr int StreamFileOf(int stream) { return stream == 2 ? 1 : 0; }
EntryFileHeader HeaderForKey(std::string_view key, uint32_t version);

/// CRC-32 of more bytes after those that have the first one; 0 is that of nothing.
uint32_t ContinueCrc(uint32_t crc, std::string_view bytes);
uint32_t ConcatenateCrcs(uint32_t first, uint32_t second, int64_t second_length);

/// An entry's times and sizes, and what follows from them for its files.
struct SimpleEntryInfo {
    Time last_used, last_modified;
    int32_t data_size[3] = {};
    int32_t sparse_data_size = 0;

    int64_t OffsetInFile(int64_t key_length, int stream, int64_t offset) const {
        const int64_t behind_key = int64_t(sizeof(EntryFileHeader)) + key_length + offset;
        return stream == 0 ? behind_key + data_size[1] + int64_t(sizeof(StreamEndRecord)) : behind_key;
    }
    int64_t StreamEndOffset(int64_t key_length, int stream) const { return OffsetInFile(key_length, stream, data_size[stream]); }
    /// Where the last end record of a file lies.
    int64_t FileEndOffset(int64_t key_length, int file) const { return StreamEndOffset(key_length, file == 0 ? 0 : 2); }
    int64_t FileSize(int64_t key_length, int file) const { return FileEndOffset(key_length, file) + int64_t(sizeof(StreamEndRecord)); }
};

/// What is left of a file for data when header, key and one end record are taken off. Negative if it is too short for them.
constexpr int64_t SimpleCacheDataSizeFromFileSize(int64_t key_length, int64_t file_size) {
    return file_size - key_length - int64_t(sizeof(EntryFileHeader) + sizeof(StreamEndRecord));
}
constexpr int64_t SimpleCacheFileSizeFromDataSize(int64_t key_length, int64_t data_size) {
    return data_size + key_length + int64_t(sizeof(EntryFileHeader) + sizeof(StreamEndRecord));
}

}  // namespace net
