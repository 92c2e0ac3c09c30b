#pragma once
#include <cstdint>
#include <string>

// What the stack asks of the machine.

namespace net {

/// The system's text for an error number. For any thread; `errno` stays as it is.
std::string SafeStrerror(int system_error);
/// What an error of this machine is numbered on the phone. Code compares errors by their symbols; a number that is shown or recorded
/// (a log line, "os_error", a histogram) goes through here first.
int PhoneErrorNumber(int system_error);

uint64_t PhysicalMemoryBytes();  // 0 when the system doesn't say

/// False when it isn't set. A name that isn't found is tried in the other case: "http_proxy" finds HTTP_PROXY.
bool GetEnvironmentVariable(const std::string& name, std::string* value);

}  // namespace net
