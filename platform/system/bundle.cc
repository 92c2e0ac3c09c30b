/*
 * Finds resource files and puts together what the program declares about itself. Lookups go
 * through pathForResource; propertyList reads the file found there, infoDictionary builds on that,
 * and urlSchemes picks from the result.
 */
#include "platform/system/bundle.h"

#include <filesystem>
#include "platform/storage/property_list.h"
#include "platform/system/added_resources.h"
#include "platform/system/process_info.h"

namespace dulm {

NSBundle::NSBundle() {
    shared<AddedResources>();  // made first, so that it is still there when the last resources are looked for
    std::error_code none;
    // A program at /app/bin/dulm gets /app/resources. If the link can't be read, the path is just
    // "resources", relative to the working directory.
    resourcePath = (std::filesystem::read_symlink("/proc/self/exe", none).parent_path().parent_path() / "resources").string();
}

std::optional<std::string> NSBundle::pathForResource(const std::string& name, const std::string& type, const std::string& folder) const {
    std::filesystem::path relative = folder;
    relative /= type.empty() ? name : name + "." + type;
    // Checked after joining, because an absolute name replaces the folder before it.
    if (relative.is_absolute()) return std::nullopt;
    for (auto& part : relative)
        if (part == "..") return std::nullopt;
    // The program's own resources win over added ones of the same name. An empty folder is
    // skipped, or the name would be looked up in the working directory.
    for (const std::filesystem::path folder : {resourcePath, shared<AddedResources>().path}) {
        std::error_code none;
        if (!folder.empty() && std::filesystem::exists(folder / relative, none)) return (folder / relative).string();
    }
    return std::nullopt;
}

Dictionary NSBundle::infoDictionary() const {
    Dictionary info{
        {"CFBundleIdentifier", bundleIdentifier}, {"CFBundleVersion", bundleVersion}, {"CFBundleShortVersionString", shortVersion},
        {"CFBundleExecutable", processName()},    {"CFBundleName", bundleName},       {"CFBundleDisplayName", bundleName}};
    // Merges a copy, so `declarations` stays whole for the next call.
    info.merge(Dictionary(declarations));
    info.merge(propertyList("Info"));
    return info;
}

// Entries without a list of schemes are passed over, and a scheme declared twice appears once.
std::set<std::string> NSBundle::urlSchemes() const {
    std::set<std::string> schemes;
    const Value types = objectForInfoDictionaryKey("CFBundleURLTypes");
    if (!types.getIf<Array>()) return schemes;
    for (auto& type : *types.getIf<Array>())
        if (auto* all = type["CFBundleURLSchemes"].getIf<Array>())
            for (auto& scheme : *all) schemes.insert(scheme.string());
    return schemes;
}

Dictionary NSBundle::propertyList(const std::string& name) const {
    const auto path = pathForResource(name, "plist");
    return path ? dictionaryFromFile(*path).value_or(Dictionary()) : Dictionary();
}

}  // namespace dulm
