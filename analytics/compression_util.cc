/*
 * Passes data to the foundation's compression and writes a log line according to where the trouble
 * arose: at the start, within the stream, or in input left unread. The result goes back unchanged
 * in each case, so callers have to look at the optional and not at the log.
 */
#include "analytics/compression_util.h"

#include "platform/base/format.h"
#include "platform/system/system_log.h"

namespace dulm::DZWCompressionUtil {

std::optional<Data> dzw_dataByCompressing(const Data& data, CompressionFormat asWhat, int level) {
    CompressionTrouble trouble;
    auto result = bvk_dataByCompressing(data, level, asWhat, trouble);
    if (trouble.kind == trouble.AtStart) NSLog(format("Failed to init for deflate w/ level %d, error %d", level, trouble.code));
    if (trouble.kind == trouble.InStream) NSLog(format("Error trying to deflate some of the payload, error %d", trouble.code));
    if (trouble.kind == trouble.InputLeftOver) NSLog(format("finished deflate w/o using all input, %u bytes left", trouble.bytesLeft));
    return result;
}

std::optional<Data> dzw_dataByInflating(const Data& data, bool isRawData) {
    CompressionTrouble trouble;
    // Raw deflate data has no header to recognise it by, so the caller must say so; otherwise zlib
    // or gzip is expected.
    auto result = bvk_dataByInflating(data, isRawData ? CompressionFormat::Raw : CompressionFormat::ZlibOrGzip, trouble);
    if (trouble.kind == trouble.AtStart) NSLog(format("Failed to init for inflate, error %d", trouble.code));
    if (trouble.kind == trouble.InStream)
        NSLog(format("Error trying to inflate some of the payload, error %d: %s", trouble.code, trouble.message));
    if (trouble.kind == trouble.InputLeftOver) NSLog(format("tfinished inflate w/o using all input, %u bytes left", trouble.bytesLeft));
    return result;
}

}  // namespace dulm::DZWCompressionUtil
