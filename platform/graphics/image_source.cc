/*
 * Hands out the pictures of one file by index. The constructor settles the count and the delays,
 * which do not change afterwards and are read without the lock; the cache and the forward-only GIF
 * reader are shared by later calls and used under it.
 */
#include "platform/graphics/image_source.h"

#include "platform/graphics/codecs.h"

namespace dulm {

CGImageSource::CGImageSource(Data data) : data_(std::move(data)) {
    if (isGIF()) {
        GifReader::Contents contents = GifReader::contentsOf(data_);
        delays_ = std::move(contents.delays);
        loopCount_ = contents.loopCount;
    } else if (const auto image = UIImage::imageWithData(data_)) {
        // One empty delay makes count() 1; undecodable bytes leave it at 0.
        delays_.resize(1);
        cache_[0] = *image;
    }
}

// Defined here because the unique_ptr needs the complete GifReader to delete it.
CGImageSource::~CGImageSource() = default;

std::optional<double> CGImageSource::delayAtIndex(size_t index) const { return index < count() ? delays_[index] : std::nullopt; }

Result<std::shared_ptr<UIImage>> CGImageSource::imageAtIndex(size_t index, bool shouldCache) {
    if (index >= count()) return imageError("it has no such frame");
    std::lock_guard guard(lock_);
    if (const auto kept = cache_.find(index); kept != cache_.end()) return kept->second;
    auto image = isGIF() ? decodeFrame(index) : UIImage::imageWithData(data_);
    // A small file may hold thousands of large frames.
    if (image && shouldCache && (cache_.size() + 1) * (*image)->bitmap()->pixels.size() <= Bitmap::mostPixels) cache_[index] = *image;
    return image;
}

Result<std::shared_ptr<UIImage>> CGImageSource::decodeFrame(size_t index) {
    // After frame 3, frame 4 takes one step, but frame 1 means starting over.
    if (!reader_ || index < nextIndex_) {
        reader_ = std::make_unique<GifReader>(data_);
        nextIndex_ = 0;
    }
    for (;;) {
        auto frame = reader_->next();
        if (!frame) {
            reader_ = nullptr;
            return frame.error();
        }
        // Earlier frames are decoded and dropped, since later ones are painted upon them.
        if (nextIndex_++ == index) return make<UIImage>(std::make_shared<const Bitmap>(std::move(*frame)));
    }
}

void CGImageSource::removeCacheAtIndex(size_t index) {
    std::lock_guard guard(lock_);
    cache_.erase(index);
}

}  // namespace dulm
