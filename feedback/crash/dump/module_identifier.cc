/*
 * Gets 16 bytes that identify an image by walking its load commands through an ImageSource. The
 * UUID command is preferred; failing that, the contents of the sections are digested in the order
 * of the commands. Each way starts a walker of its own, so neither depends on the other having
 * run.
 */
#include "feedback/crash/dump/module_identifier.h"

#include <openssl/md5.h>

// The library's newer digests allocate.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"

namespace dulm::quemba_shunwick {

std::optional<ModuleIdentifier::Bytes> ModuleIdentifier::identifier() const {
    const auto uuid = uuidIdentifier();
    return uuid ? uuid : md5Identifier();
}

std::optional<ModuleIdentifier::Bytes> ModuleIdentifier::uuidIdentifier() const {
    for (LoadCommandWalker walker(source_, cpuType_, cpuSubtype_); walker.next();)
        if (walker.type() == LoadCommandWalker::uuid) return walker.uuidBytes();
    return std::nullopt;
}

// Goes by chunks on the stack: 5000 bytes are read as 4096 and 904. A failed read ends the range
// quietly and keeps what was digested before it.
static void hashRange(MD5_CTX& digest, const ImageSource& source, uint64_t offset, uint64_t size) {
    uint8_t chunk[4096];
    for (uint64_t done = 0; done < size; done += sizeof chunk) {
        const size_t count = std::min<uint64_t>(sizeof chunk, size - done);
        if (!source.read(offset + done, chunk, count)) return;
        MD5_Update(&digest, chunk, count);
    }
}

/// False when the segment is cut off.
static bool hashSegment(MD5_CTX& digest, const ImageSource& source, const LoadCommandWalker& walker) {
    const auto segment = walker.segment();
    if (!segment) return false;
    for (uint32_t index = 0; index < segment->sectionCount; ++index) {
        const auto section = walker.section(index);
        if (!section) return false;
        // File offsets count from the image's own header, which in a fat file isn't at 0.
        if (!section->isZeroFill && section->fileOffset != 0)
            hashRange(digest, source, walker.header()->offset + section->fileOffset, section->size);
    }
    return true;
}

std::optional<ModuleIdentifier::Bytes> ModuleIdentifier::md5Identifier() const {
    LoadCommandWalker walker(source_, cpuType_, cpuSubtype_);
    // Only a missing header means no identifier. An image without sections gets the digest of
    // nothing.
    if (!walker.header()) return std::nullopt;
    MD5_CTX digest;
    MD5_Init(&digest);
    // A segment that is cut off ends the walk, but the digest so far still counts.
    while (walker.next())
        if (walker.isSegment() && !hashSegment(digest, source_, walker)) break;
    Bytes bytes;
    MD5_Final(bytes.data(), &digest);
    return bytes;
}

}  // namespace dulm::quemba_shunwick

#pragma GCC diagnostic pop
