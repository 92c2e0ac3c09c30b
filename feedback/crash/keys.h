#pragma once

/// The keys of the crash reporter's configuration, and of the file that describes a report.
namespace dulm::shunwick_keys {

// Given by the application. It needs a product, a version and a URL; the bundle's own keys stand in for the first two.
inline constexpr const char* serverType = "ShunwickServerType";  // "quemba" or "alternate": how the server calls the fields
inline constexpr const char* productDisplay = "ShunwickProductDisplay";
inline constexpr const char* product = "ShunwickProduct";
inline constexpr const char* version = "ShunwickVersion";
inline constexpr const char* url = "ShunwickURL";
inline constexpr const char* vendor = "ShunwickVendor";
inline constexpr const char* minidumpLocation = "ShunwickMinidumpLocation";  // an environment variable of this name wins
inline constexpr const char* serverParameters = "ShunwickServerParameters";  // a dictionary, sent as it is
inline constexpr const char* reportInterval = "ShunwickReportInterval";      // seconds between two uploads
inline constexpr const char* email = "ShunwickEmail";
inline constexpr const char* comments = "ShunwickComments";

// Added by the reporter.
inline constexpr const char* minidumpDirectory = "MinidumpDir";
inline constexpr const char* minidumpId = "MinidumpID";
inline constexpr const char* processStartTime = "ShunwickProcStartTime";
inline constexpr const char* processUpTime = "ShunwickProcessUpTime";
inline constexpr const char* processCrashTime = "ShunwickProcessCrashTime";
inline constexpr const char* serverParameterPrefix = "ShunwickServerParameterPrefix_";

}  // namespace dulm::shunwick_keys
