/*
 * Gives ICU time zones by name, replacing ICU's own where the system's zoneinfo file tells of
 * other offsets. The files are consulted only if the system's data is newer than ICU's or doesn't
 * say its version. ZoneFile checks a file's layout and builds a zone from its list of changes;
 * agree() then compares that zone with ICU's. The verdict for a name that has a file is kept for
 * the life of the process, behind one mutex, and callers get a zone of their own.
 */
#include <unicode/basictz.h>
#include <unicode/rbtz.h>
#include <unicode/tzrule.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <mutex>
#include <vector>

#include "platform/text/icu.h"

namespace dulm {

namespace {

constexpr double milliseconds = 1000, week = 7 * 86400 * milliseconds;
// The starts of these years in UTC, in ICU's milliseconds; agree() compares from the first up to
// the second.
constexpr double year2020 = 1'577'836'800 * milliseconds, year2037 = 2'114'380'800 * milliseconds;

int offsetAt(const icu::TimeZone& zone, double time) {
    int32_t fixed = 0, summer = 0;
    UErrorCode status = U_ZERO_ERROR;
    zone.getOffset(time, false, fixed, summer, status);
    // The whole distance from UTC, in milliseconds; the time is taken as UTC, not as local.
    return fixed + summer;
}

/// One of the system's files on time zones: the second part of it, whose times have 64 bits (RFC 8536).
class ZoneFile {
public:
    explicit ZoneFile(std::string bytes) : bytes_(std::move(bytes)) {
        constexpr size_t headLength = 44;
        // The file holds its data twice, first with times of 4 bytes, then of 8. The first round
        // serves to find where the second block begins, and the second overwrites its positions. A
        // first block with no times, one type and 4 bytes of text ends at 44 + 6 + 4 = 54.
        for (const size_t timeLength : {4, 8}) {
            const size_t head = end_;
            if (!isIn(head + headLength) || bytes_.compare(head, 4, "TZif") != 0) return;
            const auto count = [&](size_t number) { return size_t(uint32_t(numberAt(head + 20 + 4 * number, 4))); };
            const size_t marks = count(0) + count(1), leaps = count(2), texts = count(5);
            times_ = head + headLength;
            timeCount_ = count(3);
            typeCount_ = count(4);
            types_ = times_ + timeCount_ * timeLength;
            offsets_ = types_ + timeCount_;
            end_ = offsets_ + typeCount_ * 6 + texts + leaps * (timeLength + 4) + marks;
            // Times in such a file count leap seconds, which ICU's don't, so it stays unread.
            if (leaps) return;
        }
        isRead_ = isIn(end_) && typeCount_ > 0;
        // With the size and each type number checked here, zone() can index the bytes without
        // further tests.
        for (size_t i = 0; isRead_ && i < timeCount_; ++i) isRead_ = typeOf(i) < typeCount_;
    }

    /// None where the file has only the first years of a rule that goes on.
    std::unique_ptr<icu::TimeZone> zone(const icu::UnicodeString& name) const {
        // Behind the data stands a rule for the years to come; a comma in it means that the clocks
        // go on changing. The rule isn't worked out here, so the listed changes must then reach
        // 2037.
        const bool goesOn = isRead_ && bytes_.find(',', end_) != bytes_.npos;
        if (!isRead_ || (goesOn && (!timeCount_ || timeAt(timeCount_ - 1) < year2037))) return nullptr;
        size_t first = 0;
        std::map<size_t, std::vector<double>> changes;
        // Changes before 1970 shrink to the last offset among them, which becomes the initial
        // rule; the later ones are grouped by type, as ICU takes one rule with many times.
        for (size_t i = 0; i < timeCount_; ++i)
            if (timeAt(i) < 0)
                first = typeOf(i);
            else
                changes[typeOf(i)].push_back(timeAt(i));
        auto zone = std::make_unique<icu::RuleBasedTimeZone>(name, new icu::InitialTimeZoneRule(name, offsetOf(first), 0));
        UErrorCode status = U_ZERO_ERROR;
        for (const auto& [type, times] : changes) {
            // The file gives only the total offset and a flag for summer time, so the summer part
            // is taken to be an hour. The sum stays right: 7,200,000 becomes 3,600,000 +
            // 3,600,000.
            const int summer = bytes_[offsets_ + 6 * type + 4] ? 3'600'000 : 0;
            // The zone takes ownership of each rule.
            zone->addTransitionRule(new icu::TimeArrayTimeZoneRule(name, offsetOf(type) - summer, summer, times.data(),
                                                                   int32_t(times.size()), icu::DateTimeRule::UTC_TIME),
                                    status);
        }
        // Needed after the last rule: until then the zone gives no offsets.
        zone->complete(status);
        return U_SUCCESS(status) ? std::move(zone) : nullptr;
    }

private:
    bool isIn(size_t end) const { return end <= bytes_.size(); }
    int64_t numberAt(size_t at, size_t length) const {
        // Big-endian, with the sign in the first byte: FF FF C7 C0 goes -1, -1, -57, -14400, which
        // is four hours behind UTC.
        int64_t number = int8_t(bytes_[at]);
        for (size_t i = 1; i < length; ++i) number = number * 256 + uint8_t(bytes_[at + i]);
        return number;
    }
    double timeAt(size_t change) const { return double(numberAt(times_ + 8 * change, 8)) * milliseconds; }
    size_t typeOf(size_t change) const { return uint8_t(bytes_[types_ + change]); }
    int32_t offsetOf(size_t type) const { return int32_t(numberAt(offsets_ + 6 * type, 4) * 1000); }

    const std::string bytes_;
    // Places in bytes_, those of the second block once isRead_ is true; before that they mean
    // nothing.
    size_t times_ = 0, types_ = 0, offsets_ = 0, end_ = 0, timeCount_ = 0, typeCount_ = 0;
    bool isRead_ = false;
};

std::string fileOfZone(const std::string& name) {
    // Keeps the name to plain steps below the folder: no dot, so no "..", no NUL, and no empty
    // step. The slash put in front also catches a name that begins with one.
    const bool isPath = name.find_first_of(std::string_view(".\0", 2)) != name.npos || ("/" + name).find("//") != name.npos;
    const std::string path = "/usr/share/zoneinfo/" + name;
    std::error_code unreadable;
    if (isPath || !std::filesystem::is_regular_file(path, unreadable)) return "";  // "Europe" is a folder
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

bool agree(const icu::TimeZone& one, const icu::TimeZone& other) {
    // One sample a week, 888 in all. Only total offsets are compared, so the assumed hour of
    // summer time makes no difference.
    for (double time = year2020; time < year2037; time += week)
        if (offsetAt(one, time) != offsetAt(other, time)) return false;
    return true;
}

/// Where the system doesn't say how old its files are, they count.
bool systemKnowsNewerLaws() {
    constexpr std::string_view mark = "# version ";  // and then "2025b"
    std::ifstream file("/usr/share/zoneinfo/tzdata.zi");
    std::string line;
    std::getline(file, line);
    UErrorCode status = U_ZERO_ERROR;
    const char* known = icu::TimeZone::getTZDataVersion(status);
    // Versions compare as text: "2025b" comes after "2025a".
    return U_FAILURE(status) || !line.starts_with(mark) || line.substr(mark.size()) > known;
}

}  // namespace

/// ICU's rules are as old as its release; when a state has changed its clocks since, the system has heard of it.
std::unique_ptr<icu::TimeZone> icuTimeZone(const std::string& name) {
    static std::mutex mutex;
    static std::map<std::string, std::unique_ptr<icu::TimeZone>> newer;  // empty: ICU's is as good
    std::unique_ptr<icu::TimeZone> known(icu::TimeZone::createTimeZone(toIcu(name)));
    std::lock_guard guard(mutex);
    // Worked out once, at the first call.
    static const bool isWorthALook = systemKnowsNewerLaws();
    if (!isWorthALook) return known;
    auto found = newer.find(name);
    if (found == newer.end()) {
        const std::string file = fileOfZone(name);
        // Names without a file aren't remembered, so the map can't grow beyond the names that have
        // one.
        if (file.empty()) return known;
        auto zone = ZoneFile(file).zone(toIcu(name));
        // Null is stored both when the two agree and when the file can't be used, so neither is
        // tried again.
        found = newer.emplace(name, zone && !agree(*zone, *known) ? std::move(zone) : nullptr).first;
    }
    // A copy, because the caller owns what it gets and the kept zone has to stay.
    if (found->second) known.reset(found->second->clone());
    return known;
}

}  // namespace dulm
