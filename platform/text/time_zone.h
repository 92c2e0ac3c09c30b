#pragma once
#include <optional>
#include <string>

#include "platform/base/date.h"

namespace dulm {

class NSTimeZone {
public:
    static NSTimeZone defaultTimeZone();                                                // the one in the user's settings
    static std::optional<NSTimeZone> timeZoneWithName(const std::string& name);         // none for an unknown name
    static std::optional<NSTimeZone> timeZoneWithWindowsName(const std::string& name);  // "W. Europe Standard Time"
    static NSTimeZone timeZoneForSecondsFromGMT(int seconds);                           // whole minutes
    static NSTimeZone utc() { return NSTimeZone("UTC"); }

    const std::string& name() const { return name_; }  // "Europe/Zurich"
    int secondsFromGMT(Date date) const;
    friend bool operator==(const NSTimeZone&, const NSTimeZone&) = default;

private:
    explicit NSTimeZone(std::string name) : name_(std::move(name)) {}
    std::string name_;
};

}  // namespace dulm
