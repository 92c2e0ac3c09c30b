#include "net/base/net_errors.h"

#include <cerrno>

#include "net/runtime/logging.h"
#include "net/runtime/system.h"

namespace net {

std::string NetErrorShortName(int error) {
    switch (error) {
        case OK:
            return "OK";
#define NET_ERROR(name, code) \
    case ERR_##name:          \
        return "ERR_" #name;
#include "net/base/net_error_list.inc"
#undef NET_ERROR
    }
    return "ERR_<unknown>";
}

std::string FormatNetErrorName(int error) { return "net::" + NetErrorShortName(error); }

NetError MapPosixErrorToNetError(int system_error) {
    // clang-format off
    switch (system_error) {
        case 0: return OK;
        case EPERM: case EACCES: case EISDIR: case ETXTBSY: case EROFS: return ERR_ACCESS_DENIED;
        case ENOENT: case ENOTDIR: return ERR_FILE_NOT_FOUND;
        case E2BIG: case EFAULT: case ENODEV: case EINVAL: return ERR_INVALID_ARGUMENT;
        case EBADF: return ERR_INVALID_HANDLE;
        case EDEADLK: case EBUSY: case ENFILE: case EMFILE: case EUSERS: case ENOLCK: return ERR_INSUFFICIENT_RESOURCES;
        case ENOMEM: case ENOBUFS: return ERR_OUT_OF_MEMORY;
        case EEXIST: return ERR_FILE_EXISTS;
        case EFBIG: return ERR_FILE_TOO_BIG;
        case ENOSPC: case EDQUOT: return ERR_FILE_NO_SPACE;
        case EPIPE: case ECONNRESET: return ERR_CONNECTION_RESET;
        case ENETRESET: return ERR_NETWORK_CHANGED;
        case EAGAIN: return ERR_IO_PENDING;
        case EMSGSIZE: return ERR_MSG_TOO_BIG;
        case ENOTSUP: case ENOSYS: return ERR_NOT_IMPLEMENTED;
        case EAFNOSUPPORT: case ENETUNREACH: case EHOSTDOWN: case EHOSTUNREACH: return ERR_ADDRESS_UNREACHABLE;
        case EADDRINUSE: return ERR_ADDRESS_IN_USE;
        case EADDRNOTAVAIL: return ERR_ADDRESS_INVALID;
        case ENETDOWN: return ERR_INTERNET_DISCONNECTED;
        case ECONNABORTED: return ERR_CONNECTION_ABORTED;
        case EISCONN: return ERR_SOCKET_IS_CONNECTED;
        case ENOTCONN: return ERR_SOCKET_NOT_CONNECTED;
        case ETIMEDOUT: return ERR_TIMED_OUT;
        case ECONNREFUSED: return ERR_CONNECTION_REFUSED;
        case ENAMETOOLONG: return ERR_FILE_PATH_TOO_LONG;
        case ECANCELED: return ERR_ABORTED;
    }
    // clang-format on
    LogRecord(kLogWarning) << "Unknown error " << PhoneErrorNumber(system_error) << " mapped to net::ERR_FAILED";
    return ERR_FAILED;
}

}  // namespace net
