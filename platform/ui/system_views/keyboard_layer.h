#pragma once
#include "platform/ui/layer.h"

namespace dulm {

/// The keys of `UIKeyboard`, plainly: letters, capitals and signs. It lies over all windows. Main thread.
class KeyboardLayer : public CALayer {
public:
    void followKeyboard();
    /// A finger comes down on the screen: types the key there. False when the point isn't on the keyboard.
    bool press(CGPoint point);
    bool drawsItself() const override { return true; }
    void drawInContext(CGContext& context) override;

private:
    enum Plane { Letters, Capitals, Signs };
    struct Key {
        std::string label, text;  // without a text it leads to another plane
        Plane leadsTo;
        CGRect place;
    };
    std::vector<Key> keys() const;
    void showPlane(Plane plane);
    Plane plane_ = Letters;
};

}  // namespace dulm
