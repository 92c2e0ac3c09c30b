#pragma once
#include "platform/ui/testing/user.h"
#include "ui/kit/controls/switch_row.h"

namespace dulm {

/// The switch of the row with that title; null when none shows.
inline std::shared_ptr<BWLSwitch> switchOf(const std::string& title) {
    for (auto view = User().find(title); view; view = view->superview())
        if (const auto row = std::dynamic_pointer_cast<FUESwitchContentView>(view)) return row->switchControl();
    return nullptr;
}

}  // namespace dulm
