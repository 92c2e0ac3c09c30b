#pragma once
#include <string>
#include <vector>

#include "net/http/transport_security/preload_list.h"

namespace net {

struct PreloadedHost {
    std::string name;  // in lower case
    PreloadRecord record;
};

/// Packs hosts into a list.
PreloadList EncodePreloadList(const std::vector<PreloadedHost>& hosts, std::vector<PreloadList::Pinset> pinsets = {});

}  // namespace net
