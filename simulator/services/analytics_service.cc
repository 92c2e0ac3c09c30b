#include "simulator/services/analytics_service.h"

#include "foundation/config/hosts.h"

namespace dulm::services {

constexpr size_t mostHitsInBatch = 20;
constexpr size_t longestHit = 8192;

/// What each type of hit must say, besides what all must.
static bool isUsableHit(Parameters hit) {
    const std::map<std::string, std::vector<const char*>> required = {
        {"event", {"ec", "ea"}},
        {"timing", {"utc", "utv", "utt"}},
        {"social", {"sn", "sa", "st"}},
        {"transaction", {"ti"}},
        {"item", {"ti", "in"}},
        {"screenview", {"an"}},
        {"appview", {"an"}},
        {"exception", {}},
        {"data", {}},
    };
    const auto type = required.find(hit["t"]);
    if (type == required.end() || hit["v"] != "1" || hit["tid"].empty() || hit["cid"].empty()) return false;
    return std::none_of(type->second.begin(), type->second.end(), [&](const char* name) { return hit[name].empty(); });
}

bool AnalyticsService::serves(const Request& request) const { return request.host == hosts::analytics; }

ServerAnswer AnalyticsService::answer(const Request& request) {
    std::vector<std::string> lines;
    if (request.path == "/collect")
        lines = {request.method == "POST" ? request.body : request.target.substr(request.target.find('?') + 1)};
    else if (request.path == "/batch" && request.method == "POST" && takesBatches)
        lines = split(request.body, "\n");
    else
        return textAnswer(404, "Nothing is collected here.");
    if (lines.size() > mostHitsInBatch) return textAnswer(413, "Too many hits.");
    for (const auto& line : lines) collect(line);
    return textAnswer(200, "");
}

void AnalyticsService::collect(const std::string& line) {
    Parameters hit = parametersFrom(line);
    if (line.size() <= longestHit && isUsableHit(hit))
        hits.push_back(std::move(hit));
    else
        ++unusableHits;
}

Value AnalyticsService::report() const {
    Dictionary events;
    for (const auto& hit : hits)
        if (hit.at("t") == "event") events[hit.at("ea")] = events[hit.at("ea")].int64() + 1;
    return Dictionary{{"hits", hits.size()}, {"unusable", unusableHits}, {"events", events}};
}

}  // namespace dulm::services
