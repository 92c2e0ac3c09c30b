// The messages that the watch sends. The first byte says which.
#include "message_runtime/testing/round_trip.h"

namespace dulm {
std::span<const PBFile* const> messages_link_files();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    using namespace dulm;
    // Built once, on the first call. The order of files and messages decides which class a byte
    // stands for, so saved inputs change their meaning when that order changes.
    static const auto classes = [] {
        std::vector<const PBDescriptor*> all;
        for (auto* file : messages_link_files()) all.insert(all.end(), file->messages.begin(), file->messages.end());
        return all;
    }();
    if (size > 0) checkRoundTrip(*classes[bytes[0] % classes.size()], Data(bytes + 1, size - 1));
    return 0;
}
