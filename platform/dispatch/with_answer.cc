/*
 * Puts an exception's text both into a complaint and into the error, where it is the localized
 * description.
 */
#include "platform/dispatch/with_answer.h"

namespace dulm {

NSError errorOfException(const std::exception& exception) {
    complain(std::string("An exception has ended work that somebody waits for: ") + exception.what());
    return NSError("NSExceptionErrorDomain", 1, {{NSError::localizedDescriptionKey, std::string(exception.what())}});
}

}  // namespace dulm
