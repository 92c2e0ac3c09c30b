/*
 * Keeps bytes in a shared constant string; a slice shares that owner and only narrows the view.
 */
#include "platform/base/data.h"

namespace dulm {

Data::Data(std::string bytes) {
    if (bytes.empty()) return;
    owner_ = std::make_shared<const std::string>(std::move(bytes));
    view_ = *owner_;
}

Data Data::subdata(size_t from, size_t count) const {
    Data part;
    // `substr` would throw for a start beyond the end.
    if (from >= size()) return part;
    part.owner_ = owner_;
    part.view_ = view_.substr(from, count);
    return part;
}

}  // namespace dulm
