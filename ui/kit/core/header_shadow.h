#pragma once

namespace dulm {

/// A container of screens whose header casts a shadow on the top one. A screen that scrolls tells the nearest around it when something
/// lies under the header. Main thread.
class FUEHeaderShadowContainer {
public:
    virtual ~FUEHeaderShadowContainer() = default;
    virtual void setBottomShadowHidden(bool hidden, bool animated) = 0;
    virtual void setBottomShadowOffset(double offset) = 0;  // below the header's edge
};

}  // namespace dulm
