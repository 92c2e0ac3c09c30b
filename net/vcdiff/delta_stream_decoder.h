#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

namespace net::vcdiff {

/// Where decoded bytes go.
class DeltaOutput {
public:
    virtual ~DeltaOutput() = default;
    virtual void Append(std::span<const uint8_t> bytes) = 0;
    /// About this many more bytes will follow.
    virtual void ReserveExtra(size_t) {}
};

class OutputString : public DeltaOutput {
public:
    explicit OutputString(std::string& text) : text_(text) {}
    void Append(std::span<const uint8_t> bytes) override { text_.append(reinterpret_cast<const char*>(bytes.data()), bytes.size()); }
    void ReserveExtra(size_t size) override { text_.reserve(text_.size() + size); }

private:
    std::string& text_;
};

/// Rebuilds a text from a dictionary and a delta (RFC 3284, or its extended version 'S') that comes in pieces of any
/// size. Text and windows have at most 64 MiB. Why a delta is refused stands in the log. Used by one thread at a time.
///
///     DeltaStreamDecoder decoder;
///     decoder.StartDecoding(dictionary);
///     while (… piece …) if (!decoder.DecodePiece(piece, output)) return false;
///     return decoder.FinishDecoding();
class DeltaStreamDecoder {
public:
    DeltaStreamDecoder();
    ~DeltaStreamDecoder();

    /// The dictionary is borrowed until decoding ends.
    void StartDecoding(std::span<const uint8_t> dictionary);

    /// Appends all bytes that the piece makes known. False: the delta is bad; what was appended stays there, and
    /// the decoder waits for StartDecoding().
    bool DecodePiece(std::span<const uint8_t> piece, DeltaOutput& output);

    /// Ends decoding. False when the delta was not complete.
    bool FinishDecoding();

    /// Whether windows may copy from the text of earlier ones: they may unless this says no before decoding starts.
    /// Without, no more than one window is held in memory.
    void SetAllowVcdTarget(bool allow);

private:
    std::unique_ptr<class DeltaStreamDecoderImpl> impl_;
};

}  // namespace net::vcdiff
