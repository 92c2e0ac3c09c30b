#pragma once
#include "platform/ui/table/table_view_cell.h"

namespace dulm {

/// How a screen reader reads a title with its detail.
inline std::string spokenRow(const std::string& title, const std::string& detail) {
    return title.empty() || detail.empty() ? title + detail : title + ", " + detail;
}

/// For a cell whose labels have their texts: one with both speaks for them, and an empty detail is passed over.
inline void speakAsOneRow(UITableViewCell& cell) {
    const std::string title = cell.textLabel()->text();
    const auto label = cell.detailTextLabel();
    const std::string detail = label ? label->text() : "";
    const bool hasBoth = !title.empty() && !detail.empty();
    if (label) label->setIsAccessibilityElement(!detail.empty());
    cell.setIsAccessibilityElement(hasBoth);
    cell.setAccessibilityLabel(hasBoth ? std::optional(spokenRow(title, detail)) : std::nullopt);
}

}  // namespace dulm
