#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Puts the application's own network stack under the platform's URL loading.
class JEUVastelNetStackManager : public NSObject {
public:
    static JEUVastelNetStackManager& sharedInstance() { return shared<JEUVastelNetStackManager>(); }
    void install();
};

}  // namespace dulm
