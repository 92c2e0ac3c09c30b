#include "sign_in_approval/secure_message/failures.h"

#include <openssl/err.h>

#include <cstdio>

#include "platform/base/fail.h"

namespace dulm::sm {

std::nullopt_t CoreLogError(const char* message) {
    ERR_clear_error();  // or a TLS connection on this thread would take OpenSSL's complaint for its own
    std::fprintf(stderr, "[ERROR] %s\n", message);
    std::fflush(stderr);
    return std::nullopt;
}

void CoreLogErrorAndStop(const char* message) {
    CoreLogError(message);
    fail(message);
}

}  // namespace dulm::sm
