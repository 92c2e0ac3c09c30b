#pragma once
#include <optional>
#include <string>

#include "platform/base/data.h"
#include "platform/bluetooth/attributes.h"

namespace dulm::att {

// Bluetooth's attribute protocol: the packets, as far as both managers speak them. Numbers are little-endian.

enum Opcode : uint8_t {
    ErrorResponse = 0x01,
    ExchangeMtuRequest = 0x02,
    ExchangeMtuResponse = 0x03,
    FindInformationRequest = 0x04,
    FindInformationResponse = 0x05,
    ReadByTypeRequest = 0x08,
    ReadByTypeResponse = 0x09,
    ReadRequest = 0x0a,
    ReadResponse = 0x0b,
    ReadBlobRequest = 0x0c,
    ReadBlobResponse = 0x0d,
    ReadByGroupTypeRequest = 0x10,
    ReadByGroupTypeResponse = 0x11,
    WriteRequest = 0x12,
    WriteResponse = 0x13,
    Notification = 0x1b,
    WriteCommand = 0x52,
};
enum Error : uint8_t { RequestNotSupported = 0x06, AttributeNotFound = 0x0a };
enum Type : uint16_t { PrimaryService = 0x2800, Characteristic = 0x2803, ClientConfiguration = 0x2902 };

constexpr size_t mtu = 517;  // the largest packet both sides agree on
constexpr size_t largestValue = mtu - 3;

/// Builds a packet.
class Writer {
public:
    explicit Writer(uint8_t opcode) { bytes_ += char(opcode); }
    Writer& u8(uint8_t value) {
        bytes_ += char(value);
        return *this;
    }
    Writer& u16(uint16_t value) { return u8(uint8_t(value)).u8(uint8_t(value >> 8)); }
    Writer& uuid(const CBUUID& uuid);
    Writer& bytes(std::string_view bytes) {
        bytes_ += bytes;
        return *this;
    }
    size_t size() const { return bytes_.size(); }
    operator Data() const { return Data(bytes_); }

private:
    std::string bytes_;
};

/// Reads one; what isn't there reads as 0 and leaves the reader not ok.
class Reader {
public:
    explicit Reader(const Data& packet) : rest_(packet.view()) {}
    uint8_t u8();
    uint16_t u16();
    CBUUID uuid();
    std::string_view bytes(size_t count);
    std::string_view rest() { return bytes(rest_.size()); }
    size_t left() const { return rest_.size(); }
    bool ok() const { return ok_; }

private:
    std::string_view rest_;
    bool ok_ = true;
};

}  // namespace dulm::att
