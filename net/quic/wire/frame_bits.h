#pragma once
#include <cstdint>

#include "net/quic/protocol/quic_protocol.h"

// The bits of a packet's flags and of its frames' type bytes, for both halves of the codec.

namespace net {

constexpr uint8_t kPublicFlagVersion = 0x01, kPublicFlagReset = 0x02;
constexpr int kConnectionIdLengthShift = 2, kSequenceNumberLengthShift = 4;
constexpr uint8_t kPublicFlagsLimit = 0x40;  // the two highest bits are reserved

constexpr uint8_t kPrivateFlagEntropy = 0x01, kPrivateFlagFecGroup = 0x02, kPrivateFlagFec = 0x04;

constexpr uint8_t kStreamFrameBit = 0x80, kStreamFin = 0x40, kStreamDataLength = 0x20;
constexpr int kStreamOffsetShift = 2;  // 0: none; else one byte less than it has. The stream id, too, has one byte more than its bits say

constexpr uint8_t kAckFrameBit = 0x40, kAckHasNacks = 0x20, kAckTruncated = 0x10;
constexpr int kAckLargestObservedShift = 2;

// Two bits stand for a length.
constexpr SequenceNumberLength kSequenceNumberLengths[] = {1, 2, 4, 6};
constexpr ConnectionIdLength kConnectionIdLengths[] = {0, 1, 4, 8};
constexpr uint8_t SequenceNumberLengthCode(SequenceNumberLength length) { return length == 1 ? 0 : length == 2 ? 1 : length == 4 ? 2 : 3; }
constexpr uint8_t ConnectionIdLengthCode(ConnectionIdLength length) { return length == 0 ? 0 : length == 1 ? 1 : length == 4 ? 2 : 3; }

}  // namespace net
