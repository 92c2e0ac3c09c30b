#pragma once
#include "platform/base/format.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// Who hears of failed assertions on a thread. The platform's own handler logs place and text and raises the
/// internal-inconsistency exception; one that returns lets the program go on.
class NSAssertionHandler : public NSObject {
public:
    static NSAssertionHandler& currentHandler();
    static void setCurrentHandler(std::shared_ptr<NSAssertionHandler> handler);  // of this thread; null: the platform's

    virtual void handleFailureInFunction(const std::string& function, const std::string& file, int64_t lineNumber,
                                         const std::string& description);
};

/// `assertThat(index < count, "no row %d", index);`
struct AssertionText {
    const char* format;
    const char* function;
    const char* file;
    int line;
    AssertionText(const char* text, const char* function = __builtin_FUNCTION(), const char* file = __builtin_FILE(),
                  int line = __builtin_LINE())
        : format(text), function(function), file(file), line(line) {}
};
template <class... A>
void assertThat(bool holds, AssertionText text, const A&... arguments) {
    if (holds) return;
    NSAssertionHandler::currentHandler().handleFailureInFunction(text.function, text.file, text.line, format(text.format, arguments...));
}

}  // namespace dulm
