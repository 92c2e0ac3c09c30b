#pragma once
#include "platform/base/value.h"

namespace dulm {

inline constexpr const char* JEUErrorDomain = "JEUErrorDomain";  // of the application's own errors

NSError jeu_errorWithDescription(const std::string& description);
inline NSError jeu_errorWithCode(int64_t code) { return NSError(JEUErrorDomain, code); }

inline bool jeu_isEqualToDomain(const NSError& error, const std::string& domain) { return error.domain() == domain; }
NSError jeu_underlyingError(const NSError& error);  // none when nothing lies below it

/// The same error with what the server said as text, where it came as bytes.
NSError jeu_convertData(const NSError& error);

void jeu_showAlert(const NSError& error);  // to the user, and to the log

}  // namespace dulm
