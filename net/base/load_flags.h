#pragma once

namespace net {

/// How a request is to be carried out: any of these bits.
enum LoadFlags : int {
    LOAD_NORMAL = 0,
    // The cache.
    LOAD_VALIDATE_CACHE = 0x1,
    LOAD_BYPASS_CACHE = 0x2,
    LOAD_PREFERRING_CACHE = 0x4,
    LOAD_ONLY_FROM_CACHE = 0x8,
    LOAD_DISABLE_CACHE = 0x10,

    LOAD_DISABLE_CERT_REVOCATION_CHECKING = 0x20,
    LOAD_DO_NOT_SAVE_COOKIES = 0x40,
    LOAD_BYPASS_PROXY = 0x80,
    LOAD_VERIFY_EV_CERT = 0x100,
    LOAD_DO_NOT_SEND_COOKIES = 0x200,
    LOAD_DO_NOT_SEND_AUTH_DATA = 0x400,
    LOAD_IGNORE_ALL_CERT_ERRORS = 0x800,
    LOAD_MAIN_FRAME = 0x1000,
    LOAD_REPORT_RAW_HEADERS = 0x2000,
    LOAD_PREFETCH = 0x4000,
    LOAD_IGNORE_LIMITS = 0x8000,  // of sockets
    LOAD_MAYBE_USER_GESTURE = 0x10000,
    LOAD_DO_NOT_USE_EMBEDDED_IDENTITY = 0x20000,  // a name and password in the URL
};

}  // namespace net
