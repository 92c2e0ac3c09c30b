#pragma once
#include "platform/base/value.h"

namespace dulm {

inline constexpr const char* kJEUVeyErrorDomain = "kJEUVeyErrorDomain";

/// Why the assistant's server hasn't answered. Each error has a description and a recovery suggestion for the user.
struct JEUVeyError {
    enum Type : int64_t { NotSignedIn = 1, Network = 2, Server = 3, BadResponse = 4 };  // the error's code
    static NSError errorWithType(Type type, const NSError& underlying = {});
    static std::string logType(const NSError& error);  // a label for analytics
};

}  // namespace dulm
