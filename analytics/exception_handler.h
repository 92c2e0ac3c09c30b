#pragma once
#include "platform/base/result.h"

namespace dulm {

/// Sends the first uncaught exception as a fatal hit of the default tracker, turns the thread's loop for five seconds so that it can
/// leave, and then calls the handler that was there before.
void DZWUncaughtExceptionHandler(const NSException& exception);
/// Installing twice changes nothing; nor does removing when somebody else's handler has taken the place.
void setDZWUncaughtExceptionHandlerInstalled(bool installed);

namespace DZWExceptionParser {
/// The name, and the symbols of the call stack from its third line on. A length of 0 is no limit.
std::string exceptionDescription(const std::string& name, const std::vector<std::string>& callStack, size_t maxLength = 150);
/// Of a line such as "3 dulm 0x5581 symbol + 12".
std::optional<std::string> symbolFromStackFrame(const std::string& frame);
}  // namespace DZWExceptionParser

}  // namespace dulm
