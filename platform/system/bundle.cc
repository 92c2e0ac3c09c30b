#include "platform/system/bundle.h"

#include <filesystem>
#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "platform/system/process_info.h"

namespace dulm {

NSBundle::NSBundle() {
    std::error_code none;
    resourcePath = (std::filesystem::read_symlink("/proc/self/exe", none).parent_path().parent_path() / "resources").string();
}

std::optional<std::string> NSBundle::pathForResource(const std::string& name, const std::string& type, const std::string& folder) const {
    std::filesystem::path relative = folder;
    relative /= type.empty() ? name : name + "." + type;
    if (relative.is_absolute()) return std::nullopt;
    for (auto& part : relative)
        if (part == "..") return std::nullopt;
    const std::filesystem::path path = std::filesystem::path(resourcePath) / relative;
    std::error_code none;
    if (!std::filesystem::exists(path, none)) return std::nullopt;
    return path.string();
}

Dictionary NSBundle::infoDictionary() const {
    Dictionary info{
        {"CFBundleIdentifier", bundleIdentifier}, {"CFBundleVersion", bundleVersion}, {"CFBundleShortVersionString", shortVersion},
        {"CFBundleExecutable", processName()},    {"CFBundleName", bundleName},       {"CFBundleDisplayName", bundleName}};
    const auto path = pathForResource("Info", "plist");
    const Data file = path ? NSFileManager::defaultManager().read(*path).valueOr({}) : Data();
    info.merge(dictionaryFromPropertyList(file).valueOr({}));
    return info;
}

}  // namespace dulm
