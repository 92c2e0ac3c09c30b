#pragma once
#include <string>

#include "platform/base/result.h"

namespace dulm {

/// Writes a picture of everything that screens are made of, as PNG. Makes a world of its own for that.
Result<> saveGallery(const std::string& file);

}  // namespace dulm
