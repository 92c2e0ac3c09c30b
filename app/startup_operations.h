#pragma once
#include "app/background_operations.h"

namespace dulm {

struct JEUStartupOperations {
    /// What every launch has done in its first ten seconds; new ones at every call.
    static std::vector<JEUBackgroundOperationsManager::Operation> allStartupOperations();
};

}  // namespace dulm
