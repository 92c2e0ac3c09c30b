/*
 * Turns moments into clock fields and back, and reads and writes RFC 3339 texts. `scanRFC3339`
 * goes through a text from the front with a `DateTimeReader`, whose methods take what they read
 * off `rest`, so the order of calls is the grammar. The offset is handed back beside the fields
 * and not applied to them. Milliseconds in the fields stay below 1000, since rounding carries over
 * into the seconds.
 */
#include "api_client/common/rfc3339.h"

#include <ctime>

#include "platform/base/format.h"

namespace dulm {

constexpr int largestClockField = 99999;  // more is nonsense, and would overflow
constexpr double farthestSeconds = 1e14;

ClockFields ClockFields::at(Date date) {
    // The limit keeps the product with 1000 within 64 bits and the year within an int. NaN would
    // pass through clamp, so it is replaced first.
    const double exact = std::isnan(date.since1970()) ? 0 : std::clamp(date.since1970(), -farthestSeconds, farthestSeconds);
    const auto total = std::chrono::milliseconds(std::llround(exact * 1000));
    // Rounded before it is split, so that 30.9996 becomes 31.000. Floor keeps the rest positive
    // before 1970: -0.25 s is -250 ms, which gives second -1 and 750 ms.
    const auto whole = std::chrono::floor<std::chrono::seconds>(total);
    const std::time_t time = whole.count();
    std::tm parts{};
    gmtime_r(&time, &parts);
    return {parts.tm_year + 1900, parts.tm_mon + 1, parts.tm_mday, parts.tm_hour, parts.tm_min, parts.tm_sec, int((total - whole).count())};
}

Date ClockFields::dateInUTC() const {
    std::tm parts{.tm_hour = 12, .tm_mday = day.value_or(1), .tm_mon = month.value_or(1) - 1, .tm_year = year.value_or(1) - 1900};
    if (hasTime()) {
        parts.tm_hour = *hour;
        parts.tm_min = *minute;
        parts.tm_sec = second.value_or(0);
    }
    // timegm carries fields that are out of range: month 13 becomes January of the next year.
    return Date::since1970(double(timegm(&parts))) + milliseconds / 1000.0;
}

void ClockFields::setHasTime(bool wanted) {
    // A time that is there already isn't set back to midnight.
    if (wanted == hasTime()) return;
    hour = minute = second = wanted ? std::optional(0) : std::nullopt;
    milliseconds = 0;
}

std::string ClockFields::RFC3339String(std::string_view zone) const {
    const std::string fraction = milliseconds > 0 ? format(".%03ld", milliseconds) : "";
    const std::string time = hasTime() ? format("T%02ld:%02ld:%02ld%@%@", *hour, *minute, second.value_or(0), fraction, zone) : "";
    return format("%04ld-%02ld-%02ld%@", year.value_or(1), month.value_or(1), day.value_or(1), time);
}

namespace {
/// Not NSScanner: a calendar's reply holds thousands of these texts.
struct DateTimeReader {
    std::string_view rest;

    // Takes a whole run of these characters, so "--" separates as well as "-". What was taken is
    // gone even if no number follows.
    std::string_view run(std::string_view characters) {
        const std::string_view found = rest.substr(0, rest.find_first_not_of(characters));
        rest.remove_prefix(found.size());
        return found;
    }
    std::string_view digits() {
        size_t count = 0;
        while (count < rest.size() && rest[count] >= '0' && rest[count] <= '9') ++count;
        return std::exchange(rest, rest.substr(count)).substr(0, count);
    }
    bool number(std::optional<int>& field) {
        const std::string_view found = digits();
        if (found.empty()) return false;
        field = 0;
        // Held down at each digit, so the product stays far below the limit of an int however long
        // the text is.
        for (const char digit : found) field = std::min(*field * 10 + (digit - '0'), largestClockField);
        return true;
    }
    bool numberAfter(std::string_view separators, std::optional<int>& field) { return !run(separators).empty() && number(field); }
    /// 0 to 1000.
    int roundedMilliseconds() {
        if (!rest.starts_with('.')) return 0;
        rest.remove_prefix(1);
        const std::string_view fraction = digits();
        int tenths = 0;
        // Reads four places and fills up with zeros: ".25" gives 2500 and then 250, ".9995" gives
        // 9995 and then 1000.
        for (size_t place = 0; place < 4; ++place) tenths = tenths * 10 + (place < fraction.size() ? fraction[place] - '0' : 0);
        return (tenths + 5) / 10;
    }
};
}  // namespace

ScannedDateTime scanRFC3339(std::string_view text) {
    DateTimeReader reader{text};
    ScannedDateTime scanned;
    ClockFields& fields = scanned.fields;
    const bool hasDate = reader.number(fields.year) && reader.numberAfter("-", fields.month) && reader.numberAfter("-", fields.day);
    if (!hasDate || !reader.numberAfter("Tt ", fields.hour) || !reader.numberAfter(":", fields.minute)) return scanned;
    // A time without seconds counts as a full minute, and has a second even when the scan ends
    // here.
    fields.second = 0;
    if (!reader.numberAfter(":", fields.second)) return scanned;
    fields.milliseconds = reader.roundedMilliseconds();
    // A full second may carry up to the year, so the fields take the way through a moment:
    // 23:59:59.9995 becomes 00:00:00 of the next day.
    if (fields.milliseconds == 1000) fields = ClockFields::at(fields.dateInUTC());

    // A view into the caller's text, which has to outlive it.
    scanned.designator = reader.run("+-zZ");
    std::optional<int> hours, minutes;
    if (!scanned.designator.empty() && reader.number(hours)) reader.numberAfter(":", minutes);
    scanned.offsetMinutes = hours.value_or(0) * 60 + minutes.value_or(0);
    return scanned;
}

}  // namespace dulm
