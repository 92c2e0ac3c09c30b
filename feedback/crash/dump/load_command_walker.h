#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <span>

namespace dulm::quemba_shunwick {

/// The bytes of an image, wherever they lie.
class ImageSource {
public:
    virtual ~ImageSource() = default;
    virtual bool read(uint64_t offset, void* into, size_t size) const = 0;  // all of them, or it has failed
};

class ImageFile : public ImageSource {
public:
    explicit ImageFile(const char* path);
    ImageFile(const ImageFile&) = delete;
    ~ImageFile() override;
    bool read(uint64_t offset, void* into, size_t size) const override;

private:
    const int file_;
};

class ImageInMemory : public ImageSource {
public:
    explicit ImageInMemory(std::span<const uint8_t> bytes) : bytes_(bytes) {}
    bool read(uint64_t offset, void* into, size_t size) const override;

private:
    const std::span<const uint8_t> bytes_;
};

constexpr uint32_t anyCpuSubtype = UINT32_MAX;

/// Goes through the load commands of a Mach-O image, thin or fat, of either byte order. Trusts none of its numbers, and uses no heap.
///
///     for (LoadCommandWalker walker(file, cpuTypeArm64); walker.next();) …
class LoadCommandWalker {
public:
    enum CommandType : uint32_t { segment32 = 1, libraryId = 0xD, segment64 = 0x19, uuid = 0x1B };
    struct Header {
        uint64_t offset;  // in the source: what the image's own offsets count from
        bool is64Bit, isExecutable;
    };
    struct Segment {
        std::array<char, 16> name;
        uint64_t address, size, fileOffset, fileSize;
        uint32_t sectionCount;
    };
    struct Section {
        uint64_t size;
        uint32_t fileOffset;
        bool isZeroFill;
    };

    /// CPU type 0 is this machine's, of any subtype.
    LoadCommandWalker(const ImageSource& source, uint32_t cpuType, uint32_t cpuSubtype = anyCpuSubtype);
    const std::optional<Header>& header() const { return header_; }  // none when the source has no image for that CPU
    bool next();                                                     // false behind the last command, and at a damaged one

    // The command that `next` has come to. None when its bytes are missing.
    uint32_t type() const { return type_; }
    bool isSegment() const { return type_ == segment32 || type_ == segment64; }
    std::optional<Segment> segment() const;
    std::optional<Section> section(uint32_t index) const;
    std::optional<std::array<uint8_t, 16>> uuidBytes() const;
    std::optional<uint32_t> libraryVersion() const;

private:
    class Fields;
    std::optional<uint64_t> findInFatFile(uint32_t cpuType, uint32_t cpuSubtype) const;
    void readHeader(uint64_t offset, uint32_t cpuType, uint32_t cpuSubtype);

    const ImageSource& source_;
    std::optional<Header> header_;
    bool isSwapped_ = false;
    uint32_t commandsLeft_ = 0, type_ = 0;
    uint64_t offset_ = 0, nextOffset_ = 0;
};

}  // namespace dulm::quemba_shunwick
