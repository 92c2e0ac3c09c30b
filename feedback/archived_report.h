#pragma once
#include <optional>

#include "platform/base/data.h"
#include "platform/base/object.h"

namespace dulm {

/// What an archive file begins with, in little-endian order.
struct FKArchivedFeedbackReportMetadata {
    uint32_t length = 0;  // of the header: the message begins there
    uint32_t version = 0;
    int64_t timestamp = 0;  // seconds since 1970, when it was archived
};

/// A report as it waits on the disk: a header and the bytes of its message.
class FKArchivedFeedbackReport : public NSObject {
public:
    std::string userID;               // whose phone it was
    std::optional<std::string> path;  // none for a report that couldn't be archived
    bool isRefused = false;           // such a one, by the service: it waits for the next try
    FKArchivedFeedbackReportMetadata metadata;
    Data reportData;
    int64_t timestamp() const { return metadata.timestamp; }

    Data fileContents() const;
    /// Takes header and message from a file of any version. False when the header's length can't be right.
    bool readFileContents(const Data& file);
};

}  // namespace dulm
