#pragma once
#include <prio.h>
#include <ssl.h>

#include <functional>
#include <optional>
#include <vector>

#include "net/crypto/nss_util.h"

// NSS's TLS, as far as it belongs to the whole program: simulated processes share it. Any thread may call these.

namespace net::ssl {

/// For all others to copy: it offers the cipher suites that are good enough, the best first. Null when it can't be made; then NSS decides.
PRFileDesc* GetTLSModelSocket();
/// All that are offered by default.
std::vector<uint16_t> CipherSuitesByPreference(const ProcessorInfo& processor);

std::optional<SSLCipherSuiteInfo> GetCipherSuiteInfo(uint16_t suite);
void ForEachImplementedCipherSuite(const std::function<void(const SSLCipherSuiteInfo&)>& call);

/// Whether NSS has what HTTP/2 asks of a connection.
bool SupportsHTTP2Ciphers();

/// Forgets all sessions, so that the next handshake with each server is a full one.
void ClearTLSSessionCache();

}  // namespace net::ssl
