#pragma once

namespace net {

/// What a request is waiting for.
enum class LoadState : int {
    IDLE,
    WAITING_FOR_STALLED_SOCKET_POOL,  // its pool as a whole is full
    WAITING_FOR_AVAILABLE_SOCKET,     // its destination has all the sockets that it may have
    WAITING_FOR_DELEGATE,
    WAITING_FOR_CACHE,
    WAITING_FOR_APPCACHE,
    DOWNLOADING_PROXY_SCRIPT,
    RESOLVING_PROXY_FOR_URL,
    RESOLVING_HOST_IN_PROXY_SCRIPT,
    ESTABLISHING_PROXY_TUNNEL,
    RESOLVING_HOST,
    CONNECTING,
    SSL_HANDSHAKE,
    SENDING_REQUEST,
    WAITING_FOR_RESPONSE,
    READING_RESPONSE,
};

}  // namespace net
