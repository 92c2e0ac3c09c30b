#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

struct PatienceAtLaunch : NSObject {
    std::atomic<int> looksLeft = 600;  // a minute's, for all files together
};

/// For the little that nothing can begin without: looks again and again, as the disk may refuse it just for a moment.
template <class Look>
void waitUntilRead(Look isRead) {
    auto& looksLeft = shared<PatienceAtLaunch>().looksLeft;
    while (!isRead() && looksLeft-- > 0) Semaphore().wait(100ms);
}

}  // namespace dulm
