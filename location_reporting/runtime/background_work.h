#pragma once
#include "platform/base/format.h"

namespace dulm {

/// Something that keeps the application running in the background, as the background observer asks about it.
class ULRBackgroundObserverWork {
public:
    virtual ~ULRBackgroundObserverWork() = default;
    virtual std::string uniqueIdentifier() = 0;    // empty while there is no work
    virtual uint64_t startMachAbsoluteTime() = 0;  // by `ULRAbsoluteTime`; 0 while there is no work
};

/// Its answers at one moment.
struct ULRBackgroundObserverRepresentedWork {
    std::string uniqueIdentifier;
    uint64_t startMachAbsoluteTime = 0;
};

/// "(ULRBackgroundTask-12) upload"
inline std::string ULRWorkIdentifier(Class kind, uint64_t number, const std::string& purpose) {
    return format("(%@-%llu) %@", kind, number, purpose);
}

}  // namespace dulm
