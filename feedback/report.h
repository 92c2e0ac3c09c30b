#pragma once
#include <map>
#include <optional>

#include "platform/graphics/image.h"
#include "platform/system/device.h"

namespace dulm {

class UFMMobileBugReport;

/// One report: what the user wrote, what the application attaches, and what it finds out about the phone when it is made. The switches
/// and the policies decide what leaves the phone; they never change what the report holds. Lives on the main thread.
class FKFeedbackReport : public NSObject {
public:
    using Values = std::map<std::string, std::string>;
    using Attachments = std::map<std::string, Data>;
    using ExportPolicy = std::map<std::string, bool>;  // false keeps a key on the phone; one that isn't named may leave

    FKFeedbackReport();

    std::optional<std::string> userDescription;
    std::optional<std::string> userEmail;
    std::optional<std::string> logContents;  // at first the application's lines of the system log, of the last five minutes
    std::shared_ptr<UIImage> screenshot;
    Date timestamp = Date::now();
    std::string categoryTag;
    std::map<int64_t, bool> productSpecificOptionStates;  // by element id; for the application, never exported

    const std::string& bundleVersion() const { return bundleVersion_; }
    const std::string& osVersion() const { return osVersion_; }
    const std::string& deviceModel() const { return deviceModel_; }

    // No value removes the key.
    void setProductSpecificValue(const std::optional<std::string>& value, const std::string& key);
    void setProductSpecificBinaryData(const std::optional<Data>& data, const std::string& key,
                                      const std::optional<std::string>& mimeType = std::nullopt);
    const Values& productSpecificData() const { return productSpecificData_; }
    const Attachments& productSpecificBinaryData() const { return productSpecificBinaryData_; }

    bool shouldIncludeAccountInformation = false;
    bool shouldIncludeScreenshot = false;
    bool systemDataDisabled = false;  // the application's veto, whatever the user says
    bool shouldIncludeSystemData() const { return shouldIncludeSystemData_ && !systemDataDisabled; }  // the log and the battery
    void setShouldIncludeSystemData(bool include) { shouldIncludeSystemData_ = include; }
    ExportPolicy productSpecificDataExportPolicy;
    ExportPolicy productSpecificBinaryDataExportPolicy;

    // What leaves the phone.
    Values exportProductSpecificData() const;
    Attachments exportProductSpecificBinaryData() const;
    std::shared_ptr<UFMMobileBugReport> exportProto() const;

private:
    void exportCommonData(UFMMobileBugReport& message) const;
    void exportSystemData(UFMMobileBugReport& message) const;
    void exportPackageAndBuildData(UFMMobileBugReport& message) const;
    void exportUserInitiatedData(UFMMobileBugReport& message) const;
    void exportBatteryData(UFMMobileBugReport& message) const;

    std::string bundleIdentifier_, bundleVersion_, executableName_;
    std::string osVersion_, deviceModel_, deviceCategory_;
    float batteryLevel_;
    UIDeviceBatteryState batteryState_;
    Values productSpecificData_;
    Attachments productSpecificBinaryData_;
    std::map<std::string, std::string> productSpecificBinaryDataMimeTypes_;
    bool shouldIncludeSystemData_ = false;
};

}  // namespace dulm
