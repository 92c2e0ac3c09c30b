#pragma once
#include "net/socket/client_socket_factory.h"

namespace net {

/// TCP, UDP and TLS on the process's network.
ClientSocketFactory& DefaultSocketFactoryInstance();

}  // namespace net
