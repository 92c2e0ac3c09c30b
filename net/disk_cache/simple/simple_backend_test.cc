#include "net/disk_cache/simple/simple_backend.h"

#include "net/disk_cache/testing/cache_backend_suite.h"

namespace net {
namespace {

// Only the first one tells of success before it has written.
INSTANTIATE_TEST_SUITE_P(Simple, AnyCache,
                         testing::Values(CacheUnderTest{CacheType::kHttp, SimpleCacheMaker()},
                                         CacheUnderTest{CacheType::kMedia, SimpleCacheMaker()}));

}  // namespace
}  // namespace net
