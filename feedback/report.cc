/*
 * Gathers a feedback report and turns it into the protobuf message that is sent. The constructor
 * takes a snapshot of the bundle, the device, the battery and the recent log; the application then
 * fills in the public fields, attachments and switches. exportProto() builds a new message on each
 * call, with one helper for each part, and applies the switches and policies at that moment. The
 * report itself is left unchanged, so it can be exported again after a switch has been flipped.
 */
#include "feedback/report.h"

#include "messages/feedback/common.proto.h"
#include "messages/feedback/image_data.proto.h"
#include "messages/feedback/math.proto.h"
#include "messages/feedback/mobile_common.proto.h"
#include "messages/feedback/web.proto.h"
#include "platform/base/encoding.h"
#include "platform/base/text.h"
#include "platform/system/bundle.h"
#include "platform/system/phone_user.h"
#include "platform/system/system_log.h"
#include "platform/text/locale.h"

namespace dulm {

constexpr double logSeconds = 300;
// UIDevice gives this level while battery monitoring is off.
constexpr float unknownBatteryLevel = -1;
constexpr const char* decimalDigits = "0123456789";
constexpr size_t shortestAccountNumber = 21;  // no number of 64 bits has as many digits

// Keeps the lines that the process wrote and those of others that mention it, such as the system's
// note that it was killed. An empty name would match every line.
static std::string recentLogLines(const std::string& process, const std::string& bundleIdentifier) {
    std::vector<std::string> kept;
    for (const auto& line : SystemLog::system().lines()) {
        const auto mentions = [&](const std::string& name) { return line.message.find(name) != std::string::npos; };
        // Comparing the start of the sender lets helpers in: "dulm-helper" counts as "dulm".
        const bool isOurs = line.sender.starts_with(process) || mentions(process) || mentions(bundleIdentifier);
        if (isOurs && line.time >= Date::now() - logSeconds)
            kept.push_back(format("[%s] [%s] %s", std::to_string(int64_t(line.time.since1970())), line.sender, line.message));
    }
    return join(kept, "\n");
}

// Cuts at the first digit: "iPad4,1" gives "iPad", and "64bit" leaves nothing and gives "Unknown".
// A name without digits is returned whole.
static std::string categoryOfMachine(const std::string& machine) {
    const std::string letters = machine.substr(0, machine.find_first_of("0123456789"));
    return letters.empty() ? "Unknown" : letters;
}

FKFeedbackReport::FKFeedbackReport() {
    const Value info = NSBundle::mainBundle().infoDictionary();
    bundleIdentifier_ = info["CFBundleIdentifier"].string();
    bundleVersion_ = info["CFBundleVersion"].string();
    executableName_ = info["CFBundleExecutable"].string();

    // Read once, here. Battery monitoring has to be on before the report is made, or the level is
    // unknown and the export leaves the battery out.
    const auto& device = UIDevice::current();
    osVersion_ = device.systemVersion;
    batteryLevel_ = device.batteryLevel();
    batteryState_ = device.batteryState();
    deviceModel_ = device.machine.empty() ? device.model : device.machine;
    deviceCategory_ = device.machine.empty() ? device.model : categoryOfMachine(device.machine);

    // The bundle name steps in for a missing executable name, because an empty process name would
    // let the whole system log through.
    logContents = recentLogLines(executableName_.empty() ? info["CFBundleName"].string() : executableName_, bundleIdentifier_);
    // For the bundle "com.quemba.dulm" this gives
    // "com.quemba.dulm.USER_INITIATED_FEEDBACK_REPORT". The application may replace it before the
    // export.
    categoryTag = format("%@.%@", bundleIdentifier_, "USER_INITIATED_FEEDBACK_REPORT");
}

template <class T>
static void setOrRemove(std::map<std::string, T>& entries, const std::string& key, const std::optional<T>& value) {
    if (value)
        entries[key] = *value;
    else
        entries.erase(key);
}

void FKFeedbackReport::setProductSpecificValue(const std::optional<std::string>& value, const std::string& key) {
    setOrRemove(productSpecificData_, key, value);
}

void FKFeedbackReport::setProductSpecificBinaryData(const std::optional<Data>& data, const std::string& key,
                                                    const std::optional<std::string>& mimeType) {
    setOrRemove(productSpecificBinaryData_, key, data);
    // The type follows its data. New data without a type erases the old one, so an attachment
    // cannot inherit the type of the one it replaced, and removing the data removes the type too.
    setOrRemove(productSpecificBinaryDataMimeTypes_, key, data ? mimeType : std::nullopt);
}

// Export

template <class Entries>
static Entries allowedBy(const FKFeedbackReport::ExportPolicy& policy, Entries entries) {
    // Works on a copy, as entries is passed by value, so the report keeps what the policy holds
    // back. A policy for a key that isn't there has no effect.
    for (const auto& [key, mayLeave] : policy)
        if (!mayLeave) entries.erase(key);
    return entries;
}

FKFeedbackReport::Values FKFeedbackReport::exportProductSpecificData() const {
    return allowedBy(productSpecificDataExportPolicy, productSpecificData_);
}

FKFeedbackReport::Attachments FKFeedbackReport::exportProductSpecificBinaryData() const {
    return allowedBy(productSpecificBinaryDataExportPolicy, productSpecificBinaryData_);
}

// Each helper writes to its own part of the message, so their order doesn't matter. A part that a
// helper never asks for stays absent from the message.
std::shared_ptr<UFMMobileBugReport> FKFeedbackReport::exportProto() const {
    auto message = make<UFMMobileBugReport>();
    message->setOsType(UFMMobileBugReport_OsType::Ios);
    exportCommonData(*message);
    exportSystemData(*message);
    exportPackageAndBuildData(*message);
    exportUserInitiatedData(*message);
    exportBatteryData(*message);
    return message;
}

void FKFeedbackReport::exportCommonData(UFMMobileBugReport& message) const {
    const auto common = make<UFMCommonData>();
    if (userDescription) common->setDescription_p(*userDescription);
    if (const auto languages = NSLocale::preferredLanguages(); !languages.empty()) common->setUiLanguage(languages.front());
    // Goes through the export and not the member, or the policy would be bypassed.
    for (const auto& [key, value] : exportProductSpecificData()) {
        const auto entry = make<UFMProductSpecificData>();
        entry->setKey(key);
        entry->setValue(value);
        common->productSpecificDataArray().add(entry);
    }
    // Having an address is not enough; the switch for account information must be on as well.
    if (userEmail && shouldIncludeAccountInformation) common->setUserEmail(*userEmail);
    message.setCommonData(common);
}

/// A log is cut at a number of bytes, and one half character would make the whole report unreadable.
static std::string mendedText(const std::string& text) { return isValidUtf8(text) ? text : utf8FromUtf16(utf16FromUtf8(text)); }

/// No other numbers are that long. A log may also name who had the phone before.
static std::string withoutAccountNumbers(const std::string& log, const std::string& except) {
    std::string text;
    // Each round copies the text before the next run of digits, then the run or its replacement.
    // In "a 12 b" the first round finds the digits from 2 to 4 and adds "a 12"; the second finds
    // none, so both ends are clipped to the size, 6, and it adds " b" and ends the loop.
    for (size_t at = 0; at < log.size();) {
        const size_t begin = std::min(log.find_first_of(decimalDigits, at), log.size());
        const size_t end = std::min(log.find_first_not_of(decimalDigits, begin), log.size());
        const std::string number = log.substr(begin, end - begin);
        // The sender's number has to match the entire run. A timestamp of ten digits is too short
        // to be replaced.
        text += log.substr(at, begin - at) + (number.size() < shortestAccountNumber || number == except ? number : "(an account)");
        at = end;
    }
    return text;
}

void FKFeedbackReport::exportSystemData(UFMMobileBugReport& message) const {
    const auto system = message.mobileData()->systemData();
    // The fraction of a second is cut before multiplying: 1,400,000,000.9 becomes
    // 1,400,000,000,000 milliseconds.
    system->setTimestamp(uint64_t(int64_t(timestamp.since1970())) * 1000);
    // Without account information this is empty. No run of digits that is long enough equals it,
    // so the sender's own number is replaced like the others.
    const std::string sender = shouldIncludeAccountInformation ? PhoneUser::current().id().value_or("") : "";
    // Stray bytes become U+FFFD on the way through UTF-16, since a protobuf string has to be valid
    // UTF-8.
    if (logContents && shouldIncludeSystemData()) system->setSystemLog(withoutAccountNumbers(mendedText(*logContents), sender));
}

void FKFeedbackReport::exportPackageAndBuildData(UFMMobileBugReport& message) const {
    const auto package = message.mobileData()->packageData();
    package->setPackageName(bundleIdentifier_);
    package->setProcessName(executableName_);
    package->setPackageVersionName(bundleVersion_);
    package->setInstallerPackageName("");

    const auto build = message.mobileData()->buildData();
    // The device is the category, such as "iPad", while product and model both get the full name,
    // such as "iPad4,1".
    build->setDevice(deviceCategory_);
    build->setProduct(deviceModel_);
    build->setRelease_p(osVersion_);
    // An empty string that is set still takes its place in the message, as a tag and a zero
    // length; the test of the bytes counts on that.
    build->setBuildId("");
    build->setBuildType("");
    build->setModel(deviceModel_);
}

static void exportScreenshot(const UIImage& screenshot, UFMUserInitiatedFeedbackData& feedback) {
    const auto png = screenshot.pngRepresentation();
    // Returns before feedback.screenshot() is called, so that no empty image gets into the
    // message.
    if (!png) return;
    const auto image = feedback.screenshot();
    image->setMimeType("image/png");
    // The content is base64 text and not the PNG itself, so a reader has to decode it first.
    image->setContent(Data(base64FromBytes(png->view())));
    // The size is in points: a bitmap of 8 by 4 pixels at scale 2 is given as 4 by 2.
    image->imageDimension()->setWidth(float(screenshot.size().width));
    image->imageDimension()->setHeight(float(screenshot.size().height));
}

void FKFeedbackReport::exportUserInitiatedData(UFMMobileBugReport& message) const {
    const auto feedback = message.mobileData()->userInitiatedFeedbackData();
    feedback->setCategoryTag(categoryTag);
    if (screenshot && shouldIncludeScreenshot) exportScreenshot(*screenshot, *feedback);
    for (const auto& [name, data] : exportProductSpecificBinaryData()) {
        const auto attachment = make<UFMProductSpecificBinaryData>();
        attachment->setName(name);
        attachment->setData_p(data);
        // The type is optional, and at() would throw for an attachment that has none.
        if (productSpecificBinaryDataMimeTypes_.contains(name)) attachment->setMimeType(productSpecificBinaryDataMimeTypes_.at(name));
        feedback->productSpecificBinaryDataArray().add(attachment);
    }
}

void FKFeedbackReport::exportBatteryData(UFMMobileBugReport& message) const {
    // Leaves before batteryData() is asked for, so the message has no battery part at all. A level
    // of 0 is a real one and is sent.
    if (batteryLevel_ == unknownBatteryLevel || !shouldIncludeSystemData()) return;
    const auto battery = message.mobileData()->batteryData();
    battery->setBatteryLevel(batteryLevel_);
    battery->setBatteryState(UFMBatteryData_BatteryState(batteryState_));  // they are numbered alike
    // Nothing here measures usage, so these go out as zeros and empty strings.
    battery->setUsagePercent(0);
    battery->setDurationMicros(0);
    battery->setUsageDetails("");
    battery->setCheckinDetails("");
}

}  // namespace dulm
