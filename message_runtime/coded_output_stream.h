#pragma once
#include <bit>
#include <cstdint>
#include <cstring>
#include <functional>
#include <memory>
#include <string_view>

namespace dulm {

/// How many bytes a number takes with seven bits a byte.
constexpr uint32_t varintSize(uint64_t value) { return (std::bit_width(value | 1) * 9 + 64) / 64; }
constexpr uint32_t tagSize(uint32_t fieldNumber) { return varintSize(uint64_t(fieldNumber) << 3); }

/// Writes the wire format of messages: into memory of a size that is known beforehand, where one byte too many raises
/// "OutOfSpace", or through a buffer into a sink. Belongs to one thread.
class PBCodedOutputStream {
public:
    /// Takes bytes and answers how many of them it took; fewer than given raises "WriteFailed".
    using Sink = std::function<size_t(std::string_view)>;
    static constexpr size_t pageSize = 4096;

    PBCodedOutputStream(void* buffer, size_t size) : begin_(static_cast<uint8_t*>(buffer)), position_(begin_), end_(begin_ + size) {}
    explicit PBCodedOutputStream(Sink sink, size_t bufferSize = pageSize)
        : sink_(std::move(sink)), own_(new uint8_t[bufferSize]), begin_(own_.get()), position_(begin_), end_(begin_ + bufferSize) {}
    PBCodedOutputStream(const PBCodedOutputStream&) = delete;
    PBCodedOutputStream& operator=(const PBCodedOutputStream&) = delete;

    void writeRawByte(uint8_t byte) {
        if (position_ == end_) empty();
        *position_++ = byte;
    }
    void writeVarint(uint64_t value) {
        for (; value >= 0x80; value >>= 7) writeRawByte(uint8_t(value) | 0x80);
        writeRawByte(uint8_t(value));
    }
    template <class T>
    void writeFixed(T value) {
        writeRaw({reinterpret_cast<const char*>(&value), sizeof(T)});  // every machine this runs on is little-endian
    }
    void writeTag(uint32_t fieldNumber, uint32_t wireType) { writeVarint(fieldNumber << 3 | wireType); }
    void writeRaw(std::string_view bytes) {
        if (size_t(end_ - position_) < bytes.size()) return writeThrough(bytes);
        if (bytes.empty()) return;
        std::memcpy(position_, bytes.data(), bytes.size());
        position_ += bytes.size();
    }
    /// A length and that many bytes.
    void writeBytes(std::string_view bytes) {
        writeVarint(bytes.size());
        writeRaw(bytes);
    }
    /// Hands the sink what the buffer holds. Whoever writes to a sink ends with this.
    void flush();

private:
    void empty();
    void writeThrough(std::string_view bytes);
    void send(std::string_view bytes);

    Sink sink_;
    std::unique_ptr<uint8_t[]> own_;
    uint8_t* const begin_;
    uint8_t* position_;
    uint8_t* const end_;
};

}  // namespace dulm
