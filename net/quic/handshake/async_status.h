#pragma once

namespace net {

/// The result of an operation. When it is pending, the callback tells once, later; else it never runs.
enum QuicAsyncStatus { QUIC_SUCCESS = 0, QUIC_FAILURE = 1, QUIC_PENDING = 2 };

}  // namespace net
