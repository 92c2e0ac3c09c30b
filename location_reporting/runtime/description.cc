/*
 * Turns values, sets, motion activities and keychain metadata into the indented text of the log.
 * The overload for a Value tries dates, arrays, dictionaries and locations in turn and leaves the
 * rest to the general formatter. Its helpers call back into it for what a container holds, so the
 * recursion follows the nesting of the data. No depth is passed down: a level returns text that
 * starts at the left margin, and the level around it shifts that text by tabs.
 */
#include "location_reporting/runtime/description.h"

#include "platform/base/text.h"
#include "platform/text/date_formatter.h"

namespace dulm {

namespace {

struct LogDateFormatter : NSDateFormatter {
    LogDateFormatter() { setDateFormat("yyyy-MM-dd HH:mm:ss.SSS"); }
};

std::string describeDateForLog(Date date) {
    const std::string text = shared<LogDateFormatter>().stringFromDate(date);
    // Should the formatter give an empty text, the value's own description stands in, so the log
    // doesn't show a blank.
    return text.empty() ? Value(date).description() : text;
}

std::string describeFixForLog(const CLLocation& fix) {
    return format(
        "<%@:%p\n\tcoordinate=<%f, %f>\n\taltitude=%0.2fm\n\thorizontalAccuracy=%0.2fm\n\tverticalAccuracy=%0.2fm\n\tspeed=%0.2fmps"
        "\n\tcourse=%f\n\ttimestamp=%@\n>",
        fix.isa(), &fix, fix.coordinate.latitude, fix.coordinate.longitude, fix.altitude, fix.horizontalAccuracy, fix.verticalAccuracy,
        fix.speed, fix.course, describeDateForLog(fix.timestamp));
}

std::string describeMembersForLog(const Array& members) {
    std::vector<std::string> texts;
    for (auto& member : members) texts.push_back(ulrEntabbedDescription(member));
    return join(texts, ",\n\t");
}

std::string describeEntriesForLog(const Dictionary& entries) {
    std::vector<std::string> texts;
    // The value is shifted twice, so that its further lines stand one tab deeper than its key:
    // "one\ntwo" becomes "one\n\t\ttwo", while the key itself gets one tab from the braces around
    // it.
    for (auto& [key, value] : entries)
        texts.push_back(format("%@ = %@;", ulrEntabbedString(key), ulrEntabbedString(ulrEntabbedDescription(value))));
    return join(texts, "\n\t");
}

const char* systemNameOfConfidence(CMMotionActivityConfidence confidence) {
    constexpr const char* names[] = {"CMMotionActivityConfidenceLow", "CMMotionActivityConfidenceMedium", "CMMotionActivityConfidenceHigh"};
    // As an unsigned number a negative value is huge, so one comparison keeps both ends out of the
    // table.
    return uint64_t(confidence) < std::size(names) ? names[confidence] : "unknown";
}

}  // namespace

std::string ulrEntabbedString(std::string text) { return replaceAll(std::move(text), "\n", "\n\t"); }

std::string ulrDescription(const Value& value) {
    if (auto* date = value.getIf<Date>()) return describeDateForLog(*date);
    if (auto* array = value.getIf<Array>()) return array->empty() ? "( )" : format("(\n\t%@\n)", describeMembersForLog(*array));
    if (auto* entries = value.getIf<Dictionary>()) return entries->empty() ? "{ }" : format("{\n\t%@\n}", describeEntriesForLog(*entries));
    if (const auto fix = value.object<CLLocation>()) return describeFixForLog(*fix);
    return FormatArgument(value).asText();
}

std::string ulrSetDescription(const Array& members) {
    return members.empty() ? "{( )}" : format("{(\n\t%@\n)}", describeMembersForLog(members));
}

std::string ulrDescription(const CMMotionActivity& activity) {
    return format(
        "<%@:%p\n\tstartDate=%@\n\tstationary=%@\n\twalking=%@\n\trunning=%@\n\tautomotive=%@\n\tcycling=%@\n\tunknown=%@"
        "\n\tconfidence=%ld (%@)\n>",
        "CMMotionActivity", &activity, describeDateForLog(activity.startDate), ulrYesOrNo(activity.stationary),
        ulrYesOrNo(activity.walking), ulrYesOrNo(activity.running), ulrYesOrNo(activity.automotive), ulrYesOrNo(activity.cycling),
        ulrYesOrNo(activity.unknown), activity.confidence, systemNameOfConfidence(activity.confidence));
}

std::string ulrKeychainMetadataDescription(Dictionary metadata) {
    // The dictionary came by value, so replacing entries here leaves the caller's untouched.
    for (auto& [key, value] : metadata) {
        auto* bytes = value.getIf<Data>();
        // Bytes that can't be unarchived give null here and stay in place as bytes: a lone byte 01
        // is shown as <01>.
        const Value archived = bytes ? NSKeyedUnarchiver::unarchivedObject(*bytes).valueOr({}) : Value();
        if (!archived.isNull()) value = archived;
    }
    return ulrDescription(metadata);
}

}  // namespace dulm
