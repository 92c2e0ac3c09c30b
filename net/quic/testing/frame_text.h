#pragma once
#include <string>

#include "net/quic/protocol/quic_protocol.h"

namespace net {

/// A frame as a test reads it: "stream 5 @100 fin: hello", "ack 7 missing 3 4". Times and entropy are left out.
std::string TextOfFrame(const QuicFrame& frame);

}  // namespace net
