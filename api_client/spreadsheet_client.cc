/*
 * Turns a row into an Atom entry and posts it, signed, to the list feed of one worksheet. The
 * address comes from the sheet's key and worksheet id, the body from the row, and a fetcher
 * carries both with the caller's authorizer. A single handler logs a failure and then hands the
 * outcome to the caller.
 */
#include "api_client/spreadsheet_client.h"

#include "fetcher/session/session_fetcher.h"
#include "foundation/categories/html_entities.h"
#include "foundation/config/hosts.h"
#include "foundation/logging/log.h"

namespace dulm {

constexpr const char* atomNamespace = "http://www.w3.org/2005/Atom";
constexpr size_t longestLoggedRefusal = 1000;  // bytes

static std::string escapedForXML(const std::string& text) {
    // Quotes can stay as they are, because values end up as element text and not inside
    // attributes.
    static constexpr HTMLEscapeMap markup[] = {{"&amp;", '&'}, {"&lt;", '<'}, {"&gt;", '>'}};
    return bvk_stringByEscapingHTMLUsingTable(text, markup, false);
}

std::string JEUSpreadsheetClient::listFeedURL() const {
    return hosts::https(hosts::spreadsheets, format("/feeds/list/%@/%@/private/full", sheetKey, worksheetId));
}

std::string JEUSpreadsheetClient::rowEntryXMLFromDictionary(const Row& row) {
    const std::string columnsNamespace = hosts::http(hosts::schemas, "/spreadsheets/extended");
    std::string xml = format("<entry xmlns=\"%@\" xmlns:qsx=\"%@\">\n", atomNamespace, columnsNamespace);
    // A map iterates in order of its keys, so columns come out sorted by name; an empty row gives
    // an entry without columns.
    for (const auto& [column, value] : row)
        xml += format("<qsx:%@>%@</qsx:%@>\n", escapedForXML(column), escapedForXML(value), escapedForXML(column));
    return xml + "</entry>";
}

void JEUSpreadsheetClient::addRowFromDictionary(const Row& row, std::function<void(const NSError&)> completion) const {
    const auto fetcher = BVKSessionFetcher::fetcherWithURLString(listFeedURL());
    fetcher->setAuthorizer(httpAuthorizer);
    fetcher->mutableRequest()->setValue("application/atom+xml", "Content-Type");
    fetcher->setBodyData(Data(rowEntryXMLFromDictionary(row)));
    // Captures the completion but not the client, which need not outlive the call.
    fetcher->beginFetchWithCompletionHandler([completion](const std::optional<Data>& answer, const NSError& error) {
        if (error) logError("Error: %@, Data Returned: %@", error, answer.value_or(Data()).subdata(0, longestLoggedRefusal).string());
        // The completion defaults to null, and calling an empty std::function would throw.
        if (completion) completion(error);
    });
}

}  // namespace dulm
