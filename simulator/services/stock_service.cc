/*
 * Answers symbol searches from a small fixed table, over secure requests only, and remembers each
 * accepted search text for the report.
 */
#include "simulator/services/stock_service.h"

#include "foundation/config/hosts.h"
#include "platform/base/text.h"

namespace dulm::services {

constexpr struct {
    const char *symbol, *name, *exchange, *id;
} knownStocks[] = {{"MBH", "Marlin Bay Harbour", "MBX", "7301"},
                   {"MBF", "Marlin Bay Ferries", "MBX", "7302"},
                   {"OAK+", "Oak & Sons", "OHX", "9044"},
                   {"CLCK", "Clockmakers United", "OHX", "9120"}};

bool StockService::serves(const Request& request) const { return request.host == hosts::finance; }

ServerAnswer StockService::answer(const Request& request) {
    Parameters query = request.query;
    if (request.path != "/symbols/match" || !request.isSecure) return textAnswer(404, "Only stocks are found here.");
    if (request.method != "GET" || query["matchtype"] != "matchpublic" || query["q"].empty()) return textAnswer(400, "Which stock?");
    // Noted before the search, so texts that find nothing are reported too.
    searches_.emplace_back(query["q"]);
    Array matches;
    // Symbol and name are searched as one lowercase text, so case doesn't matter: "mb" finds MBH
    // and MBF, and "mbh marlin" matches across the space.
    for (const auto& [symbol, name, exchange, id] : knownStocks)
        if (lowercaseAscii(std::string(symbol) + " " + name).find(lowercaseAscii(query["q"])) != std::string::npos)
            matches.push_back(Dictionary{{"t", symbol}, {"n", name}, {"e", exchange}, {"id", id}});
    return jsonAnswer(200, Dictionary{{"matches", matches}});
}

}  // namespace dulm::services
