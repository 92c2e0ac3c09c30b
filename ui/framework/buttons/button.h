#pragma once
#include "platform/ui/button.h"
#include "ui/framework/base/image_reference.h"

namespace dulm {

/// A button whose pictures are given by name, and whose background colour follows its state. Main thread.
class JEUButton : public UIButton {
public:
    using UIButton::UIButton;
    using Reference = std::optional<JEUImageReference>;  // none: the state has the normal one's

    std::shared_ptr<VRNResourceLoader> loader;  // if there is one, it finds all pictures that are given from now on

    void setImageReference(const Reference& reference, unsigned state);
    void setBackgroundImageReference(const Reference& reference, unsigned state);
    void setImageName(const std::string& name, unsigned state) { setImageReference(JEUImageReference::referenceWithName(name), state); }
    void setBackgroundImageName(const std::string& name, unsigned state) {
        setBackgroundImageReference(JEUImageReference::referenceWithName(name), state);
    }
    void setSelectedAndHighlightedImageReference(const Reference& reference);
    void setSelectedAndHighlightedBackgroundImageReference(const Reference& reference);
    using UIButton::setBackgroundColor;
    void setBackgroundColor(const std::optional<UIColor>& color, unsigned state);  // shows when the state is next set

    std::shared_ptr<UIImage> imageForState(unsigned state) const override;
    std::shared_ptr<UIImage> backgroundImageForState(unsigned state) const override;
    void updateLayoutForState();

    void setEnabled(bool enabled) override;
    void setHighlighted(bool highlighted) override;
    void setSelected(bool selected) override;

private:
    using References = std::map<unsigned, JEUImageReference>;
    void keep(References& references, const Reference& reference, unsigned state);
    static std::shared_ptr<UIImage> imageFromDict(const References& references, unsigned state);

    References imageReferences_, backgroundImageReferences_;
    std::map<unsigned, UIColor> backgroundColors_;
};

/// A button whose title has all of its room, and stands in the middle of it.
class JEUFullSizeLabelButton : public UIButton {
public:
    explicit JEUFullSizeLabelButton(const CGRect& frame = {}) : UIButton(frame) { titleLabel()->setTextAlignment(NSTextAlignmentCenter); }
    CGRect titleRectForContentRect(const CGRect& contentRect) const override { return contentRect.insetBy(titleEdgeInsets()); }
};

}  // namespace dulm
