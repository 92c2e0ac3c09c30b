/*
 * Filters lines by level on their way to the system log, and holds the one logger that the
 * library's log calls share until another is set.
 */
#include "analytics/log.h"

#include "platform/base/property.h"
#include "platform/storage/file_manager.h"
#include "platform/system/system_log.h"

namespace dulm {

void DZWDefaultLogger::write(DZWLogLevel level, const char* pattern, const std::string& message) const {
    // Levels count up from None, so at Warning (2) an Error (1) passes and an Info (3) doesn't.
    if (logLevel() >= level) NSLog(format(pattern, message));
}

namespace dzw {

struct LoggerSlot : NSObject {
    Property<std::shared_ptr<DZWLogger>> logger{make<DZWDefaultLogger>()};
};

std::shared_ptr<DZWLogger> logger() { return shared<LoggerSlot>().logger; }
void setLogger(std::shared_ptr<DZWLogger> logger) { shared<LoggerSlot>().logger = std::move(logger); }

std::string LogLine::prefix() const {
    return format("%@ %@ %s (%@:%d): ", kDZWProduct, kDZWVersion, function, lastPathComponent(file), number);
}

}  // namespace dzw
}  // namespace dulm
