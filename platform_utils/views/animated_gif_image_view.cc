/*
 * Plays an image of several frames by letting a display link swap the layer's contents. setImage
 * chooses between this and the plain base class; picture_ is set only in the first case, and
 * film() may be used only then. At a tick, showNextFrame compares the clock with nextUpdateTime_,
 * lets advanceUntil walk to the frame that is due, and shows it. Time in the background is added
 * to nextUpdateTime_, time outside a window is not.
 */
#include "platform_utils/views/animated_gif_image_view.h"

#include "platform/system/application.h"
#include "platform/system/notification_center.h"

namespace dulm {

void VRNAnimatedGIFImageView::didMake() {
    UIImageView::didMake();
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, UIApplicationDidReceiveMemoryWarningNotification, nullptr, [this](auto&) { purgeCachedImages(); });
    center.addObserver(this, UIApplicationDidEnterBackgroundNotification, nullptr, [this](auto&) { didEnterBackground(); });
    center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr, [this](auto&) { willEnterForeground(); });
}

VRNAnimatedGIFImageView::~VRNAnimatedGIFImageView() {
    if (link_) link_->invalidate();
}

void VRNAnimatedGIFImageView::setImage(std::shared_ptr<UIImage> image) {
    // image() returns picture_ while there is a film, so setting the same film again does not
    // restart it.
    if (image == this->image()) return;
    stopAnimating();
    const auto* animated = dynamic_cast<VRNAnimatedImage*>(image.get());
    // The cast gives null for a null image or another class; both go to the base class, like a
    // film of one frame.
    picture_ = animated && animated->frameCount() > 1 ? image : nullptr;
    if (!isAnimatedImage()) return UIImageView::setImage(std::move(image));
    animationImages.clear();
    startAnimating();
}

// Playing

void VRNAnimatedGIFImageView::showFirstFrame() { UIImageView::setImage(film().imageForFrameAtIndex(0)); }

void VRNAnimatedGIFImageView::startAnimating() {
    if (!isAnimatedImage()) return UIImageView::startAnimating();
    stopAnimatingAndShowFirstFrame(true);
    frameIndex_ = 0;
    loopsDone_ = 0;
    nextUpdateTime_ = CACurrentMediaTime() + film().durationForFrameAtIndex(0);
    inBackgroundSince_.reset();
    // The callback holds the view weakly, as the view already holds the link; a strong one would
    // keep both alive.
    link_ = make<CADisplayLink>(weakly(this, [this](CADisplayLink& link) { showNextFrame(link); }));
    link_->start(runLoopMode);
    updatePausedState(!window());
}

void VRNAnimatedGIFImageView::showNextFrame(const CADisplayLink& link) {
    if (link.timestamp() < nextUpdateTime_) return;
    const bool isOver = advanceUntil(link.timestamp() + link.duration());
    const auto frame = film().imageForFrameAtIndex(frameIndex_);
    layer()->setContents(frame);
    if (isOver) stopAnimatingAndShowFirstFrame(false);
    didDisplayFrame(frame);
}

/// To the frame that is due then. True when that is the last of the last loop: those skipped on the way count too.
bool VRNAnimatedGIFImageView::advanceUntil(double time) {
    // With frames of 1 second, frame 0 ending at 1 and a time of 2.5, the walk goes to frame 1,
    // which ends at 2, then to frame 2, which ends at 3, and stops.
    while (nextUpdateTime_ < time) {
        frameIndex_ = (frameIndex_ + 1) % film().frameCount();
        nextUpdateTime_ += film().durationForFrameAtIndex(frameIndex_);
        // loopsDone_ is at least 1 when compared, so a loop count of 0 does not match and the film
        // plays on. With 2, the second arrival at the last index ends the walk there, however late
        // the time is.
        if (frameIndex_ + 1 == film().frameCount() && ++loopsDone_ == film().loopCount()) return true;
    }
    return false;
}

void VRNAnimatedGIFImageView::stopAnimating() {
    if (!isAnimatedImage()) return UIImageView::stopAnimating();
    stopAnimatingAndShowFirstFrame(true);
}

void VRNAnimatedGIFImageView::stopAnimatingAndShowFirstFrame(bool showsFirstFrame) {
    if (const auto link = std::exchange(link_, nullptr)) link->invalidate();
    if (showsFirstFrame && isAnimatedImage()) showFirstFrame();
}

bool VRNAnimatedGIFImageView::isAnimating() const { return isAnimatedImage() ? link_ && !link_->isPaused() : UIImageView::isAnimating(); }

// Pausing

void VRNAnimatedGIFImageView::updatePausedState(bool paused) {
    if (link_) link_->setPaused(paused);
}

void VRNAnimatedGIFImageView::purgeCachedImages() {
    if (!isAnimatedImage()) return;
    for (size_t index = 0; index < film().frameCount(); ++index) film().disposeFrameAtIndex(index);
}

void VRNAnimatedGIFImageView::didEnterBackground() {
    purgeCachedImages();
    updatePausedState(true);
    inBackgroundSince_ = CACurrentMediaTime();
}

void VRNAnimatedGIFImageView::willEnterForeground() {
    // A frame due to change at 2, with the background lasting from 1.5 to 11.5, now changes at 12
    // and keeps its remaining half second.
    if (const auto since = std::exchange(inBackgroundSince_, std::nullopt)) nextUpdateTime_ += CACurrentMediaTime() - *since;
    updatePausedState(false);
}

}  // namespace dulm
