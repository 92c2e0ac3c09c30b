#pragma once
#include "app/screens/settings/abstract_settings.h"
#include "app/screens/settings/rows.h"
#include "platform/url/url.h"

namespace dulm {

/// One run of the application whose requests were recorded, known by its folder.
class JEUHTTPLogSession : public JEUSettingsDetailObject {
public:
    explicit JEUHTTPLogSession(const std::string& directory);
    static std::optional<Date> dateFromDirectoryName(const std::string& directory);

    const std::string directory;
    const std::optional<Date> date;  // its start; none when the name doesn't tell
    NSURL summaryURL() const;
};

/// For developers: switches the recording of requests on and off, and shows what was recorded. Main thread.
class JEUHTTPLogsViewController : public JEUAbstractSettingsViewController {
public:
    explicit JEUHTTPLogsViewController(const Dictionary&) { setTitle("HTTP Logs"); }
    TableViewModel::List list() override;
};

}  // namespace dulm
