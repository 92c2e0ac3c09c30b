#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

// Flat records, field by field, without names or types: whoever reads one must know in which order it was written. Files
// hold them.

namespace net {

/// Writes a record. The first four bytes tell the size of the payload; each field starts at a multiple of four.
class Pickle {
public:
    /// With a larger header, what follows the payload size in it is the caller's to fill.
    explicit Pickle(size_t header_size = 4);
    /// Refers to the bytes of another pickle, whatever its header; they must outlive it. What isn't one is empty.
    static Pickle ReadOnly(std::string_view bytes);

    void WriteInt(int32_t value) { WriteValue(value); }
    void WriteUInt32(uint32_t value) { WriteValue(value); }
    void WriteInt64(int64_t value) { WriteValue(value); }
    void WriteUInt64(uint64_t value) { WriteValue(value); }
    void WriteDouble(double value) { WriteValue(value); }
    void WriteUInt16(uint16_t value) { WriteValue(value); }
    void WriteBool(bool value) { WriteInt(value); }
    void WriteBytes(std::string_view bytes);   // without their length
    void WriteString(std::string_view bytes);  // text or data, after its length

    std::span<char> HeaderFields() { return {buffer_.data() + 4, header_size_ - 4}; }
    std::string_view Bytes() const { return bytes_.data() ? bytes_ : std::string_view(buffer_).substr(0, header_size_ + size_); }
    std::string_view Payload() const { return Bytes().substr(header_size_); }
    size_t GetTotalAllocatedSize() const { return buffer_.size(); }

private:
    template <class T>
    void WriteValue(T value) {
        WriteBytes({reinterpret_cast<const char*>(&value), sizeof value});
    }
    void Resize(size_t capacity);

    std::string buffer_;      // header and capacity
    std::string_view bytes_;  // somebody else's
    size_t header_size_ = 0, size_ = 0;
};

/// Reads the fields in their order. After one that isn't there, all fail: read everything and look once.
class PickleReader {
public:
    explicit PickleReader(const Pickle& pickle) : rest_(pickle.Payload()) {}  // the pickle must outlive it

    bool ReadBool(bool& value);
    bool ReadInt(int32_t& value) { return ReadValue(value); }
    bool ReadUInt16(uint16_t& value) { return ReadValue(value); }
    bool ReadUInt32(uint32_t& value) { return ReadValue(value); }
    bool ReadInt64(int64_t& value) { return ReadValue(value); }
    bool ReadUInt64(uint64_t& value) { return ReadValue(value); }
    bool ReadDouble(double& value) { return ReadValue(value); }
    bool ReadBytes(int64_t count, std::string_view& bytes);  // these two give views into the pickle
    bool ReadData(std::string_view& bytes);
    bool ReadString(std::string& text);

private:
    template <class T>
    bool ReadValue(T& value) {
        std::string_view bytes;
        if (!ReadBytes(sizeof value, bytes)) return false;
        bytes.copy(reinterpret_cast<char*>(&value), sizeof value);
        return true;
    }
    std::string_view rest_;
};

}  // namespace net
