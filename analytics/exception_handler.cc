/*
 * Reports an uncaught exception through the default tracker before the process ends. The installer
 * remembers the handler it replaces; when an exception arrives, the call stack is rewritten as
 * lines, the parser shortens these to a description, and the hit is sent and dispatched. The
 * handler then keeps the thread's loop turning for a fixed time and passes the exception on to the
 * remembered handler. The state is atomic, since exceptions may come from several threads.
 */
#include "analytics/exception_handler.h"

#include <iterator>
#include <sstream>

#include "analytics/dictionary_builder.h"
#include "analytics/dzw.h"
#include "platform/base/text.h"
#include "platform/storage/file_manager.h"
#include "platform/system/process_info.h"
#include "platform/system/uncaught_exception.h"

namespace dulm {

constexpr Duration timeForLastHit = 5s;
constexpr Duration turnInEachMode = 10ms;

struct DZWExceptionHandling : NSObject {
    std::atomic<NSUncaughtExceptionHandler> previousHandler = nullptr;
    std::atomic<bool> hasBegun = false;
};

/// Nothing is unwound for an exception that nobody catches, so the handler's stack is still the thrower's. This machine writes a frame as
/// "folder/image(symbol+0x1d) [0x5581]"; a function without a public name is known by its place in its image.
static std::vector<std::string> linesOfCallStack() {
    std::vector<std::string> lines;
    for (const auto& frame : callStackSymbols()) {
        const size_t open = frame.rfind('('), plus = frame.rfind('+'), close = frame.rfind(')');
        // A missing "(" or "+" already fails the comparisons, as npos is the largest value; a
        // missing ")" would pass them and needs its own test.
        if (!(open < plus && plus < close && close != std::string::npos)) continue;
        const std::string image = lastPathComponent(frame.substr(0, open));
        const std::string symbol = frame.substr(open + 1, plus - open - 1);
        const std::string offset = frame.substr(plus + 1, close - plus - 1);
        const std::string address = trim(frame.substr(close + 1), " []");
        // "/app/dulm(main+0x1d) [0x5581]" becomes "0 dulm 0x5581 main + 0x1d". The number counts
        // the lines kept, so skipped frames leave no gap.
        lines.push_back(format("%d %@ %@ %@ + %@", lines.size(), image, address, symbol.empty() ? image + "@" + offset : symbol, offset));
    }
    return lines;
}

void DZWUncaughtExceptionHandler(const NSException& exception) {
    auto& handling = shared<DZWExceptionHandling>();
    // The flag is never cleared, so a second exception, even one thrown while the loop below
    // turns, ends here and does not reach the previous handler.
    if (handling.hasBegun.exchange(true)) return dzw::warning("Bailing on multiple uncaught exceptions: %@", exception.what());
    dzw::warning("Uncaught exception: %@", exception.what());
    const std::string description = DZWExceptionParser::exceptionDescription(exception.name(), linesOfCallStack());
    if (const auto tracker = DZW::sharedInstance().defaultTracker())
        tracker->dzw_send(DZWDictionaryBuilder::dzw_exceptionWithDescription(description, true).build());
    // Done even without a default tracker, as hits stored earlier may still be waiting.
    DZW::sharedInstance().dispatch();
    Engine& clock = Process::current().engine;
    // The end is fixed once, and the full time passes even if the hit leaves sooner. With 10 ms
    // for each of the two modes, five seconds hold about 250 rounds.
    for (const Duration end = clock.now() + timeForLastHit; clock.now() < end;)
        for (const LoopMode mode : {LoopMode::Default, LoopMode::Tracking}) RunLoop::current().run(turnInEachMode, {}, mode);
    if (const NSUncaughtExceptionHandler previous = handling.previousHandler) previous(exception);
}

void setDZWUncaughtExceptionHandlerInstalled(bool installed) {
    const NSUncaughtExceptionHandler current = NSGetUncaughtExceptionHandler();
    // Goes on only when there is something to change: installing while another handler is in
    // place, or removing while this one is.
    if (installed == (current == DZWUncaughtExceptionHandler)) return;
    auto& previous = shared<DZWExceptionHandling>().previousHandler;
    // Saved before the switch, so that an exception right after it already finds the handler to
    // pass on to.
    if (installed) previous = current;
    NSSetUncaughtExceptionHandler(installed ? DZWUncaughtExceptionHandler : previous.load());
}

std::string DZWExceptionParser::exceptionDescription(const std::string& name, const std::vector<std::string>& callStack, size_t maxLength) {
    std::string trace;
    // The first two lines are left out. With nothing usable after them, the description is the
    // name alone.
    for (size_t i = 2; i < callStack.size(); ++i)
        if (const auto symbol = symbolFromStackFrame(callStack[i])) trace += "\n" + *symbol;
    const std::string description = trace.empty() ? name : name + "\nTrace:" + trace;
    return maxLength ? utf16Substring(description, 0, maxLength) : description;
}

// Splits at blanks into number, image, address, symbol, "+" and offset. "3 dulm 0x5581 main + 12"
// gives "main"; an Objective-C method such as "-[Cart add:]" takes up two pieces, which are joined
// again. Lines with fewer than five pieces, and those of NSException's own class methods, give
// nothing.
std::optional<std::string> DZWExceptionParser::symbolFromStackFrame(const std::string& frame) {
    std::istringstream line(frame);
    const std::vector<std::string> pieces(std::istream_iterator<std::string>(line), {});
    if (pieces.size() < 5 || pieces[3] == "+[NSException") return std::nullopt;
    return pieces[4] == "+" ? pieces[3] : pieces[3] + " " + pieces[4];
}

}  // namespace dulm
