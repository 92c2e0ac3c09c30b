/*
 * Puts UUIDs into attribute packets and takes fields out of them; Reader fetches everything
 * through bytes(), so after one short read nothing is left and ok() stays false.
 */
#include "platform/bluetooth/att.h"

#include "platform/base/encoding.h"

namespace dulm::att {

static int hexDigit(char c) { return c >= '0' && c <= '9' ? c - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1; }

Writer& Writer::uuid(const CBUUID& uuid) {
    std::string digits;
    for (char c : uuid.string())
        if (hexDigit(c) >= 0) digits += c;
    digits.resize(32, '0');
    // The last byte goes out first; Reader::uuid turns the order round again.
    for (int i = 15; i >= 0; --i) u8(uint8_t(hexDigit(digits[2 * i]) << 4 | hexDigit(digits[2 * i + 1])));
    return *this;
}

std::string_view Reader::bytes(size_t count) {
    if (count > rest_.size()) ok_ = false;
    const std::string_view taken = rest_.substr(0, count);
    rest_.remove_prefix(taken.size());
    return taken;
}

uint8_t Reader::u8() {
    const auto byte = bytes(1);
    return byte.empty() ? 0 : uint8_t(byte[0]);
}

uint16_t Reader::u16() {
    // Read in a statement of its own, because the operands of | have no fixed order: 0x34 0x12
    // must give 0x1234.
    const uint16_t low = u8();
    return uint16_t(low | u8() << 8);
}

CBUUID Reader::uuid() {
    const auto raw = bytes(16);
    return raw.empty() ? CBUUID("") : CBUUID(uuidFromBytes(std::string(raw.rbegin(), raw.rend())));
}

}  // namespace dulm::att
