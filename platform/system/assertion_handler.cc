/*
 * Keeps a handler for each thread and supplies the default reaction to a failed assertion, which
 * is to log and then throw.
 */
#include "platform/system/assertion_handler.h"

#include "platform/system/system_log.h"

namespace dulm {

struct ThreadsAssertionHandler {
    std::shared_ptr<NSAssertionHandler> handler;
};

// Falls back to the shared handler while this thread has none. The reference doesn't keep a
// thread's own handler alive once it is replaced.
NSAssertionHandler& NSAssertionHandler::currentHandler() {
    auto& own = Thread::current().local<ThreadsAssertionHandler>().handler;
    return own ? *own : shared<NSAssertionHandler>();
}

void NSAssertionHandler::setCurrentHandler(std::shared_ptr<NSAssertionHandler> handler) {
    Thread::current().local<ThreadsAssertionHandler>().handler = std::move(handler);
}

void NSAssertionHandler::handleFailureInFunction(const std::string& function, const std::string& file, int64_t lineNumber,
                                                 const std::string& description) {
    // Logged before the throw, as the exception carries the description but not the place.
    NSLog(format("*** Assertion failure in %@, %@:%lld", function, file, lineNumber));
    throw NSException(NSException::internalInconsistency, description);
}

}  // namespace dulm
