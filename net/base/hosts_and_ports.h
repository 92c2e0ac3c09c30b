#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "net/base/host_port_pair.h"
#include "net/url/qurl.h"

// What names of hosts may look like, and which ports may be asked.

namespace net {

/// Of letters in lower case, digits, "-" and "_" between single dots; one dot may end it.
bool IsLowercaseHostName(std::string_view host);

/// Whether a port may be connected to. Those of other services are refused, for what a web page sends there might do harm.
bool PortPermitted(int port, std::string_view scheme);
void AllowPort(int port);  // in this process, for every scheme; before its network thread starts

HostPortPair HostPortPairOfURL(const QURL& url);            // with the port that counts
std::string FormatUrlHostAndPort(const QURL& url);          // with the port that counts
std::string FormatUrlHostAndOptionalPort(const QURL& url);  // with the port only if the URL names one

/// Whether it is a service of the application's maker, whose hosts are measured apart. Without a domain none is.
bool IsFirstPartyServiceHost(std::string_view host, std::string_view makers_domain);

/// Whether the same name may mean another machine elsewhere: an address of a private network, or a name without a known registry. No
/// public authority can vouch for it.
bool IsNonUniqueHost(std::string_view host);

}  // namespace net
