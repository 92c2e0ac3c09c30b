#include "platform/calendar/event_store.h"

#include "platform/calendar/calendar_file.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/folder_watch.h"
#include "platform/system/notification_center.h"

namespace dulm {

namespace {

constexpr double secondsOfDay = 86400, longestPeriod = 4 * 365.25 * secondsOfDay;
constexpr int64_t largestFile = 256 << 20;  // it takes ten times its length in memory

struct CalendarFolder : NSObject {
    const std::shared_ptr<FolderWatch> watch =
        make<FolderWatch>(EKEventStore::folder(), [] { NSNotificationCenter::defaultCenter().post(EKEventStoreChangedNotification); });
};

}  // namespace

EKEventStore::EKEventStore() { shared<CalendarFolder>(); }

std::string EKEventStore::folder() { return pathAppending(NSFileManager::defaultManager().homeFolder(), "Calendars"); }

Result<std::vector<EKEvent>> EKEventStore::eventsMatching(Date start, Date end) const {
    std::vector<EKEvent> found;
    if (authorizationStatus() != Permissions::Authorized) return found;
    start = std::clamp(start, Date::since1970(0), Date::distantFuture());
    end = std::clamp(end, start, start + longestPeriod);
    const auto read = readFilesOfKind(folder(), "ics", largestFile, [&](const std::string& name, ForeignLines& lines) {
        CalendarFile file(lines, name.substr(0, name.rfind('.')), start, end);
        std::move(file.events.begin(), file.events.end(), std::back_inserter(found));
        return file.fault;
    });
    if (!read) return read.error();
    return found;
}

}  // namespace dulm
