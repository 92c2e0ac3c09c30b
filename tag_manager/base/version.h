#pragma once
#include <cstdint>

namespace dulm {

inline constexpr const char* TAGLibraryVersion = "3.13";
inline constexpr int64_t TAGRuntimeVersionNumber = 97418231;  // tells the container service which functions this phone has

}  // namespace dulm
