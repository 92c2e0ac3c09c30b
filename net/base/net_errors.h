#pragma once
#include <functional>
#include <string>

namespace net {

/// 0 when an operation went well, a negative code when not. Operations that move data give the number of bytes in the same
/// place. ERR_IO_PENDING isn't a failure: the callback will tell.
enum NetError : int {
    OK = 0,
#define NET_ERROR(name, code) ERR_##name = code,
#include "net/base/net_error_list.inc"
#undef NET_ERROR
};

/// Told the result of what was ERR_IO_PENDING.
using CompletionCallback = std::function<void(int result)>;

std::string NetErrorShortName(int error);   // ERR_CONNECTION_RESET
std::string FormatNetErrorName(int error);  // net::ERR_CONNECTION_RESET, for log lines

/// Of what a system call left in errno.
NetError MapPosixErrorToNetError(int system_error);

/// The server's certificate is at fault: the user may be asked whether to go on.
constexpr bool IsCertificateError(int error) {
    return (error > ERR_CERT_END && error <= ERR_CERT_COMMON_NAME_INVALID) || error == ERR_SSL_PINNED_KEY_NOT_IN_CERT_CHAIN;
}

}  // namespace net
