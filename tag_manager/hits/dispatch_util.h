#pragma once
#include "foundation/async/library_thread.h"

namespace dulm {

/// Where hits are stored and sent.
class TAGThread : public LibraryThread {
public:
    TAGThread() : LibraryThread("TAGThread") {}
};

namespace TAGDispatchUtil {
inline TAGThread& thread() { return shared<TAGThread>(); }
std::string userAgentString();
}  // namespace TAGDispatchUtil

}  // namespace dulm
