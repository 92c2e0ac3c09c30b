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

// The same for whoever wants to tell what went wrong.

/// What the window bits mean to zlib besides the size of the window.
enum class CompressionFormat : int { Zlib = 15, Gzip = 31, Raw = -15, ZlibOrGzip = 47 };
struct CompressionTrouble {
    enum Kind { None, AtStart, InStream, InputLeftOver } kind = None;
    int code = 0;  // zlib's, like the message
    std::string message;
    unsigned bytesLeft = 0;
};
std::optional<Data> bvk_dataByCompressing(const Data& data, int level, CompressionFormat format, CompressionTrouble& trouble);
std::optional<Data> bvk_dataByInflating(const Data& data, CompressionFormat format, CompressionTrouble& trouble);

}  // namespace dulm
