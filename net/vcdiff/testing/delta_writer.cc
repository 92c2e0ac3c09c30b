/*
 * Builds delta windows as bytes. Add, Run and Copy pass their opcode, data and address bytes to
 * Put, which stores them both in separate sections and in one interleaved stream, and then grow
 * target_length. Bytes puts the lengths before whichever form is chosen and leaves the window
 * unchanged.
 */
#include "net/vcdiff/testing/delta_writer.h"

namespace net::vcdiff {
namespace {

std::string Varint(uint64_t value) {
    // Seven bits a byte, highest group first, with the top bit set on all but the last: 300 gives
    // 0x82 0x2C.
    std::string bytes(1, char(value & 0x7f));
    while (value >>= 7) bytes.insert(bytes.begin(), char(0x80 | (value & 0x7f)));
    return bytes;
}

// Opcodes of the default table, where each type and mode has one whose size follows, then those with a size of their own.
constexpr int kRunOpcode = 0, kAddOpcode = 1, kCopyOpcode = 19, kOpcodesPerMode = 16;

}  // namespace

std::string DeltaFileHeader(char version) { return std::string("\xD6\xC3\xC4") + version + '\0'; }

void DeltaWindow::Put(const std::string& instruction, const std::string& bytes, const std::string& address) {
    instructions += instruction;
    data += bytes;
    addresses += address;
    stream += instruction + bytes + address;
}

DeltaWindow& DeltaWindow::Add(const std::string& text) {
    const size_t size = text.size();
    // A text of 5 bytes gets opcode 6 alone; an empty one, or one above 17, gets opcode 1 and a
    // varint size.
    Put(size >= 1 && size <= 17 ? std::string(1, char(kAddOpcode + size)) : char(kAddOpcode) + Varint(size), text, "");
    target_length += size;
    return *this;
}

DeltaWindow& DeltaWindow::Run(size_t size, char byte) {
    Put(char(kRunOpcode) + Varint(size), std::string(1, byte), "");
    target_length += size;
    return *this;
}

DeltaWindow& DeltaWindow::Copy(size_t size, uint64_t address, uint8_t mode) {
    // Comes before the opcode, since it may turn mode into 0, and before target_length grows,
    // since mode 1 counts back from where this copy starts.
    const std::string encoded = EncodeAddress(address, mode);
    const int opcode = kCopyOpcode + mode * kOpcodesPerMode;
    Put(size >= 4 && size <= 18 ? std::string(1, char(opcode + size - 3)) : char(opcode) + Varint(size), "", encoded);
    target_length += size;
    return *this;
}

// Falls back to mode 0 where the wanted one can't express the address.
std::string DeltaWindow::EncodeAddress(uint64_t address, uint8_t& mode) {
    std::string encoded;
    if (mode == 1) encoded = Varint(source_length + target_length - address);
    if (mode >= 2 && mode <= 5 && near_[mode - 2] <= address) encoded = Varint(address - near_[mode - 2]);
    // Address 1800 has slot 264, so only mode 7 fits, with byte 8, and only while the slot holds
    // 1800.
    if (mode >= 6 && same_[address % 768] == address && address % 768 / 256 == mode - 6u) encoded = char(address % 256);
    if (encoded.empty()) {
        mode = 0;
        encoded = Varint(address);
    }
    near_[next_near_] = same_[address % 768] = address;
    next_near_ = (next_near_ + 1) % 4;
    return encoded;
}

std::string DeltaWindow::Bytes() const {
    std::string sections = interleaved ? stream : data + instructions + addresses;
    std::string lengths = interleaved ? Varint(0) + Varint(stream.size()) + Varint(0)
                                      : Varint(data.size()) + Varint(instructions.size()) + Varint(addresses.size());
    if (indicator & kChecksum) lengths += Varint(checksum);
    const std::string encoding = Varint(target_length) + char(delta_indicator) + lengths + sections;
    std::string window(1, char(indicator));
    if (indicator & (kFromDictionary | kFromTarget)) window += Varint(source_length) + Varint(source_position);
    // The stated length covers what follows it; extra_encoding_length alters only the number, not
    // the bytes.
    return window + Varint(encoding.size() + extra_encoding_length) + encoding;
}

}  // namespace net::vcdiff
