/*
 * Sorts the GET requests to two advertising hosts into kinds of pings, keeps those that are
 * complete, and counts them for the report. It serves all paths of both hosts, so an unknown one
 * gets its 404 here.
 */
#include "simulator/services/conversion_service.h"

#include "foundation/config/hosts.h"

namespace dulm::services {

constexpr std::string_view activityPath = "/activity;";

static std::optional<ConversionService::Ping> pingOfRequest(const Request& request) {
    // The parameters are part of the path here: "/activity;a=1;b=2" is read like the query
    // "a=1&b=2".
    if (request.host == hosts::displayAds && request.path.starts_with(activityPath))
        return ConversionService::Ping{"display", parametersFrom(replaceAll(request.path.substr(activityPath.size()), ";", "&"))};
    if (request.host != hosts::adServices || !request.path.starts_with("/adping/conversion/")) return std::nullopt;
    // Tested first, so a ping with both "auto" and "remarketing_only" counts as usage.
    if (request.query.contains("auto")) return ConversionService::Ping{"usage", request.query};
    return ConversionService::Ping{request.query.contains("remarketing_only") ? "remarketing" : "conversion", request.query};
}

bool ConversionService::serves(const Request& request) const {
    return request.host == hosts::adServices || request.host == hosts::displayAds;
}

ServerAnswer ConversionService::answer(const Request& request) {
    const auto ping = pingOfRequest(request);
    if (!ping || request.method != "GET") return textAnswer(404, "No ping goes here.");
    auto says = [&](const char* name) { return ping->parameters.contains(name) && !ping->parameters.at(name).empty(); };
    // Either set of names will do, for each kind of ping, but it must be whole. An empty value
    // counts as missing, while "0" is a value.
    const bool isComplete = (says("rdid") && says("lat") && says("timestamp")) || (says("sm_rdid") && says("sm_lat") && says("sm_iu"));
    if (!isComplete) return textAnswer(400, "Whose ping is this?");
    pings.push_back(*ping);
    return textAnswer(200, "");
}

Value ConversionService::report() const {
    Dictionary counts;
    for (const auto& ping : pings) counts[ping.kind] = counts[ping.kind].int64() + 1;
    return counts;
}

}  // namespace dulm::services
