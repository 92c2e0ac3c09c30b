#pragma once
#include "platform/ui/window.h"
#include "ui/kit/controls/switch_row.h"

namespace dulm {

template <class Views>
std::shared_ptr<BWLSwitch> switchOfRowAmong(const Views& views, const std::string& title) {
    for (const auto& view : views) {
        if (view->isHidden()) continue;
        const auto row = std::dynamic_pointer_cast<FUESwitchContentView>(view);
        if (row && row->textLabel()->text() == title) return row->switchControl();
        if (const auto found = switchOfRowAmong(view->subviews(), title)) return found;
    }
    return nullptr;
}

/// The switch of the row with that title; null when none shows. A bar above may bear the same title.
inline std::shared_ptr<BWLSwitch> switchOf(const std::string& title) { return switchOfRowAmong(UIScreen::mainScreen().windows(), title); }

}  // namespace dulm
