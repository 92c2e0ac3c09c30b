#pragma once
#include "platform/base/result.h"

namespace dulm {

/// Hears of an exception that nobody catches, on the throwing thread, just before the program ends. (What leaves a queued job is caught
/// by the queue.) A process has one slot for it: whoever wants to share it keeps the earlier handler and calls it in turn.
using NSUncaughtExceptionHandler = void (*)(const NSException& exception);

NSUncaughtExceptionHandler NSGetUncaughtExceptionHandler();  // null: none
void NSSetUncaughtExceptionHandler(NSUncaughtExceptionHandler handler);

/// What the platform does with such an exception, short of ending the program. One of C++'s own is named after its class.
void reportUncaughtException(const std::exception& exception);

}  // namespace dulm
