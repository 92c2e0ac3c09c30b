/*
 * Finds the image for one CPU in a Mach-O source, thin or fat, and steps through its load commands
 * with a single small buffer on the stack. The constructor chooses the slice, and its header gives
 * the byte order, the number of commands and the place of the first one. From there next moves
 * from command to command, and the readers of segments, sections, identifiers and versions read
 * again at the offset it has reached. All bytes come through the source, so a damaged offset or
 * size ends in a failed read.
 */
#include "feedback/crash/dump/load_command_walker.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "feedback/crash/dump/task_source.h"

namespace dulm::quemba_shunwick {

constexpr uint32_t fatMagic = 0xCAFEBABE, magic32 = 0xFEEDFACE, magic64 = 0xFEEDFACF;
constexpr uint32_t executableFileType = 2, zeroFillSectionType = 1;

// When the file can't be opened, file_ is -1: pread then fails, so does the read, and a walker
// finds no header.
ImageFile::ImageFile(const char* path) : file_(open(path, O_RDONLY | O_CLOEXEC)) {}
ImageFile::~ImageFile() {
    if (file_ >= 0) close(file_);
}
bool ImageFile::read(uint64_t offset, void* into, size_t size) const { return pread(file_, into, size, off_t(offset)) == ssize_t(size); }

bool ImageInMemory::read(uint64_t offset, void* into, size_t size) const {
    // Offset and size are never added, as a damaged offset could make the sum overflow. Of 100
    // bytes, a read of 32 at 90 copies the last 10 and returns false.
    if (offset >= bytes_.size()) return false;
    const size_t available = std::min<size_t>(size, bytes_.size() - offset);
    std::memcpy(into, bytes_.data() + offset, available);
    return available == size;
}

/// One record, read whole, and then its fields one after the other.
class LoadCommandWalker::Fields {
public:
    Fields(const ImageSource& source, uint64_t offset, size_t size, bool isSwapped)
        : isWhole_(source.read(offset, bytes_.data(), size)), isSwapped_(isSwapped) {}

    // A record that isn't whole still gives numbers, from zeros or half-read bytes, so this has to
    // be asked before anything is done with them.
    bool isWhole() const { return isWhole_; }
    uint32_t word() { return number<uint32_t>(); }
    uint64_t address(bool is64Bit) { return is64Bit ? number<uint64_t>() : word(); }
    template <class Byte, size_t count>
    std::array<Byte, count> bytes() {
        std::array<Byte, count> taken;
        std::memcpy(taken.data(), &bytes_[std::exchange(at_, at_ + count)], count);
        return taken;
    }
    Fields& skip(size_t count) {
        at_ += count;
        return *this;
    }

private:
    template <class Number>
    Number number() {
        auto taken = bytes<uint8_t, sizeof(Number)>();
        // Only numbers are turned round; names and identifiers keep the order they have in the
        // image.
        if (isSwapped_) std::reverse(taken.begin(), taken.end());
        return std::bit_cast<Number>(taken);
    }
    // Has to stand before isWhole_: members are initialized in this order, and the zeros would
    // otherwise wipe out what the constructor has just read. The largest record, a 64-bit section,
    // fills all 80 bytes.
    std::array<uint8_t, 80> bytes_{};
    size_t at_ = 0;
    const bool isWhole_, isSwapped_;
};

static bool isWantedCpu(uint32_t type, uint32_t subtype, uint32_t wantedType, uint32_t wantedSubtype) {
    return type == wantedType && (wantedSubtype == anyCpuSubtype || subtype == wantedSubtype);
}

LoadCommandWalker::LoadCommandWalker(const ImageSource& source, uint32_t cpuType, uint32_t cpuSubtype) : source_(source) {
    if (cpuType == 0) {
        cpuType = ownCpuType;
        cpuSubtype = anyCpuSubtype;
    }
    const uint32_t magic = Fields(source, 0, 4, false).word();
    const bool isFat = magic == fatMagic || magic == __builtin_bswap32(fatMagic);
    // For a thin image this is an optional that holds 0, not an empty one, so its header is read
    // at the very start. A fat file without a fitting slice gives none, and header_ stays empty.
    if (const auto offset = isFat ? findInFatFile(cpuType, cpuSubtype) : 0) readHeader(*offset, cpuType, cpuSubtype);
}

std::optional<uint64_t> LoadCommandWalker::findInFatFile(uint32_t cpuType, uint32_t cpuSubtype) const {
    const uint32_t count = Fields(source_, 0, 8, true).skip(4).word();
    for (uint64_t index = 0; index < count; ++index) {
        // Behind 8 bytes of magic and count lie big-endian entries of 20 bytes, so entry 2 begins
        // at 48. The count may be any number: the first entry that can't be read ends the search.
        Fields entry(source_, 8 + 20 * index, 20, true);
        if (!entry.isWhole()) break;
        const uint32_t type = entry.word();
        const uint32_t subtype = entry.word();
        if (isWantedCpu(type, subtype, cpuType, cpuSubtype)) return entry.word();
    }
    return std::nullopt;
}

void LoadCommandWalker::readHeader(uint64_t offset, uint32_t cpuType, uint32_t cpuSubtype) {
    const uint32_t asStored = Fields(source_, offset, 4, false).word();
    // Anything but a native magic counts as swapped. If it was no magic at all, it doesn't match
    // after swapping either, and the check below refuses it.
    isSwapped_ = asStored != magic32 && asStored != magic64;
    // This bit marks a 64-bit CPU type, whose header has one more word at its end; the commands
    // begin behind it.
    const size_t size = cpuType & 0x01000000 ? 32 : 28;
    Fields fields(source_, offset, size, isSwapped_);
    const uint32_t magic = fields.word();
    const uint32_t type = fields.word();
    const uint32_t subtype = fields.word();
    if (!fields.isWhole() || (magic != magic32 && magic != magic64) || !isWantedCpu(type, subtype, cpuType, cpuSubtype)) return;
    // Takes the file type, so that the next word is the number of commands: the order of these two
    // statements matters.
    header_ = Header{.offset = offset, .is64Bit = magic == magic64, .isExecutable = fields.word() == executableFileType};
    commandsLeft_ = fields.word();
    nextOffset_ = offset + size;
}

bool LoadCommandWalker::next() {
    if (commandsLeft_ == 0) return false;
    offset_ = nextOffset_;
    Fields fields(source_, offset_, 8, isSwapped_);
    type_ = fields.word();
    const uint32_t size = fields.word();
    if (!fields.isWhole() || size < 8) return false;  // a smaller one would lead to the same place again and again
    nextOffset_ = offset_ + size;
    --commandsLeft_;
    return true;
}

static size_t segmentCommandSize(bool is64Bit) { return is64Bit ? 72 : 56; }

std::optional<LoadCommandWalker::Segment> LoadCommandWalker::segment() const {
    const bool is64Bit = type_ == segment64;
    Fields fields(source_, offset_, segmentCommandSize(is64Bit), isSwapped_);
    if (!fields.isWhole()) return std::nullopt;
    // Initializers in braces run from left to right, and each takes the next field, so their order
    // is that of the record. With 64 bits the name is at 8, the address at 24 and the section
    // count at 64.
    return Segment{.name = fields.skip(8).bytes<char, 16>(),
                   .address = fields.address(is64Bit),
                   .size = fields.address(is64Bit),
                   .fileOffset = fields.address(is64Bit),
                   .fileSize = fields.address(is64Bit),
                   .sectionCount = fields.skip(8).word()};
}

std::optional<LoadCommandWalker::Section> LoadCommandWalker::section(uint32_t index) const {
    const bool is64Bit = type_ == segment64;
    const size_t size = is64Bit ? 80 : 68;
    Fields fields(source_, offset_ + segmentCommandSize(is64Bit) + index * size, size, isSwapped_);
    if (!fields.isWhole()) return std::nullopt;
    // Passes over two names and the address. In a 64-bit section the size is then at 40, the file
    // offset at 48 and the flags at 64, whose low byte is the section's type.
    fields.skip(32).address(is64Bit);
    return Section{
        .size = fields.address(is64Bit), .fileOffset = fields.word(), .isZeroFill = (fields.skip(12).word() & 0xFF) == zeroFillSectionType};
}

std::optional<std::array<uint8_t, 16>> LoadCommandWalker::uuidBytes() const {
    Fields fields(source_, offset_, 24, isSwapped_);
    return fields.isWhole() ? std::optional(fields.skip(8).bytes<uint8_t, 16>()) : std::nullopt;
}

std::optional<uint32_t> LoadCommandWalker::libraryVersion() const {
    Fields fields(source_, offset_, 24, isSwapped_);
    return fields.isWhole() ? std::optional(fields.skip(16).word()) : std::nullopt;
}

}  // namespace dulm::quemba_shunwick
