#pragma once
#include "platform/base/result.h"
#include "platform/dispatch/process.h"
#include "tag_manager/base/log.h"

namespace dulm::TAGAsyncUtil {

/// Runs the work on the global queue, and then the result block, if there is one, on the main queue. What the work raises is logged,
/// and nobody hears of a result.
template <class T>
void invokeAsync(std::function<T()> work, std::function<void(const T&)> resultBlock = nullptr) {
    Process::current().global->async([work = std::move(work), resultBlock = std::move(resultBlock)] {
        try {
            T result = work();
            if (resultBlock) mainQueue()->async([resultBlock, result = std::move(result)] { resultBlock(result); });
        } catch (const NSException& exception) { TAGLog::error(format("Caught exception: %@", exception.what())); }
    });
}

}  // namespace dulm::TAGAsyncUtil
