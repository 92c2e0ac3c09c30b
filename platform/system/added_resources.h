#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// A folder of this phone's own, where `NSBundle` looks for what isn't among the program's resources.
struct AddedResources : NSObject {
    std::string path;  // set it before the application is launched
};

}  // namespace dulm
