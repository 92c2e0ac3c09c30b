#pragma once
#include "platform/ui/bar_button_item.h"

namespace dulm {

/// An item of the kit's bars, which keep it as far from its neighbours as it says.
class FUEUIBarButtonItem : public UIBarButtonItem {
public:
    using UIBarButtonItem::UIBarButtonItem;
    Property<UIEdgeInsets> layoutInsets;
};

}  // namespace dulm
