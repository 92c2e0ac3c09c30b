#pragma once
#include "platform/system/assertion_handler.h"

namespace dulm {

struct ZNEErrorDescription {
    std::string filePath, functionName;
    uint64_t lineNumber;
    std::string rawFormatString, errorMessage;
};

/// Who hears of programming errors, one for the whole process. Without anybody registered, a report writes a banner to the
/// system log and raises "ZNEErrorHandler Exception".
class ZNEErrorHandler : public NSObject {
public:
    using Block = std::function<void(const ZNEErrorDescription&)>;
    static ZNEErrorHandler& sharedInstance() { return shared<ZNEErrorHandler>(); }
    void registerErrorHandlerBlock(Block block);  // once
    void reportError(const ZNEErrorDescription& description);
    int errorCount() const { return errorCount_; }  // reports from which the handler came back

private:
    Lock lock_;
    Block errorHandlerBlock_;
    std::atomic<int> errorCount_ = 0;
};

/// `ZNEReportError("View %@ needs a superview", view)` learns its place from the compiler.
template <class... A>
void ZNEReportError(AssertionText text, const A&... arguments) {
    ZNEErrorHandler::sharedInstance().reportError(
        {text.file, text.function, uint64_t(text.line), text.format, format(text.format, arguments...)});
}

}  // namespace dulm
