// Any bytes may be a report's configuration, or an image that lies on the disk.
#include "feedback/crash/dump/module_identifier.h"
#include "feedback/crash/dump/task_source.h"
#include "feedback/crash/report_config.h"
#include "platform/base/result.h"

using namespace dulm::quemba_shunwick;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string input(reinterpret_cast<const char*>(data), size);
    try {
        reportConfigFromBytes(input);
    } catch (const dulm::NSException&) {}

    // Chance alone would hardly get past the first bytes.
    for (const std::string& start : {std::string(), std::string("\xcf\xfa\xed\xfe\x0c\0\0\1", 8), std::string("\xca\xfe\xba\xbe")}) {
        const dulm::Data image(start + input);
        ModuleIdentifier(ImageInMemory({image.bytes(), image.size()}), cpuTypeArm64).identifier();
    }
    return 0;
}
