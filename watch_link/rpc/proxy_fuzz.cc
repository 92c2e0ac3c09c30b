#include "foundation/logging/testing/recorded_log.h"
#include "platform/base/text.h"
#include "platform/dispatch/testing/world.h"
#include "watch_link/rpc/proxy_dns.h"

// The watch's question to a name server. Whatever it holds, an answer repeats it or is empty.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    using namespace dulm;
    SimulatedWorld world;
    const auto log = RecordedLog::install();
    const Data request(bytes, size);
    const auto domain = BXRUDPHijacker::extractDomainFromDnsRequest(request);
    const Data response = BXRUDPHijacker::buildDnsResponse(request, "10.1.2.3");
    if (domain && (!isValidUtf8(*domain) || response.empty())) fail("a question that can be read gets no answer");
    if (!response.empty() && response.subdata(0, 2) != request.subdata(0, 2)) fail("the answer is somebody else's");
    return 0;
}
