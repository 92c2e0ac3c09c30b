#pragma once
#include "platform/base/value.h"

namespace dulm {

/// What the application's user is told when a sign-in has failed: an error of `kJEUAuthErrorDomain` with the category of the library's
/// error as its code, and that error below it. None for no error, and when the user has given up. Main thread.
NSError authErrorWithUnderlyingError(const NSError& error);

}  // namespace dulm
