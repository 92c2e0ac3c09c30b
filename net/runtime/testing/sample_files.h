#pragma once
#include "net/runtime/files/file_util.h"
#include "platform/storage/testing/folder.h"

namespace net {

/// A folder for a test to make files in; it vanishes with them.
class SampleFiles {
public:
    FilePath Path(std::string_view name) const { return FilePath(folder_.path).AppendPathComponent(name); }

    /// With the folders above it.
    FilePath Write(std::string_view name, std::string_view contents = "") const {
        CreateDirectoryPath(Path(name).GetDirName());
        File(Path(name), FileFlagCreateAlways | FileFlagWrite).Write(0, contents.data(), int(contents.size()));
        return Path(name);
    }
    std::string Read(std::string_view name) const {
        std::string contents;
        return ReadFileToString(Path(name), &contents) ? contents : "(can't be read)";
    }

private:
    const dulm::TemporaryFolder folder_;
};

}  // namespace net
