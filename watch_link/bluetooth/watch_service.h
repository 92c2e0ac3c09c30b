#pragma once

namespace dulm {

// The watch's service over Bluetooth and its characteristics, as both sides know them. "Outgoing" and "incoming" are seen
// from whoever offers the service.
namespace watchService {
inline constexpr const char* service = "675465da-ff3e-c5b7-1266-c58586f77889";
inline constexpr const char* outgoing = "280adb07-4033-40c4-b2c0-8a3c75df4165";
inline constexpr const char* incoming = "07b18b65-9076-4050-a754-21adc1e12422";
inline constexpr const char* reset = "0eb6f3c9-df9c-4679-bcae-06ba51f7920f";      // opens the link; holds the packet size as text
inline constexpr const char* reconnect = "ffeddd90-74bc-11e4-82f8-0800200c9a66";  // tells "reconnect"
inline constexpr const char* pairingConfirmation = "1699e0b2-357c-4c98-8007-7a50b5b3e771";
inline constexpr const char* decommission = "65bbb4b0-c1c7-11e4-8dfc-aa07a5b093db";
}  // namespace watchService

}  // namespace dulm
