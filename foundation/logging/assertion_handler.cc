/*
 * Turns a failed assertion into error lines, the message first and then the call stack, and
 * returns to the caller. Apart from that it can show a message in a dialog; a set under a lock
 * holds the messages on display, so that a repeated one opens no second dialog.
 */
#include "foundation/logging/assertion_handler.h"

#include <cstdlib>

#include "foundation/logging/error_dialog.h"
#include "foundation/logging/log.h"
#include "platform/base/text.h"
#include "platform/system/process_info.h"

namespace dulm {

constexpr size_t longestSubtitle = 500;

void BXRAssertionHandler::handleFailureInFunction(const std::string&, const std::string& file, int64_t lineNumber,
                                                  const std::string& description) {
    // Only the description goes on; the function, file and line don't reach the log.
    handleFailureWithMessage(description, file, lineNumber);
}

void BXRAssertionHandler::handleFailureWithMessage(const std::string& message, const std::string&, int64_t) {
    // The message is an argument, not the format, so a percent sign in it isn't taken for a
    // placeholder.
    logError("%@", message);
    logBackTrace();
}

void BXRAssertionHandler::logBackTrace() { logError("%@", join(callStackSymbols(), "\n")); }

void BXRAssertionHandler::showAlertWithMessage(const std::string& message) {
    const auto& errorDialog = shared<ErrorDialogs>().errorDialog;
    // Leaves before the message is remembered. Otherwise one that came too early for a dialog
    // would be held back later, too.
    if (!errorDialog) return;
    {
        // The lock ends with this block, so it isn't held while the dialog is built and shown; the
        // "Continue" action takes it again.
        std::lock_guard guard(lock_);
        if (!presentedMessages_.insert(message).second) return;
    }
    auto dialog = errorDialog(false);
    dialog->setTitle("Fatal Error");
    dialog->setSubtitle(utf16Substring(message, 0, longestSubtitle));
    dialog->addTitle("Quit", [] { std::abort(); });
    dialog->addCancelTitle("Continue", weakly(this, [this, message] {
                               std::lock_guard guard(lock_);
                               presentedMessages_.erase(message);
                           }));
    dialog->show();
}

}  // namespace dulm
