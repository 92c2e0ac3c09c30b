#pragma once
#include <set>

#include "platform/system/assertion_handler.h"

namespace dulm {

/// Logs failed assertions with their call stack and lets the program go on. For threads that install it:
/// `NSAssertionHandler::setCurrentHandler(…)`.
class BXRAssertionHandler : public NSAssertionHandler {
public:
    static BXRAssertionHandler& currentHandler() { return shared<BXRAssertionHandler>(); }

    void handleFailureInFunction(const std::string& function, const std::string& file, int64_t lineNumber,
                                 const std::string& description) override;
    void handleFailureWithMessage(const std::string& message, const std::string& file, int64_t lineNumber);
    void logBackTrace();
    /// "Fatal Error", with the choice to quit or to continue. One dialog per message at a time.
    void showAlertWithMessage(const std::string& message);

private:
    Lock lock_;
    std::set<std::string> presentedMessages_;
};

}  // namespace dulm
