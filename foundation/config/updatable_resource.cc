#include "foundation/config/updatable_resource.h"

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/json.h"
#include "platform/storage/property_list.h"
#include "platform/system/notification_center.h"
#include "platform/system/system_log.h"

namespace dulm {

void XNUpdatableResource::didMake() {
    loadDefaults();
    NSNotificationCenter::defaultCenter().addObserver(
        this, kXNUpdatableResourceDidUpdateNotification, nullptr, [this](const NSNotification& notification) {
            if (auto updated = std::dynamic_pointer_cast<XNUpdatableResourceDescriptor>(notification.object)) resourceDidUpdate(updated);
        });
}

static std::optional<Dictionary> dictionaryAt(const std::optional<std::string>& path) {
    const Value content = path ? XNUpdatableResource::parseFileAt(*path) : Value();
    auto* dictionary = content.getIf<Dictionary>();
    return dictionary ? std::optional(*dictionary) : std::nullopt;
}

void XNUpdatableResource::loadDefaults() {
    resourceData_ = dictionaryAt(descriptor_->bundleResourcePath()).value_or(Dictionary());
    mergeUpdate();
}

void XNUpdatableResource::mergeUpdate() {
    const auto path = descriptor_->resourcePath();
    if (path == descriptor_->bundleResourcePath()) return;
    if (const auto newer = dictionaryAt(path))
        resourceData_ = deepMergeDictionary(*newer, std::move(resourceData_));
    else
        descriptor_->setLocalResourceVersion(std::nullopt);  // damaged: to be fetched again
}

void XNUpdatableResource::resourceDidUpdate(const std::shared_ptr<XNUpdatableResourceDescriptor>& updated) {
    if (updated->resourceIdentifier != descriptor_->resourceIdentifier) return;
    descriptor_ = updated;
    mergeUpdate();
}

Value XNUpdatableResource::parseFileAt(const std::string& path) {
    const size_t dot = path.rfind('.');
    const std::string extension = dot == std::string::npos ? "" : path.substr(dot + 1);
    if (equalIgnoringAsciiCase(extension, "plist")) return dictionaryFromFile(path);
    if (!equalIgnoringAsciiCase(extension, "json")) return Dictionary();
    const auto data = NSFileManager::defaultManager().read(path);
    const auto text = data ? textFromUtf8(data->view()) : std::nullopt;
    if (!text) return Dictionary();
    const auto value = valueFromJson(*text);
    if (!value) NSLog(format("couldn't parse JSON data %@. Error: %@", utf16Substring(*text, 0, 200), value.error()));
    return value.valueOr({});
}

Dictionary XNUpdatableResource::deepMergeDictionary(const Dictionary& source, Dictionary target) {
    for (auto& [key, value] : source) {
        Value& mine = target[key];
        auto* from = value.getIf<Dictionary>();
        auto* into = mine.getIf<Dictionary>();
        mine = from && into ? Value(deepMergeDictionary(*from, std::move(*into))) : value;
    }
    return target;
}

void BXRUpdatableResource::mergeUpdate() {
    XNUpdatableResource::mergeUpdate();
    onUpdate_(resourceData());
}

}  // namespace dulm
