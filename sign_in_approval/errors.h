#pragma once
#include "platform/base/value.h"

namespace dulm {

enum class VOBError {
    UnexpectedResponse = -1,
    CredentialStore = -2,
    MissingKeys = -3,  // no enrolment, device key or master key
    Crypto = -4,       // a payload could not be sealed or opened
    ExpiredEnrollment = -5,
};

inline NSError errorOf(VOBError code) { return NSError("com.quemba.vob", int64_t(code)); }

}  // namespace dulm
