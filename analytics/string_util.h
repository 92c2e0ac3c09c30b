#pragma once
#include "platform/base/value.h"

/// Texts as the collection service wants them.
namespace dulm::DZWStringUtil {

std::string urlParams(std::string_view url);  // what follows the first "?"
std::string stripLeadingAmpersand(std::string_view text);
std::string decimalString(double value, int decimals);  // without zeros at its end
std::string currencyMicrosString(int64_t micros);       // 1500000 is "1.5", 500000 is ".5"

std::string percentEncode(std::string_view text);  // a blank is "+"
std::optional<std::string> percentDecode(std::string_view text);
/// Of a name that comes twice the last counts; a pair that is no UTF-8 is left out.
Dictionary decodeParametersFromQuery(std::string_view query);
std::optional<Dictionary> decodeParametersFromUrl(std::string_view url);  // none when that is no URL

}  // namespace dulm::DZWStringUtil
