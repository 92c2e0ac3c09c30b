#pragma once
#include "platform/ui/view.h"

namespace dulm {

/// Plays a short film from one picture, in which its frames stand one below the other, each as high as the picture is wide.
class NRVSpritedAnimationView : public UIView {
public:
    explicit NRVSpritedAnimationView(std::shared_ptr<UIImage> spriteSheetImage = nullptr);

    const std::shared_ptr<UIImage>& spriteSheetImage() const { return shownSheet_; }  // as it is shown, in the tint
    void setSpriteSheetImage(std::shared_ptr<UIImage> image);                         // stops, and rests on the first frame
    void setTintColor(std::optional<UIColor> color) override;                         // none: the picture's own colours

    int64_t frameRate = 60;            // a second
    int64_t animationRepeatCount = 1;  // 0: for ever
    int64_t numberOfFrames() const { return numberOfFrames_; }
    double frameFraction() const { return frameFraction_; }  // a frame's part of the picture's height

    /// Played once, it rests on the last frame. The completion runs when it ends or is stopped.
    void startAnimatingWithCompletion(std::function<void()> completion = {});
    void stop();
    bool isAnimating() const { return spriteLayer_->animationForKey(animationKey) != nullptr; }
    void seekToBeginning() { showFrame(0); }
    void seekToEnd() { showFrame(1 - frameFraction_); }
    const std::shared_ptr<CALayer>& spriteLayer() const { return spriteLayer_; }

    void layoutSubviews() override;

private:
    static constexpr const char* animationKey = "spriteAnimate";
    CGRect frameAt(double top) const { return {0, top, 1, frameFraction_}; }
    void showFrame(double top);
    void updateSpriteAnimationLayer();

    std::optional<UIColor> sheetColor_;
    std::shared_ptr<UIImage> sheet_, shownSheet_;  // as given, and in the tint
    int64_t numberOfFrames_ = 0;
    double frameFraction_ = 1;
    const std::shared_ptr<CALayer> spriteLayer_ = make<CALayer>();
};

}  // namespace dulm
