#pragma once
#include "net/base/net_errors.h"

namespace net {

/// The result of an operation, whether it comes at once or later. Runs the world until then, and gives ERR_IO_PENDING when that takes too
/// long.
int Await(auto& world, const std::function<int(CompletionCallback)>& operation) {
    const auto result = std::make_shared<int>();
    *result = operation([result](int later) { *result = later; });
    world.runUntil([&] { return *result != ERR_IO_PENDING; });
    return *result;
}

}  // namespace net
