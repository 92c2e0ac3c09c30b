#pragma once

namespace dulm::watch {

// The link's service and its characteristics, as docs/radio.md lists them.

inline constexpr const char* serviceId = "675465da-ff3e-c5b7-1266-c58586f77889";
inline constexpr const char* fromPhoneId = "280adb07-4033-40c4-b2c0-8a3c75df4165";
inline constexpr const char* toPhoneId = "07b18b65-9076-4050-a754-21adc1e12422";
inline constexpr const char* resetId = "0eb6f3c9-df9c-4679-bcae-06ba51f7920f";
inline constexpr const char* reconnectId = "ffeddd90-74bc-11e4-82f8-0800200c9a66";
inline constexpr const char* confirmationId = "1699e0b2-357c-4c98-8007-7a50b5b3e771";
inline constexpr const char* decommissionId = "65bbb4b0-c1c7-11e4-8dfc-aa07a5b093db";

inline constexpr int attributeHeaderSize = 3;  // what the radio takes of every packet

}  // namespace dulm::watch
