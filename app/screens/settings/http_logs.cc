/*
 * Shows the recorded runs of the application below a switch for the recording itself. The runs
 * come from the folder of the one shared fetcher log: each name there that isn't a symlink's
 * becomes a row object, which works out its date and title from that name when it is made. The
 * folder is read again with each call of list(), and a tap on a run opens its HTML summary in the
 * web view.
 */
#include "app/screens/settings/http_logs.h"

#include "fetcher/session/session_fetcher_log.h"
#include "foundation/categories/date_text.h"
#include "foundation/logging/log.h"
#include "platform/storage/file_manager.h"

namespace dulm {

static BVKSessionFetcherLog& fetchLog() { return shared<BVKSessionFetcherLog>(); }

/// The names have no year: it is the latest in which the day exists and isn't still to come.
std::optional<Date> JEUHTTPLogSession::dateFromDirectoryName(const std::string& directory) {
    const std::string name = lastPathComponent(directory);
    size_t place = 0;
    // Skips two leading parts, neither of which may be empty: in "app_phone_6-05_02-03-04PM" place
    // ends up at the "6".
    for (int part = 0; part < 2; ++part) {
        const size_t end = name.find('_', place);
        if (end == std::string::npos || end == place) return std::nullopt;
        place = end + 1;
    }
    const size_t dayEnd = name.find('_', place);
    const size_t end = dayEnd == std::string::npos ? dayEnd : name.find('_', dayEnd + 1);  // a second run within the second has a number
    NSDateFormatter formatter;
    formatter.setDateFormat("yyyy M-dd_hh-mm-ssa");
    constexpr int longestWaitForLeapDay = 8;
    const int thisYear = NSCalendar::gregorian(NSTimeZone::defaultTimeZone()).components(Date::now()).year;
    // Tries nine years, latest first. In January 2025 a name with "12-30" is still to come for
    // 2025 and so becomes 2024; one with "2-29" read in 2027 finds no such day before it gets to
    // 2024.
    for (int year = thisYear; year >= thisYear - longestWaitForLeapDay; --year)
        if (const auto date = formatter.dateFromString(format("%d %@", year, name.substr(place, end - place)));
            date && *date <= Date::now())
            return date;
    return std::nullopt;
}

JEUHTTPLogSession::JEUHTTPLogSession(const std::string& directory) : directory(directory), date(dateFromDirectoryName(directory)) {
    if (date) title = stringWithFormatTemplate(*date, "Mddhhmma");
}

NSURL JEUHTTPLogSession::summaryURL() const { return NSURL::fileURL(pathAppending(directory, BVKFetchLog::htmlFileName)); }

static std::vector<std::shared_ptr<JEUHTTPLogSession>> recordedRuns() {
    const std::string folder = fetchLog().loggingDirectory();
    const auto names = NSFileManager::defaultManager().list(folder);
    // A folder that can't be read counts as one without runs, so the switch still shows.
    if (!names) {
        logError("Error getting HTTP log directories: %@", names.error());
        return {};
    }
    std::vector<std::shared_ptr<JEUHTTPLogSession>> runs;
    for (const std::string& name : *names)
        if (!name.ends_with(BVKFetchLog::symlinkNameSuffix)) runs.push_back(make<JEUHTTPLogSession>(pathAppending(folder, name)));
    // Newest first. An empty optional is less than any date, so runs without one come last. At
    // equal dates the greater name leads, which puts a numbered second run above the first.
    std::ranges::stable_sort(runs, std::greater(), [](auto& run) { return std::pair(run->date, run->directory); });
    return runs;
}

TableViewModel::List JEUHTTPLogsViewController::list() {
    const auto flip = [](auto&, int64_t, bool on) { fetchLog().setLoggingEnabled(on); };
    TableViewModel::List rows{make<JEUSettingsSwitchObject>("Enable HTTP Logging", "", fetchLog().isLoggingEnabled(), 0, flip)};
    // The action is attached to the run itself and holds it by plain pointer, so it doesn't keep
    // the run alive.
    for (const auto& run : recordedRuns())
        rows.emplace_back(actions()->attachNavigationAction(run, weaklyOr(this, false, [this, run = run.get()](auto&, auto&) {
                                                                openURLInWebView(run->summaryURL(), run->title);
                                                                return false;
                                                            })));
    return rows;
}

}  // namespace dulm
