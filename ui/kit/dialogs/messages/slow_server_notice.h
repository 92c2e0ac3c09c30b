#pragma once
#include "foundation/async/pending_call.h"

namespace dulm {

/// Tells whoever has waited for a server for ten seconds, and from time to time for as long as they wait, that the phone hasn't forgotten
/// them. Main thread.
class FUESlowServerNotice {
public:
    void begin();
    void end();

private:
    void tell();
    PendingCall next_;
    bool hasTold_ = false;
};

}  // namespace dulm
