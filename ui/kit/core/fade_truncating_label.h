#pragma once
#include "platform/ui/label.h"

namespace dulm {

/// A label on one line whose text fades out where it doesn't fit, in place of "…".
class BVKFadeTruncatingLabel : public UILabel {
public:
    explicit BVKFadeTruncatingLabel(const CGRect& frame = {});

    enum Mode : int32_t { FadeTail = 1, FadeHead = 2, FadeBoth = 3 };
    int32_t truncateMode = FadeTail;

    void drawTextInRect(CGContext& context, const CGRect& rect) override;
    static std::shared_ptr<UIImage> getLinearGradient(const CGRect& rect, bool fadeHead, bool fadeTail);  // a mask of that size
};

}  // namespace dulm
