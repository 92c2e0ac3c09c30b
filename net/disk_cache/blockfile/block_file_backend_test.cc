#include "net/disk_cache/blockfile/block_file_backend.h"

#include "net/disk_cache/testing/cache_backend_suite.h"

namespace net {
namespace {

INSTANTIATE_TEST_SUITE_P(BlockFile, AnyCache,
                         testing::Values(CacheUnderTest{CacheType::kHttp, BlockFileCacheMaker()},
                                         CacheUnderTest{CacheType::kMedia, BlockFileCacheMaker()},
                                         CacheUnderTest{CacheType::kHttp, BlockFileCacheMaker({.mask = 1, .buffers_writes = false})}));

}  // namespace
}  // namespace net
