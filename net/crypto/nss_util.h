#pragma once
#include <cstdint>
#include <string>

#include "net/runtime/time.h"

// NSS, the library behind the stack's keys, certificates and TLS. It belongs to the whole program: simulated processes share it. Any thread
// may call these.

namespace net {

void EnsureNSPRInit();
/// Whoever calls NSS calls this first. NSS then runs in memory only and knows the built-in root certificates.
void InitializeNSSOnce();

std::string NSSErrorMessage();  // what NSS said last on this thread
/// NSS counts microseconds from the start of 1970.
Time PRTimeToBaseTime(int64_t nss_time);
int64_t BaseTimeToPRTime(Time time);

/// What the processor can do, for those who choose ciphers by it. Only that is probed, and only where the compiler tells.
struct ProcessorInfo {
    int signature = 0, type = 0, family = 0, model = 0, stepping = 0, extended_model = 0, extended_family = 0;
    bool has_avx = false, has_aesni = false;
    std::string vendor_name = "unknown", brand;
};
ProcessorInfo ProbeProcessor();

}  // namespace net
