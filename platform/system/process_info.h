#pragma once
#include <optional>
#include <string>
#include <vector>

namespace dulm {

std::string processName();  // "dulm", whatever the file is called: it stands in every log line
int processId();
int userId();
size_t pageSize();
std::optional<std::string> environmentVariable(const std::string& name);

/// The functions that led here, innermost first, a line each.
std::vector<std::string> callStackSymbols();

}  // namespace dulm
