#pragma once
#include <cstdint>

#include "platform/text/locale.h"

namespace dulm {

/// "38%" for 0.375, as the locale writes it.
std::string percentText(double fraction, const NSLocale& locale = NSLocale::currentLocale());
/// The size of a file, counted in thousands: "12 bytes", "750 KB", "1.5 MB", "2.25 GB".
std::string byteCountText(uint64_t bytes, const NSLocale& locale = NSLocale::currentLocale());

}  // namespace dulm
