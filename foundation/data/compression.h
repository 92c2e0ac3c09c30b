#pragma once
#include <optional>

#include "platform/base/data.h"

namespace dulm {

// Compressed bodies. None of these knows empty data: it is an error, like any other that they can't read or write, and
// gives nothing. A level is 1 (fast) to 9 (small); what lies outside is moved there.

constexpr int usualCompressionLevel = -1;

std::optional<Data> bvk_dataByGzippingData(const Data& data, int compressionLevel = usualCompressionLevel);
std::optional<Data> bvk_dataByDeflatingData(const Data& data, int compressionLevel = usualCompressionLevel);  // with zlib's header
std::optional<Data> bvk_dataByRawDeflatingData(const Data& data, int compressionLevel = usualCompressionLevel);

/// Reads both gzip and zlib, as the header says. The data must end with the compressed stream.
std::optional<Data> bvk_dataByInflatingData(const Data& data);
std::optional<Data> bvk_dataByRawInflatingData(const Data& data);

}  // namespace dulm
