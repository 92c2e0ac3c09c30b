#pragma once
#include "net/runtime/files/file_path.h"

namespace net {

/// Whether the folder can be used as a simple cache, whose layout has a version. It is told by a small file "index", where a block-file
/// cache has its own: a new folder gets one, and an older cache is brought up to date. It blocks.
bool UpgradeCacheDirectory(const FilePath& folder);

}  // namespace net
