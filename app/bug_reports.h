#pragma once
#include "watch_link/data/data_service.h"
#include "watch_link/data/path.h"

namespace dulm {

/// The watch can't send reports itself: it writes them, and screenshots, as data items. This takes the files out of such an item, removes
/// it, and opens the feedback form with them. Main thread.
struct BugReportUtil {
    static void handleBugReportDataItemRecord(const BXRDataItemRecord& record, const BXRPath& path);
};

/// The application's ear for data items: of the watch's, only bug reports concern it.
class BXEQuembaDataServiceListener : public NSObject, public BXRDataItemListener {
public:
    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override;
};

}  // namespace dulm
