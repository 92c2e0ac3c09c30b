/*
 * Keeps one handler for uncaught exceptions and hooks it into the end of the program. Setting a
 * handler also installs reportAndEnd as the terminate handler, which finds the exception, reports
 * it and then fails with its text.
 */
#include "platform/system/uncaught_exception.h"

#include "platform/dispatch/process.h"

namespace dulm {

namespace {
struct UncaughtExceptionSlot : NSObject {
    // Atomic, because one thread may set it while another is about to end.
    std::atomic<NSUncaughtExceptionHandler> handler = nullptr;
};
}  // namespace

[[noreturn]] static void reportAndEnd() {
    const std::exception_ptr uncaught = std::current_exception();
    if (!uncaught) fail("std::terminate was called without an exception");
    try {
        // Thrown again just to learn its type; what isn't a std::exception has no text and skips
        // the handler.
        std::rethrow_exception(uncaught);
    } catch (const std::exception& exception) {
        if (Process::currentOrNull()) reportUncaughtException(exception);
        fail(std::string("nobody caught an exception: ") + exception.what());
    } catch (...) { fail("nobody caught an exception of an unknown kind"); }
}

NSUncaughtExceptionHandler NSGetUncaughtExceptionHandler() { return shared<UncaughtExceptionSlot>().handler; }

void NSSetUncaughtExceptionHandler(NSUncaughtExceptionHandler handler) {
    shared<UncaughtExceptionSlot>().handler = handler;
    std::set_terminate(reportAndEnd);
}

void reportUncaughtException(const std::exception& exception) {
    const NSUncaughtExceptionHandler handler = NSGetUncaughtExceptionHandler();
    if (!handler) return;
    const auto* ours = dynamic_cast<const NSException*>(&exception);
    // An NSException, or a class derived from it, is passed on as it is; any other gets its class
    // name as the name and what() as the reason.
    handler(ours ? *ours : NSException(Class(typeid(exception)).name(), exception.what()));
}

}  // namespace dulm
