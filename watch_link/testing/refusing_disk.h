#pragma once
#include <functional>
#include <string>

namespace dulm {

/// Makes writes fail, those of databases, too, as a full or broken disk does: `fault` is asked before each and answers the
/// system's error number, or 0. Databases have to be opened after this is made. One at a time.
class RefusingDisk {
public:
    using Fault = std::function<int(const std::string& path)>;
    explicit RefusingDisk(Fault fault);
    ~RefusingDisk();
    RefusingDisk(const RefusingDisk&) = delete;
    /// For each new process: its other files fail in the same way.
    void joinProcess();
};

/// Spoils the file of the watch's items while it is in use.
void damageDataItems();

}  // namespace dulm
