/*
 * Derives an entry's hash, file names and header from its key, and wraps zlib's CRC-32 so that a
 * checksum can be carried on or joined. Nothing here keeps state or touches a file.
 */
#include "net/disk_cache/simple/entry_format.h"

#include <zlib.h>

#include <cstring>

#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"
#include "platform/base/format.h"
#include "platform/system/security.h"

namespace net {

uint64_t SimpleCacheEntryHashFromKey(std::string_view key) {
    uint64_t hash;
    // The digest's first bytes are taken as they lie in memory: on a little-endian machine the
    // very first one gives the last two digits of the file name.
    std::memcpy(&hash, dulm::sha1(key).data(), sizeof hash);
    return hash;
}

std::string SimpleCacheFilenameForStream(uint64_t entry_hash, int file) { return dulm::format("%016llx_%1d", entry_hash, file); }

std::string SimpleCacheSparseFilename(uint64_t entry_hash) { return dulm::format("%016llx_s", entry_hash); }

bool EntryHashFromFileName(std::string_view digits, uint64_t& entry_hash) {
    return digits.size() == 16 && HexStringToUInt64(digits, entry_hash);
}

EntryFileHeader HeaderForKey(std::string_view key, uint32_t version) {
    return {.version = version, .key_length = uint32_t(key.size()), .key_hash = SuperFastHash(key)};
}

uint32_t ContinueCrc(uint32_t crc, std::string_view bytes) {
    return uint32_t(crc32_z(crc, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()));
}

uint32_t ConcatenateCrcs(uint32_t first, uint32_t second, int64_t second_length) {
    // Needs only the byte count of the second part, not its bytes.
    return uint32_t(crc32_combine(first, second, z_off_t(second_length)));
}

}  // namespace net
