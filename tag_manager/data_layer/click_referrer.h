#pragma once
#include "tag_manager/data_layer/data_layer.h"

namespace dulm {

/// Remembers, across launches, the last advertisement that led to each conversion. A referrer is a query of its own, such as
/// "conv=123&campaign=spring", whose "conv" is the conversion id. For any thread.
namespace TAGClickReferrerUtil {

void addClickReferrer(const std::string& referrer);
/// The whole referrer, or one of its parameters.
std::optional<std::string> clickReferrerForConversionId(const std::string& conversionId, const std::optional<std::string>& component);

/// Not the rules of other queries: a piece counts only with exactly one "=", the last of a name wins, and "+" is no blank.
std::map<std::string, std::string> parseComponentsFromQueryParameters(std::string_view query);

}  // namespace TAGClickReferrerUtil

/// Catches the parameter "referrer" of links that are pushed as "bvk.url".
class TAGBemtolkClickReferrerListener : public NSObject, public TAGDataLayerListener {
public:
    void changed(const Dictionary& update) override;
};

}  // namespace dulm
