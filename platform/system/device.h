#pragma once
#include <string>

#include "platform/dispatch/process.h"

namespace dulm {

/// What the phone is. Everybody reads it here, so that a test or a user can say otherwise: `UIDevice::current().systemVersion
/// = "8.1";` before whoever cares is made. (Language, region and time zone: platform/text/locale.h.)
class UIDevice : public NSObject {
public:
    static UIDevice& current() { return shared<UIDevice>(); }

    enum Idiom { Phone = 0, Pad = 1 };
    std::string name = "Phone";
    std::string model = "iPhone";
    std::string machine = "iPhone7,2";
    std::string systemName = "iPhone OS";
    std::string systemVersion = "8.4";
    Idiom idiom = Phone;
    double screenWidth = 375, screenHeight = 667;  // in points, upright
    double screenScale = 2;
    std::optional<double> screenNativeScale;  // pixels a point, where the display is zoomed
    std::string identifierForVendor = "5B1F7C52-0000-4000-8000-000000000001";

    /// Compares part by part: "8.10" comes after "8.9".
    bool systemVersionIsAtLeast(const std::string& version) const;
};

}  // namespace dulm
