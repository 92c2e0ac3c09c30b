#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace net {

/// The switches ("--name=value") that change how parts of the network stack behave. The application gives none.
class ProcessCommandLine {
public:
    /// Once for each process; false, and nothing changes, when it has been done.
    static bool Init(const std::vector<std::string>& arguments);
    static const ProcessCommandLine* Current();  // null before that
    static bool IsInitialized() { return Current() != nullptr; }

    const std::string& Program() const { return program_; }
    bool HasSwitchNamed(std::string_view name) const { return switches_.count(name) > 0; }
    std::string SwitchValue(std::string_view name) const;         // empty when it isn't there
    std::string SwitchValueIfAscii(std::string_view name) const;  // or isn't ASCII

private:
    std::string program_;
    std::map<std::string, std::string, std::less<>> switches_;
};

}  // namespace net
