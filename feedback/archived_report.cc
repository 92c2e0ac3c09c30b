/*
 * Stores a report as its 16-byte header followed by the message, and reads it back by the length
 * that the file itself states.
 */
#include "feedback/archived_report.h"

#include <bit>
#include <cstring>

namespace dulm {

static_assert(std::endian::native == std::endian::little && sizeof(FKArchivedFeedbackReportMetadata) == 16);

Data FKArchivedFeedbackReport::fileContents() const { return Data(Data(&metadata, sizeof metadata).string().append(reportData.view())); }

bool FKArchivedFeedbackReport::readFileContents(const Data& file) {
    uint32_t length = 0;
    if (file.size() < sizeof length) return false;
    std::memcpy(&length, file.bytes(), sizeof length);
    if (length < sizeof length || length > file.size()) return false;

    std::array<uint8_t, sizeof metadata> header{};
    // A shorter header leaves the later fields zero; of a longer one, say 24 bytes, only 16 are
    // kept and the message begins at 24.
    std::memcpy(header.data(), file.bytes(), std::min<size_t>(length, header.size()));
    metadata = std::bit_cast<FKArchivedFeedbackReportMetadata>(header);
    reportData = file.subdata(length);
    return true;
}

}  // namespace dulm
