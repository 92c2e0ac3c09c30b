#pragma once
#include <cstdint>
#include <string>

namespace dulm::services {

// The pictures of the store of watch faces, each as the bytes of a PNG file.

struct FaceLook {
    enum Style { Hands, Digits, Rings, Horizon, Orbit, Dots } style;
    uint32_t ground, ink, accent;  // 0xRRGGBB
};

struct FaceMoment {
    int hour = 10, minute = 9;
};

std::string facePreview(const FaceLook& look, bool isRound);
std::string faceInGallery(const FaceLook& look, FaceMoment moment);  // large enough to fill a screen
std::string faceBanner(const FaceLook& look);
std::string watchFrame();  // a nine-patch of the simulated watch's case

}  // namespace dulm::services
