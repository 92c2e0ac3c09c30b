#pragma once
#include "platform/base/data.h"

namespace dulm {

/// What the watch's microphone has heard, as 16-bit samples with the low byte first. The watch sends SBC (Bluetooth's sub-band codec) in a
/// form of its own: frames of 100 bytes without header, each with 32 blocks of 8 sub-bands, so 256 samples. Bytes behind the last whole
/// frame are dropped, and nothing is remembered from one call to the next. May be called on any thread.
Data uncompressData(const Data& frames);

}  // namespace dulm
