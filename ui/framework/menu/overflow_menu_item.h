#pragma once
#include "platform/dispatch/queue.h"
#include "platform/ui/action.h"

namespace dulm {

/// One command of an overflow menu.
class JEUOverflowMenuItem : public NSObject {
public:
    using ActionId = std::optional<std::string>;
    JEUOverflowMenuItem(std::string title, ActionId actionId, std::optional<UIAction> action, Job actionBlock = {})
        : title(std::move(title)), actionId(std::move(actionId)), action(std::move(action)), actionBlock(std::move(actionBlock)) {}

    std::string title;
    ActionId actionId;               // what the menu's delegate is told, and the row's accessibility identifier
    std::optional<UIAction> action;  // gets the item as its sender
    Job actionBlock;                 // runs where there is no action, or its target has gone
};

}  // namespace dulm
