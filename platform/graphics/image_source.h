#pragma once
#include <map>

#include "platform/dispatch/lock.h"
#include "platform/graphics/image.h"

namespace dulm {

class GifReader;

/// The pictures in a file, decoded one at a time when they are asked for: a GIF may have many, the other kinds have one.
/// Any thread may ask.
class CGImageSource : public NSObject {
public:
    explicit CGImageSource(Data data);
    ~CGImageSource() override;

    bool isGIF() const { return data_.view().starts_with("GIF"); }
    size_t count() const { return delays_.size(); }                   // 0: the bytes are no picture
    std::optional<uint64_t> loopCount() const { return loopCount_; }  // as the file says it; 0: for ever
    std::optional<double> delayAtIndex(size_t index) const;           // seconds, as the file says them

    /// As it shows at that moment of the film. Quickest when they are asked for in their order.
    Result<std::shared_ptr<UIImage>> imageAtIndex(size_t index, bool shouldCache = true);
    void removeCacheAtIndex(size_t index);

private:
    Result<std::shared_ptr<UIImage>> decodeFrame(size_t index);

    const Data data_;
    std::vector<std::optional<double>> delays_;
    std::optional<uint64_t> loopCount_;
    Lock lock_;
    std::map<size_t, std::shared_ptr<UIImage>> cache_;
    std::unique_ptr<GifReader> reader_;
    size_t nextIndex_ = 0;  // of the reader
};

}  // namespace dulm
