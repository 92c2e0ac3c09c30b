#pragma once
#include "net/runtime/files/file_path.h"
#include "net/url/qurl.h"

namespace net {

/// The file that the URL's path names. False, with an empty path, when the URL isn't valid or has none.
bool FileURLToFilePath(const QURL& url, FilePath& path);

}  // namespace net
