/*
 * Builds numbers from single even-chance bits: ReadSignedBits takes the magnitude from ReadBits,
 * then one more bit for the sign.
 */
#include "net/webp/bool_reader.h"

namespace net::webp {

uint32_t BoolReader::ReadBits(int count) {
    uint32_t value = 0;
    while (count--) value = value << 1 | uint32_t(ReadBit(128));
    return value;
}

int32_t BoolReader::ReadSignedBits(int count) {
    const int32_t value = int32_t(ReadBits(count));
    return ReadBit(128) ? -value : value;
}

}  // namespace net::webp
