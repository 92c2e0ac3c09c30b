// Every message, with every extension known. The first two bytes say which.
#include "message_runtime/testing/round_trip.h"
#include "messages/all_files.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    using namespace dulm;
    // Filled while the list of classes is built, so it is complete before the first parse.
    static PBExtensionRegistry registry;
    static const auto classes = [] {
        std::vector<const PBDescriptor*> all;
        for (auto* file : allMessageFiles()) {
            all.insert(all.end(), file->messages.begin(), file->messages.end());
            for (auto* extension : file->extensions) registry.addExtension(*extension);
        }
        return all;
    }();
    // The first byte is the low one: 01 02 gives 513, which is then reduced to the number of
    // classes. Shorter inputs can't choose a class and are skipped.
    if (size >= 2) checkRoundTrip(*classes[(bytes[0] | bytes[1] << 8) % classes.size()], Data(bytes + 2, size - 2), &registry);
    return 0;
}
