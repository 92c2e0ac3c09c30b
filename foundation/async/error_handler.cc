/*
 * Passes each reported error to the registered block or, while there is none, logs a banner and
 * throws. The count rises only after the block returns, so a throw leaves it unchanged.
 */
#include "foundation/async/error_handler.h"

#include "platform/storage/file_manager.h"
#include "platform/system/system_log.h"

namespace dulm {

static void writeBannerAndRaise(const ZNEErrorDescription& description) {
    const std::string file = lastPathComponent(description.filePath);
    NSLog(format("\n\n\n   <<< ERROR!    <(•̀_•́)>    ERROR! >>>\n\n   in %@\n   in %@\n   Line %tu says:\n\n   %@\n\n\n", file,
                 description.functionName, description.lineNumber, description.rawFormatString));
    throw NSException("ZNEErrorHandler Exception", description.errorMessage);
}

void ZNEErrorHandler::reportError(const ZNEErrorDescription& description) {
    std::lock_guard guard(lock_);
    if (errorHandlerBlock_)
        errorHandlerBlock_(description);
    else
        writeBannerAndRaise(description);
    ++errorCount_;
}

void ZNEErrorHandler::registerErrorHandlerBlock(Block block) {
    if (!block) return ZNEReportError("|errorHandlerBlock| cannot be nil!.");
    std::lock_guard guard(lock_);
    // Reports with lock_ held, and reportError takes it again, so Lock has to be recursive. The
    // first block stays.
    if (errorHandlerBlock_) return ZNEReportError("An ErrorHandlerBlock was already set!.");
    errorHandlerBlock_ = std::move(block);
}

}  // namespace dulm
