#pragma once
#include "platform/ui/button.h"

namespace dulm {

/// A box that a tap checks and the next one clears. It tells nobody: its owner asks. Main thread.
class BXECheckbox : public UIButton {
public:
    explicit BXECheckbox(bool checked = false) : checked_(checked) { updateImage(); }

    bool isChecked() const { return checked_; }
    void setChecked(bool checked);
    void toggle() { setChecked(!checked_); }
    uint64_t accessibilityTraits() const override;

protected:
    void didMake() override;

private:
    void updateImage();
    bool checked_;
};

}  // namespace dulm
