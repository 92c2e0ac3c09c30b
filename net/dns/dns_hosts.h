#pragma once
#include <map>
#include <string>
#include <string_view>

#include "net/base/ip_address.h"

namespace net {

class FilePath;

/// What a hosts file says: an address for each name, in lower case, and family.
using DnsHosts = std::map<std::pair<std::string, AddressFamily>, IPAddressNumber>;

/// Adds to the table. The first line that names a host for a family holds; lines that make no sense are skipped.
void ParseHostsText(std::string_view text, DnsHosts& hosts);
/// Blocks. A file that doesn't exist is an empty one. False, and an empty table, when it can't be read or is too large.
bool ParseHostsFile(const FilePath& path, DnsHosts& hosts);

}  // namespace net
