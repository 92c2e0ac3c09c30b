#pragma once
#include "platform/base/result.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/property_list.h"
#include "platform/system/bundle.h"
#include "platform/storage/file_manager.h"

namespace dulm {

/// Gives the running process resources of its own, made by the test, instead of the program's.
struct ConfigFolder {
    ConfigFolder() : path(NSFileManager::defaultManager().temporaryFolder() + "/resources") { NSBundle::mainBundle().resourcePath = path; }

    /// `add("Flags.plist", {{"isWqtEnabled", false}})`
    void add(const std::string& name, const Dictionary& content, const std::string& folder = "qv-config") const {
        write(folder + "/" + name, *propertyListFromValue(content));
    }
    void write(const std::string& name, const Data& data) const {
        const std::string file = path + "/" + name;
        if (!NSFileManager::defaultManager().makeFolder(parentOfPath(file)) ||
            !NSFileManager::defaultManager().write(data, file))
            fail("can't write " + file);
    }
    const std::string path;
};

}  // namespace dulm
