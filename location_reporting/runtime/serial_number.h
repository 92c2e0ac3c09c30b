#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

template <class Of>
struct ULRSerialNumbers : NSObject {
    std::atomic<uint64_t> last = 0;
};

/// Numbers the things of one kind in this process, from 1 on.
template <class Of>
uint64_t ULRNextSerialNumber() {
    return ++shared<ULRSerialNumbers<Of>>().last;
}

}  // namespace dulm
