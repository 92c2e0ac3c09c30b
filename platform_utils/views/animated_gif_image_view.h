#pragma once
#include "platform/ui/display_link.h"
#include "platform/ui/image_view.h"
#include "platform_utils/images/animated_image.h"

namespace dulm {

/// An image view that plays a `VRNAnimatedImage` of several frames as soon as it gets one; with any other picture it is a plain one. It
/// pauses outside a window and while the application is in the background, skips frames rather than fall behind, and after its last loop
/// leaves the last frame standing. Main thread.
class VRNAnimatedGIFImageView : public UIImageView {
public:
    /// In the default mode it stands still while the user drags something.
    explicit VRNAnimatedGIFImageView(LoopMode runLoopMode = LoopMode::Default) : runLoopMode(runLoopMode) {}
    ~VRNAnimatedGIFImageView() override;
    const LoopMode runLoopMode;

    const std::shared_ptr<UIImage>& image() const override { return picture_ ? picture_ : UIImageView::image(); }
    void setImage(std::shared_ptr<UIImage> image) override;
    bool isAnimatedImage() const { return picture_ != nullptr; }

    void startAnimating() override;  // from the first frame
    void stopAnimating() override;
    void stopAnimatingAndShowFirstFrame(bool showsFirstFrame);
    bool isAnimating() const override;

    void didMoveToWindow() override { updatePausedState(!window()); }

protected:
    void didMake() override;
    virtual void didDisplayFrame(const std::shared_ptr<UIImage>& /*frame*/) {}

private:
    VRNAnimatedImage& film() const { return static_cast<VRNAnimatedImage&>(*picture_); }
    void showFirstFrame();
    void showNextFrame(const CADisplayLink& link);
    bool advanceUntil(double time);
    void updatePausedState(bool paused);
    void purgeCachedImages();
    void didEnterBackground();
    void willEnterForeground();

    std::shared_ptr<UIImage> picture_;     // only one that plays
    std::shared_ptr<CADisplayLink> link_;  // while it plays or pauses
    size_t frameIndex_ = 0;
    uint64_t loopsDone_ = 0;
    double nextUpdateTime_ = 0;
    std::optional<double> inBackgroundSince_;
};

}  // namespace dulm
