#pragma once
#include <cstdint>

// Why connections and streams end. The codes travel in frames.

namespace net {

enum QuicErrorCode : uint32_t {
#define QUIC_ERROR(name, code) QUIC_##name = code,
#include "net/quic/protocol/quic_error_list.inc"
#undef QUIC_ERROR
};
const char* ErrorCodeName(uint32_t code);  // "QUIC_NO_ERROR"

enum QuicRstStreamErrorCode : uint32_t {
    QUIC_STREAM_NO_ERROR = 0,
    QUIC_ERROR_PROCESSING_STREAM = 1,
    QUIC_MULTIPLE_TERMINATION_OFFSETS = 2,
    QUIC_BAD_APPLICATION_PAYLOAD = 3,
    QUIC_STREAM_CONNECTION_ERROR = 4,  // the whole connection ends
    QUIC_STREAM_PEER_GOING_AWAY = 5,
    QUIC_STREAM_CANCELLED = 6,
    QUIC_RST_ACKNOWLEDGEMENT = 7,
    QUIC_STREAM_LAST_ERROR = 8,  // what a peer sends is below
};
const char* RstStreamErrorCodeName(uint32_t code);

}  // namespace net
