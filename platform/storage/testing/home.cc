/*
 * Creates a uniquely named folder, makes it the home of the file manager and deletes it at the
 * end, ignoring errors.
 */
#include "platform/storage/testing/home.h"

#include <cstdlib>
#include <filesystem>

#include "platform/storage/file_manager.h"

namespace dulm {

static std::string newFolder() {
    std::string name = std::filesystem::temp_directory_path() / "dulm-home-XXXXXX";
    // Writes the unique name over the six X's in place.
    if (!::mkdtemp(name.data())) fail("no temporary folder for a test");
    return name;
}

TemporaryHome::TemporaryHome() : path(newFolder()) { NSFileManager::defaultManager().setHomeFolder(path); }

TemporaryHome::~TemporaryHome() {
    std::error_code ignored;
    std::filesystem::remove_all(path, ignored);
}

}  // namespace dulm
