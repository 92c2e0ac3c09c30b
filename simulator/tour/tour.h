#pragma once
#include <functional>
#include <optional>
#include <string>

namespace dulm {

struct TourSetting {
    std::function<void(const std::string&)> say;
    std::function<bool()> isCalledOff;
    std::optional<std::string> screenshots;  // the folder for a picture of every screen on the way
};

namespace tour {
inline constexpr const char* wearersHost = "wearer.test";  // has to lead to where the watch's wearer is played
}

/// Goes through all that the phone does, as its user would, and says what it has seen. Ends at the first stop that fails. On the
/// main thread of a phone that has been launched, outside any job.
bool takeTour(const TourSetting& setting);

}  // namespace dulm
