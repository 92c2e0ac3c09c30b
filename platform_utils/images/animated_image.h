#pragma once
#include "platform/graphics/image_source.h"
#include "platform/storage/keyed_archive.h"

namespace dulm {

/// A picture that keeps its bytes and decodes further frames when they are asked for. As a `UIImage` it is its first frame; one that is no
/// GIF has only that. Main thread.
class VRNAnimatedImage : public UIImage, public NSCoding {
public:
    // Null for what is no picture.
    static std::shared_ptr<VRNAnimatedImage> imageWithData(const Data& data, double scale = 1);
    static std::shared_ptr<VRNAnimatedImage> imageWithContentsOfFile(const std::string& path);
    static std::shared_ptr<VRNAnimatedImage> imageNamed(const std::string& name);  // "wait.gif", in the main bundle
    /// For `NSKeyedUnarchiver::setClass("VRNAnimatedImage", VRNAnimatedImage::imageWithCoder)`.
    static std::shared_ptr<VRNAnimatedImage> imageWithCoder(NSKeyedUnarchiver& coder);
    static double scaleOfImageAtPath(const std::string& path);  // 2 for "a@2x~ipad.gif"

    VRNAnimatedImage(const UIImage& still, Data data);
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

    const Data& data() const { return data_; }
    uint64_t frameCount() const { return source_->count(); }
    uint64_t loopCount() const { return source_->loopCount().value_or(0); }  // 0: for ever

    std::shared_ptr<UIImage> imageForFrameAtIndex(size_t index, double* duration = nullptr);  // null when it can't be decoded
    double durationForFrameAtIndex(size_t index) const;                                       // seconds; always above 0
    void disposeFrameAtIndex(size_t index) { source_->removeCacheAtIndex(index); }

private:
    const Data data_;
    const std::shared_ptr<CGImageSource> source_;
};

}  // namespace dulm
