#pragma once
#include "platform/base/value.h"

namespace dulm {

/// The name under which an account talks to the assistant, for about a week.
struct JEUVeySession {
    std::string sessionId;
    Date expirationDate;

    static JEUVeySession session();  // a new one
    static std::optional<JEUVeySession> sessionFromDictionary(const Value& dictionary);
    Dictionary dictionaryRepresentation() const;
    bool hasExpired() const { return expirationDate.sinceNow() <= 0; }
};

}  // namespace dulm
