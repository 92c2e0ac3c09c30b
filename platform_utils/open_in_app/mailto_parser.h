#pragma once
#include "platform_utils/open_in_app/x_callback_url.h"

namespace dulm {

/// The parts of a link such as "mailto:someone@quemba.test?subject=Hello". None for any other, nor for one in capitals.
struct VRNMailtoParser {
    static std::optional<VRNMailtoParser> parserWithMailtoURL(std::string_view url);

    std::string scheme;
    std::string host;  // to whom
    std::string query;
    Dictionary parameters;  // as they are written
};

}  // namespace dulm
