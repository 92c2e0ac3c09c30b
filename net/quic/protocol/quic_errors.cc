/*
 * Turns the error codes of connections and streams into their names, with a fixed text for unknown
 * codes.
 */
#include "net/quic/protocol/quic_errors.h"

namespace net {

const char* ErrorCodeName(uint32_t code) {
    switch (code) {
// The same list makes the enum in the header, so names and codes stay in step.
#define QUIC_ERROR(name, code) \
    case code:                 \
        return "QUIC_" #name;
#include "net/quic/protocol/quic_error_list.inc"
#undef QUIC_ERROR
        default:
            return "INVALID_ERROR_CODE";
    }
}

const char* RstStreamErrorCodeName(uint32_t code) {
    // The code is the index here, so the order must be that of the enum, without gaps.
    constexpr const char* names[] = {
        "QUIC_STREAM_NO_ERROR",         "QUIC_ERROR_PROCESSING_STREAM", "QUIC_MULTIPLE_TERMINATION_OFFSETS",
        "QUIC_BAD_APPLICATION_PAYLOAD", "QUIC_STREAM_CONNECTION_ERROR", "QUIC_STREAM_PEER_GOING_AWAY",
        "QUIC_STREAM_CANCELLED",        "QUIC_RST_ACKNOWLEDGEMENT",     "QUIC_STREAM_LAST_ERROR",
    };
    return code <= QUIC_STREAM_LAST_ERROR ? names[code] : "INVALID_RST_STREAM_ERROR_CODE";
}

}  // namespace net
