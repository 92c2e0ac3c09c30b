#pragma once
#include "platform/base/date.h"

/// What hits say about the phone, and the numbers that are made of its ids. For any thread.
namespace dulm::DZWHitUtil {

std::string userAgentString(std::string_view product, std::string_view version);
std::string systemLanguage();  // in lower case, like the country
std::string systemCountry();
std::string deviceModelVersion();
std::string systemScreenResolution();  // in pixels, as the phone is held
inline std::string systemScreenColorDepth() { return "24-bit"; }

int64_t millisecondsElapsedFrom(Date from, Date to);
uint32_t dzHash(std::string_view text);  // decides which clients are in a sample; the service computes the same
std::string generateClientId();
std::string hashIdfa(std::string_view idfa, std::string_view clientId);

}  // namespace dulm::DZWHitUtil
