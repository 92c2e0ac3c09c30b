#pragma once
#include <span>
#include <string>

namespace dulm {

/// Cuts bytes that come in pieces of any length into frames of one size. What is left over waits for the next piece. One thread at a time.
class PNTDataPacketizer {
public:
    explicit PNTDataPacketizer(size_t frameSize) : frameSize_(frameSize) {}

    /// The handler is given frame after frame; once it says false, the rest of the piece is dropped.
    template <class Handler>
    void processData(std::string_view data, Handler handler) {
        if (!residue_.empty()) {
            const size_t missing = frameSize_ - residue_.size();
            residue_ += data.substr(0, missing);
            data.remove_prefix(std::min(missing, data.size()));
            if (residue_.size() < frameSize_) return;
            const std::string frame = std::exchange(residue_, {});
            if (!handler(std::string_view(frame))) return;
        }
        for (; data.size() >= frameSize_; data.remove_prefix(frameSize_))
            if (!handler(data.substr(0, frameSize_))) return;
        residue_ = data;
    }
    void reset() { residue_.clear(); }

private:
    const size_t frameSize_;
    std::string residue_;
};

}  // namespace dulm
