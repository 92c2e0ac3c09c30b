#pragma once
#include "ui/kit/core/color_group.h"

namespace dulm {

/// The kit's colours, as designed. For color_group.cc only.
struct ColorPalette {
    static constexpr size_t mostTones = 14, tints = 10;
    struct Tones {
        std::array<BWLColorRGBA, mostTones> table;
        size_t count;
    };
    /// Black or white, so strong that a text in it is easy to read on the group's own colours. Left out: as on the regular tone.
    struct Shade {
        double white = 0, alpha = -1;
    };
    struct BodyText {
        Shade text, onLightest, onLighter, onRegular, onDarker, onAccent, light;
    };

    const char* name;
    Tones tones;
    BodyText bodyText;
};

extern const std::array<ColorPalette, 22> colorPalettes;  // in the order of their ids

}  // namespace dulm
