#pragma once
#include "fetcher/session/fetcher_authorization.h"

namespace dulm {

/// Appends rows to one worksheet of the maker's spreadsheet service. Lives on one thread; completions come on the main queue.
class JEUSpreadsheetClient : public NSObject {
public:
    using Row = std::map<std::string, std::string>;  // by the column's name, which must be fit for an XML element's

    JEUSpreadsheetClient(std::string key, std::string worksheetId) : sheetKey(std::move(key)), worksheetId(std::move(worksheetId)) {}

    std::string sheetKey, worksheetId;
    std::shared_ptr<BVKFetcherAuthorizationProtocol> httpAuthorizer;  // of somebody who may write to the sheet

    std::string listFeedURL() const;
    static std::string rowEntryXMLFromDictionary(const Row& row);
    void addRowFromDictionary(const Row& row, std::function<void(const NSError&)> completion = nullptr) const;  // never tries again
};

}  // namespace dulm
