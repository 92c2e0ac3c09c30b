#pragma once
#include <string>

namespace dulm {

/// Stops the program: something is wrong in the code itself, and going on would spoil data.
[[noreturn]] void fail(const std::string& what);

/// A fault that the program survives, such as an exception that left a queued job. Goes to standard error until
/// somebody sets a listener, as a test's world does: there it fails the test, unless it was expected.
void complain(const std::string& what);
void setComplaintListener(void (*listener)(const std::string& what));  // null: standard error again

}  // namespace dulm
