/*
 * Gives each service its API version and RPC address on construction; the two differ in host and
 * version but share the path, which asks for replies without pretty printing.
 */
#include "api_client/apis/services.h"

#include "foundation/config/hosts.h"

namespace dulm {

static NSURL rpcURLOnHost(const char* host) { return NSURL::fromString(hosts::https(host, "/rpc?prettyPrint=false")); }

PWXServiceCalendar::PWXServiceCalendar() {
    setApiVersion("v3");
    setRpcURL(rpcURLOnHost(hosts::apis));
}

PWXServiceZirpo::PWXServiceZirpo() {
    setApiVersion("v1");
    setRpcURL(rpcURLOnHost(hosts::content));
}

}  // namespace dulm
