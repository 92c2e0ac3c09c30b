#pragma once
#include "platform/ui/view.h"

namespace dulm {

/// The base of the application's own views. Its aids for debugging are switched off: it keeps no name and shows no outline.
class JEUView : public UIView {
public:
    explicit JEUView(const CGRect& frame = {}, const std::string& /*name*/ = {}) : UIView(frame) {}

    std::optional<std::string> name() const { return std::nullopt; }
    void setName(const std::string&) {}
    bool showOutline() const { return false; }
    void setShowOutline(bool) {}
    void checkForFrameChange() {}
    bool debugFrameChange = false;
};

}  // namespace dulm
