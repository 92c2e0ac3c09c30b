#pragma once
#include "ui/kit/core/icon.h"

namespace dulm {

/// The pictures of the kit's web screen that other screens borrow.
struct FUEWebResources {
    static std::shared_ptr<UIImage> webClose() { return BWLIcon::templateImageWithType(BWLIconClose); }  // takes its bar's colour
};

}  // namespace dulm
