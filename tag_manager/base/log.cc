/*
 * Sends the tag manager's lines to the console, or to whichever logger was last set, held in one
 * object for the process.
 */
#include "tag_manager/base/log.h"

#include "platform/base/property.h"
#include "platform/base/text.h"
#include "platform/dispatch/process.h"
#include "platform/system/system_log.h"

namespace dulm {

// Counted in UTF-16 units before line breaks are escaped, so 2000 line feeds still come out as
// 4000 characters.
constexpr size_t longestTagLogLine = 2000;

namespace {
struct CurrentTagLogger : NSObject {
    Property<std::shared_ptr<TAGLogger>> logger{make<TAGDefaultLogger>()};
};
}  // namespace

void TAGDefaultLogger::write(Level level, const char* pattern, const std::string& message) const {
    const int32_t least = logLevel_;
    // A negative level silences everything, as None does, instead of letting everything through.
    if (least < Verbose || level < least) return;
    // Most lines quote a container, which comes from outside.
    const std::string line = replaceAll(replaceAll(utf16Substring(message, 0, longestTagLogLine), "\n", "\\n"), "\r", "\\r");
    NSLog(format(pattern, "QuembaTagManager", line));
}

std::shared_ptr<TAGLogger> TAGLog::logger() { return shared<CurrentTagLogger>().logger; }

void TAGLog::setLogger(std::shared_ptr<TAGLogger> logger) {
    if (!logger) logger = make<TAGDefaultLogger>();
    shared<CurrentTagLogger>().logger = std::move(logger);
}

}  // namespace dulm
