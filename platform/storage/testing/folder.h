#pragma once
#include <string>

namespace dulm {

/// An empty folder for as long as it lives: the home of a process that a test ends and launches again, for example. (A
/// process in a test has a home of its own anyway; it vanishes with the process.)
class TemporaryFolder {
public:
    TemporaryFolder();
    ~TemporaryFolder();
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;
    const std::string path;
};

}  // namespace dulm
