#pragma once
#include "foundation/async/library_thread.h"

namespace dulm {

/// Where hits are built, numbered, stored and sent. It waits for nobody.
class DZWThread : public LibraryThread {
public:
    DZWThread() : LibraryThread("DZWThread") {}
    static DZWThread& get() { return shared<DZWThread>(); }
};

}  // namespace dulm
