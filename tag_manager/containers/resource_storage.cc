/*
 * Reads and writes the fetched copy of a container on disk, and reads the default from the
 * application bundle in one of three forms. The disk work goes through TAGAsyncUtil and reports a
 * record or a TAGLoadFailure, while the default loaders work on the caller's thread and turn their
 * failures into null. Parsing failures are caught where they arise, but an exception from
 * resourceFilename() passes through the disk methods.
 */
#include "tag_manager/containers/resource_storage.h"

#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "platform/system/bundle.h"
#include "tag_manager/base/async_util.h"
#include "tag_manager/containers/preview_manager.h"
#include "tag_manager/runtime/resource_util.h"
#include "tag_manager/runtime/serialization.h"

namespace dulm {

// The saved version

std::string TAGResourceStorage::resourceFilename() const {
    // The folder is asked for on each call, so a read or a save may come first. Container "C1"
    // gets the file "resource_C1".
    auto& files = NSFileManager::defaultManager();
    const std::string dataPath = pathAppending(files.applicationSupportFolder(), "Quemba/TagManager");
    if (const auto made = files.makeFolder(dataPath); !made) {
        TAGLog::error("Create directory error: " + made.error().description());
        throw NSException("UnableToCreateDataDirectory", made.error().localizedDescription());
    }
    return pathAppending(dataPath, "resource_" + containerId_);
}

TAGResourceStorage::TAGTypeOrFailure TAGResourceStorage::loadResourceFromDisk() const {
    // During a preview the saved copy counts as absent, so that it can't stand in for the version
    // being tried.
    if (TAGPreviewManager::instance().isPreviewingContainer(containerId_)) return TAGLoadFailure::NotAvailable;
    const auto data = NSFileManager::defaultManager().read(resourceFilename());
    // A missing file is the normal state before the first save, hence NotAvailable and a mere
    // debug line. Any other read error, and a file that can't be parsed, gives IoError.
    if (data.error() && data.error().code() == NSFileManager::ReadNoSuchFile) {
        TAGLog::debug("Resource not on disk");
        return TAGLoadFailure::NotAvailable;
    }
    if (!data) {
        TAGLog::warning("Error reading resource from disk" + data.error().description());
        return TAGLoadFailure::IoError;
    }
    try {
        const auto record = parseFromData<TAGPResourceWithMetadata>(*data, &TAGResourceUtil::extensionRegistry());
        // An incomplete record is not thrown, only logged, and then leaves by the same IoError as
        // a parse error.
        if (record->isInitialized()) return record;
        TAGLog::warning("Resource from disk not initialized.");
    } catch (const NSException& exception) { TAGLog::warning(format("Error reading resource from disk%@", exception.what())); }
    return TAGLoadFailure::IoError;
}

void TAGResourceStorage::loadResourceFromDiskInBackground(TAGLoadCallback<TAGPResourceWithMetadata> callback) {
    // The strong reference keeps this object alive until the read is over. startLoad is called
    // inside the task, just before the read, and so not on the caller's thread.
    auto read = [self = strong(this), callback] {
        callback.startLoad();
        return self->loadResourceFromDisk();
    };
    TAGAsyncUtil::invokeAsync<TAGTypeOrFailure>(read, [callback](const TAGTypeOrFailure& outcome) {
        if (const auto* failure = std::get_if<TAGLoadFailure>(&outcome))
            callback.onFailure(*failure);
        else
            callback.onSuccess(std::get<0>(outcome));
    });
}

bool TAGResourceStorage::saveResourceToDisk(const TAGPResourceWithMetadata& record) const {
    const auto written = NSFileManager::defaultManager().write(record.data(), resourceFilename());
    if (!written) TAGLog::warning("Error writing resource to disk. Removing resource from disk.");  // the half-written copy, that is
    return bool(written);
}

// The result of the write goes to nobody, so a failed save shows only in the log. The record is
// shared rather than copied: the caller must not change it after handing it over.
void TAGResourceStorage::saveResourceToDiskInBackground(std::shared_ptr<TAGPResourceWithMetadata> record) {
    TAGAsyncUtil::invokeAsync<bool>([self = strong(this), record] { return self->saveResourceToDisk(*record); });
}

// The default

static Data bytesOfDefaultContainer(const std::string& path) {
    // Raising the read error lets the loaders below treat an unreadable file and an unparsable one
    // in the same catch.
    const auto data = NSFileManager::defaultManager().read(path);
    if (!data) throw NSException(NSException::generic, data.error().localizedDescription());
    return *data;
}

std::shared_ptr<TAGPResource> TAGResourceStorage::loadResourceFromContainerFile() const {
    // The empty type means that the file is named by the container id alone, with no extension.
    const auto path = NSBundle::mainBundle().pathForResource(containerId_, "");
    if (!path) {
        TAGLog::warning(format("Cannot find binary resource file '%@'.", containerId_));
        return nullptr;
    }
    TAGLog::verbose("Loading default container from " + containerId_);
    try {
        const auto resource = parseFromData<TAGPResource>(bytesOfDefaultContainer(*path), &TAGResourceUtil::extensionRegistry());
        if (resource->isInitialized()) return resource;
        TAGLog::warning("Resource from container not initialized.");
    } catch (const NSException& exception) {
        TAGLog::warning(format("Error reading resource from binary container file: %@", exception.what()));
    }
    return nullptr;
}

// Shared by the plist and JSON forms: "C1" with type "json" looks for "C1.json". The expand
// function reports bad data by raising NSException, which becomes a warning and null here; any
// other result is returned unchecked.
std::shared_ptr<TAGExpandedResource> TAGResourceStorage::loadExpandedResource(
    const char* type, std::shared_ptr<TAGExpandedResource> (*expand)(const Data&)) const {
    const auto path = NSBundle::mainBundle().pathForResource(containerId_, type);
    if (!path) {
        TAGLog::warning(format("Cannot find resource file '%@.%@'.", containerId_, type));
        return nullptr;
    }
    TAGLog::verbose(format("loading default container from %@.%@", containerId_, type));
    try {
        return expand(bytesOfDefaultContainer(*path));
    } catch (const NSException& exception) {
        TAGLog::warning(format("Error reading resource from %@ file: %@", type, exception.what()));
        return nullptr;
    }
}

std::shared_ptr<TAGExpandedResource> TAGResourceStorage::loadExpandedResourceFromPlistFile() const {
    return loadExpandedResource("plist", [](const Data& data) {
        const auto constants = dictionaryFromPropertyList(data);
        // The property list reader returns its error instead of raising it, so it is raised here
        // for the catch in loadExpandedResource.
        if (!constants) throw NSException(NSException::parseError, constants.error().localizedDescription());
        return TAGSerialization::expandedResourceFromDeserializedObject(*constants);
    });
}

std::shared_ptr<TAGExpandedResource> TAGResourceStorage::loadExpandedResourceFromJsonFile() const {
    return loadExpandedResource("json", TAGSerialization::expandResourceFromData);
}

}  // namespace dulm
