#pragma once
#include "foundation/data/compression.h"

/// The foundation's compression, with a line in the system log when it fails.
namespace dulm::DZWCompressionUtil {

std::optional<Data> dzw_dataByCompressing(const Data& data, CompressionFormat format, int level = usualCompressionLevel);
std::optional<Data> dzw_dataByInflating(const Data& data, bool isRawData = false);

}  // namespace dulm::DZWCompressionUtil
