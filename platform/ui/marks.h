#pragma once
#include "platform/graphics/image.h"

namespace dulm {

/// The small signs of cells and text fields.
enum class UIMark { Chevron, Check, Info, Remove, Add, Grip, Clear, Search };
std::shared_ptr<UIImage> imageOfMark(UIMark mark);  // drawn once; main thread

}  // namespace dulm
