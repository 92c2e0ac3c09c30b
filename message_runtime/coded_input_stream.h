#pragma once
#include <cstdint>
#include <cstring>
#include <optional>
#include <string>

#include "platform/base/result.h"

namespace dulm {

class PBGeneratedMessage;
class PBUnknownFieldSet;
class PBExtensionRegistry;

/// Reads the wire format of messages out of bytes in memory: variable-length numbers, fixed ones, texts, nested messages and
/// groups. Wrong bytes raise; afterwards the stream is of no further use. Belongs to one thread.
class PBCodedInputStream {
public:
    static constexpr uint64_t noLimit = ~uint64_t(0);
    static constexpr uint32_t deepest = 64;  // messages and groups within each other
    static constexpr uint64_t mostMemoryPerByte = 32, alwaysEnoughMemory = 32 << 20;

    explicit PBCodedInputStream(Data data, uint32_t recursionDepth = 0)
        : data_(std::move(data)), position_(data_.begin()), end_(data_.end()), recursionDepth_(recursionDepth) {}

    /// 0 at the end of the input or of the limit.
    uint32_t readTag() {
        if (position_ == end_) return lastTag_ = 0;
        lastTag_ = readVarint32();
        if (lastTag_ == 0) raise("Invalid last tag %d", 0);
        return lastTag_;
    }
    void checkLastTagWas(uint32_t expected) const {
        if (lastTag_ != expected) raiseLastTag(expected);
    }
    /// False for the end of a group.
    bool skipField(uint32_t tag);
    void skipMessage();

    double readDouble() { return readFixed<double>(); }
    float readFloat() { return readFixed<float>(); }
    uint64_t readUInt64() { return readVarint64(); }
    int64_t readInt64() { return int64_t(readVarint64()); }
    int32_t readInt32() { return int32_t(readVarint32()); }
    uint32_t readUInt32() { return readVarint32(); }
    int32_t readEnum() { return int32_t(readVarint32()); }
    bool readBool() { return readVarint32() != 0; }
    uint64_t readFixed64() { return readFixed<uint64_t>(); }
    uint32_t readFixed32() { return readFixed<uint32_t>(); }
    int64_t readSFixed64() { return readFixed<int64_t>(); }
    int32_t readSFixed32() { return readFixed<int32_t>(); }
    int32_t readSInt32() {
        const uint32_t value = readVarint32();
        return int32_t(value >> 1 ^ (0 - (value & 1)));
    }
    int64_t readSInt64() {
        const uint64_t value = readVarint64();
        return int64_t(value >> 1 ^ (0 - (value & 1)));
    }
    /// Empty when the bytes aren't UTF-8.
    std::string readString();
    /// Nothing, and nothing read, for a negative length.
    std::optional<Data> readData();
    /// As a field of a message has it: a negative length is wrong input.
    Data readFieldData();

    void readMessage(PBGeneratedMessage& message, const PBExtensionRegistry* registry);
    void readGroup(uint32_t fieldNumber, PBGeneratedMessage& message, const PBExtensionRegistry* registry);
    void readUnknownGroup(uint32_t fieldNumber, PBUnknownFieldSet& fields);

    /// Ends the input `byteLimit` from here, until popLimit gets back what this returned.
    uint64_t pushLimit(uint64_t byteLimit) {
        const uint64_t old = limit_, here = position();
        if (byteLimit > old - here) raiseLimit(here + byteLimit);
        popLimit(here + byteLimit);
        return old;
    }
    void popLimit(uint64_t oldLimit) {
        limit_ = oldLimit;
        end_ = data_.begin() + std::min<uint64_t>(data_.size(), oldLimit);
    }
    uint64_t bytesUntilLimit() const { return limit_ == noLimit ? noLimit : limit_ - position(); }
    uint64_t position() const { return position_ - data_.begin(); }
    bool isAtEnd() const { return position_ == end_; }
    uint32_t recursionDepth() const { return recursionDepth_; }

    /// What is left of the input or up to the limit, and how many varints that is.
    uint64_t bytesAhead() const { return end_ - position_; }
    uint64_t countVarints() const;

    /// One level deeper, and back. Deeper than `deepest` raises.
    void enter() {
        if (recursionDepth_ >= deepest) raiseDepth();
        ++recursionDepth_;
    }
    void exit() { --recursionDepth_; }

    bool isMerging = false;  // what is read becomes part of a message that is there already

    /// For a message that is about to be made, and to stay. An empty one has two bytes here and takes hundreds: too many of them raise.
    void payFor(uint64_t memory) {
        memory_ += memory;
        if (memory_ > alwaysEnoughMemory && memory_ > mostMemoryPerByte * data_.size()) raiseMemory();
    }

private:
    uint32_t readVarint32() { return readVarint<uint32_t>("Unable to read varint32"); }
    uint64_t readVarint64() { return readVarint<uint64_t>("Unable to read varint64"); }
    template <class T>
    T readVarint(const char* whenTooLong) {
        if (position_ == end_) raiseTruncated();
        const uint8_t first = *position_;
        if (first >= 0x80) return readLongVarint<T>(whenTooLong);
        ++position_;
        return first;
    }
    /// Ten bytes at most; what goes beyond T's width is dropped.
    template <class T>
    T readLongVarint(const char* whenTooLong) {
        const uint8_t* at = position_;
        T value = 0;
        for (int shift = 0; shift < 70; shift += 7) {
            if (at == end_) raiseTruncated();
            const uint8_t byte = *at++;
            if (shift < int(sizeof(T)) * 8) value |= T(byte & 0x7F) << shift;
            if (byte >= 0x80) continue;
            position_ = at;
            return value;
        }
        raise(whenTooLong);
    }
    template <class T>
    T readFixed() {
        T value;
        need(sizeof(T));
        std::memcpy(&value, position_, sizeof(T));  // every machine this runs on is little-endian
        position_ += sizeof(T);
        return value;
    }
    void need(uint64_t count) {
        if (uint64_t(end_ - position_) < count) raiseTruncated();
    }
    uint32_t readLength();  // of something that must follow whole
    [[noreturn]] void raiseTruncated();
    [[noreturn]] void raiseLimit(uint64_t limit) const;
    [[noreturn]] void raiseLastTag(uint32_t expected) const;
    [[noreturn]] void raiseDepth() const;
    [[noreturn]] void raiseMemory() const;
    [[noreturn]] static void raise(const char* reason, int64_t argument = 0);

    Data data_;
    const uint8_t* position_;
    const uint8_t* end_;  // of the input or of the limit, whichever comes first
    uint64_t limit_ = noLimit;
    uint64_t memory_ = 0;  // of the messages made so far
    uint32_t lastTag_ = 0;
    uint32_t recursionDepth_;
};

}  // namespace dulm
