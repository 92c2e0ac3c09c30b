#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Shows a line in the debug settings.
class BXRDebugService : public NSObject {
public:
    static BXRDebugService& sharedDebugService() { return shared<BXRDebugService>(); }
    void announceInDebugSettings(const std::string& text);
};

}  // namespace dulm
