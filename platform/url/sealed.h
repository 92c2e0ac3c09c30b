#pragma once
#include "platform/storage/kept_file.h"

namespace dulm {

/// For what this program leaves on the disk and only it may read again. Who asks for it when he is made can use it to his end.
const FileFormat& sealedPropertyList();

}  // namespace dulm
