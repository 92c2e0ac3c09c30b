#pragma once
#include "platform/ui/view.h"

namespace dulm {

/// Several pictures as one, which image views play again and again. Anywhere else it is the first of them.
class UIAnimatedImage : public UIImage {
public:
    UIAnimatedImage(std::vector<std::shared_ptr<UIImage>> images, double duration)
        : UIImage(images.at(0)->bitmap(), images.at(0)->scale()), images(std::move(images)), duration(duration) {}
    const std::vector<std::shared_ptr<UIImage>> images;
    const double duration;
};

/// Shows a picture, or several one after the other. One that is a template shows in the tint colour. Takes no touches.
class UIImageView : public UIView {
public:
    explicit UIImageView(const CGRect& frame = {}, std::shared_ptr<CALayer> layer = make<CALayer>());
    explicit UIImageView(std::shared_ptr<UIImage> image);  // as large as the picture

    virtual const std::shared_ptr<UIImage>& image() const { return image_; }
    virtual void setImage(std::shared_ptr<UIImage> image);
    const std::shared_ptr<UIImage>& highlightedImage() const { return highlightedImage_; }
    void setHighlightedImage(std::shared_ptr<UIImage> image);
    bool isHighlighted() const { return highlighted_; }
    void setHighlighted(bool highlighted);

    std::vector<std::shared_ptr<UIImage>> animationImages;
    double animationDuration = 0;     // 0: thirty pictures a second
    size_t animationRepeatCount = 0;  // 0: for ever
    virtual void startAnimating();
    virtual void stopAnimating();
    virtual bool isAnimating() const;

    CGSize sizeThatFits(CGSize) const override { return image_ ? image_->size() : CGSize(); }
    CGSize intrinsicContentSize() const override;

    void tintColorDidChange() override;

private:
    void show();
    std::shared_ptr<UIImage> image_, highlightedImage_;
    bool highlighted_ = false;
};

}  // namespace dulm
