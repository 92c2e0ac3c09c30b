#pragma once
#include <string>

namespace dulm {

/// Gives the running process an empty home folder, and removes it in the end.
class TemporaryHome {
public:
    TemporaryHome();
    ~TemporaryHome();
    TemporaryHome(const TemporaryHome&) = delete;
    TemporaryHome& operator=(const TemporaryHome&) = delete;
    const std::string path;
};

}  // namespace dulm
