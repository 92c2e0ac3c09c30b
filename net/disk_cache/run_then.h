#pragma once
#include "net/disk_cache/disk_cache.h"

namespace net {

inline int CodeOfCacheResult(int result) { return result; }
inline int CodeOfCacheResult(const CacheEntryResult& result) { return result.result; }

/// Goes on with the result of an operation, whether it comes at once or later.
///
///     RunThen<CacheEntryResult>([&](auto next) { return backend.OpenEntry(key, next); }, [](CacheEntryResult opened) { … });
template <class Result>
void RunThen(const std::function<Result(std::function<void(Result)>)>& operation, const std::function<void(Result)>& next) {
    Result result = operation(next);
    if (CodeOfCacheResult(result) != ERR_IO_PENDING) next(std::move(result));
}

}  // namespace net
