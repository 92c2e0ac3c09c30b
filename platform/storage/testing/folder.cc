/*
 * Makes a folder for a test and deletes it with all its content, ignoring errors on the way out.
 */
#include "platform/storage/testing/folder.h"

#include <filesystem>

#include "platform/storage/file_manager.h"

namespace dulm {

TemporaryFolder::TemporaryFolder() : path(makeTemporaryFolder()) {}

TemporaryFolder::~TemporaryFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path, ignored);
}

}  // namespace dulm
