#include "platform/location/track.h"

#include <libxml/parser.h>

#include <charconv>
#include <climits>
#include <cmath>

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/text/date_formatter.h"

namespace dulm {

constexpr double walkingMetersPerSecond = 1.4, secondsOfStep = 2;
constexpr double mostSteps = 1000;  // between two points

static NSError trackError(const std::string& why) {
    return NSError("NSCocoaErrorDomain", 259, {{NSError::localizedDescriptionKey, "The track can't be read: " + why}});
}

static std::string takeXmlText(xmlChar* text) {
    const std::string taken = text ? trim(reinterpret_cast<const char*>(text)) : "";
    xmlFree(text);
    return taken;
}

static bool isElementNamed(const xmlNode& node, std::string_view name) {
    return node.type == XML_ELEMENT_NODE && reinterpret_cast<const char*>(node.name) == name;
}

/// The parser refuses documents that are nested deeply, so this ends soon.
static void findElements(xmlNode* first, std::string_view name, std::vector<xmlNode*>& found) {
    for (xmlNode* node = first; node; node = node->next) {
        if (isElementNamed(*node, name))
            found.push_back(node);
        else if (node->type == XML_ELEMENT_NODE)
            findElements(node->children, name, found);
    }
}

static std::string textOfChild(const xmlNode& parent, std::string_view name) {
    for (xmlNode* node = parent.children; node; node = node->next)
        if (isElementNamed(*node, name)) return takeXmlText(xmlNodeGetContent(node));
    return "";
}

static std::optional<double> decimalFromText(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    double number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size() && std::isfinite(number) ? std::optional(number) : std::nullopt;
}

static std::optional<CLLocationCoordinate2D> coordinateOfPoint(xmlNode* point) {
    const auto degrees = [&](const char* name) { return decimalFromText(takeXmlText(xmlGetProp(point, BAD_CAST name))); };
    const auto latitude = degrees("lat"), longitude = degrees("lon");
    if (!latitude || !longitude || !CLLocationCoordinate2DIsValid({*latitude, *longitude})) return std::nullopt;
    return CLLocationCoordinate2D{*latitude, *longitude};
}

/// "2016-05-01T10:00:00Z", perhaps with parts of a second, with an offset, or without any zone.
static std::optional<Date> timeOfPoint(const xmlNode& point, const NSDateFormatter& formatter) {
    std::string text = textOfChild(point, "time");
    const size_t zone = std::min(text.find_first_of("Z+-", text.find('T')), text.size());
    const size_t dot = std::min(text.find('.'), zone);
    const double fraction = decimalFromText(text.substr(dot, zone - dot)).value_or(0);
    const auto date = formatter.dateFromString(text.substr(0, dot) + (zone < text.size() ? text.substr(zone) : "Z"));
    return date ? std::optional(*date + fraction) : std::nullopt;
}

static Result<Track> trackFromPoints(const std::vector<xmlNode*>& points) {
    const auto formatter = make<NSDateFormatter>();
    formatter->setLocale(NSLocale("en_US_POSIX"));
    formatter->setDateFormat("yyyy-MM-dd'T'HH:mm:ssXXX");
    Track track;
    std::optional<Date> timeBefore;
    for (xmlNode* node : points) {
        const auto coordinate = coordinateOfPoint(node);
        if (!coordinate) return trackError(format("the point in line %d is no place on earth", xmlGetLineNo(node)));
        const std::optional<Date> time = timeOfPoint(*node, *formatter);
        TrackPoint point{*coordinate, 0, decimalFromText(textOfChild(*node, "ele"))};
        if (!track.empty()) {
            const double walked = metersBetween(track.back().coordinate, *coordinate) / walkingMetersPerSecond;
            point.seconds = track.back().seconds + (time && timeBefore ? std::max(0.0, *time - *timeBefore) : walked);
        }
        track.push_back(point);
        timeBefore = time;
    }
    return track;
}

Result<Track> trackFromGPX(const Data& gpx) {
    if (gpx.size() > INT_MAX) return trackError("it is too large");
    const int quietlyAndAlone = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
    const std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> document(
        xmlReadMemory(gpx.view().data(), int(gpx.size()), nullptr, nullptr, quietlyAndAlone), xmlFreeDoc);
    xmlResetLastError();
    if (!document) return trackError("it is no XML");
    if (document->intSubset) return trackError("it declares a document type");  // whose entities could make a small file huge
    for (const char* kind : {"trkpt", "rtept", "wpt"}) {
        std::vector<xmlNode*> points;
        findElements(xmlDocGetRootElement(document.get()), kind, points);
        if (!points.empty()) return trackFromPoints(points);
    }
    return trackError("it has no points");
}

static TrackPoint pointBetween(const TrackPoint& from, const TrackPoint& to, double part) {
    const auto between = [part](double a, double b) { return a + (b - a) * part; };
    const double eastward = std::remainder(to.coordinate.longitude - from.coordinate.longitude, 360);  // the short way round
    TrackPoint point{
        {between(from.coordinate.latitude, to.coordinate.latitude), std::remainder(from.coordinate.longitude + eastward * part, 360)},
        between(from.seconds, to.seconds)};
    if (from.elevation && to.elevation) point.elevation = between(*from.elevation, *to.elevation);
    return point;
}

Track withSteps(const Track& track) {
    Track walked;
    for (const TrackPoint& point : track) {
        if (!walked.empty()) {
            const TrackPoint from = walked.back();
            const double steps = std::min(std::ceil((point.seconds - from.seconds) / secondsOfStep), mostSteps);
            for (double step = 1; step < steps; ++step) walked.push_back(pointBetween(from, point, step / steps));
        }
        walked.push_back(point);
    }
    return walked;
}

}  // namespace dulm
