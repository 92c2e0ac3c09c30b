#pragma once
#include <compare>

#include "platform/url/url.h"

namespace dulm {

struct PWXUtilities {
    static std::string stringByURLEncodingStringParameter(std::string_view text);  // a blank becomes "+"
    /// For a header: only "%" and what isn't printable ASCII is escaped.
    static std::string stringByPercentEncodingUTF8ForString(std::string_view text);
    /// Behind the query that the URL may have already, sorted by name.
    static NSURL URLWithString(const std::string& url, const Dictionary& queryParameters);
    /// By the first four numbers: "1.2" is less than "1.10", and the same as "1.2.0".
    static std::strong_ordering compareVersion(std::string_view version, std::string_view toVersion);
};

}  // namespace dulm
