#pragma once
#include "feedback/crash/dump/load_command_walker.h"

namespace dulm::quemba_shunwick {

/// Names one build of a Mach-O image, so that the crash server finds its symbols. Uses no heap.
class ModuleIdentifier {
public:
    using Bytes = std::array<uint8_t, 16>;
    ModuleIdentifier(const ImageSource& source, uint32_t cpuType, uint32_t cpuSubtype = anyCpuSubtype)
        : source_(source), cpuType_(cpuType), cpuSubtype_(cpuSubtype) {}

    std::optional<Bytes> identifier() const;  // the first of the next two that there is
    std::optional<Bytes> uuidIdentifier() const;
    std::optional<Bytes> md5Identifier() const;  // of what its sections hold in the file

private:
    const ImageSource& source_;
    const uint32_t cpuType_, cpuSubtype_;
};

}  // namespace dulm::quemba_shunwick
