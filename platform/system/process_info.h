#pragma once
#include <optional>
#include <string>
#include <vector>

namespace dulm {

std::string processName();  // "dulm", whatever the file is called: it stands in every log line
int processId();
int userId();
std::string userHome();         // $HOME, or what the system's list of users says; empty for somebody without one
std::string usualHomeFolder();  // of this program's files, among the user's data, as $XDG_DATA_HOME and $HOME say
size_t pageSize();
std::optional<std::string> environmentVariable(const std::string& name);

/// Ends the program at once: nobody is told, and nothing is saved. In a simulated world it kills the process, and returns.
void exitProcess(int status);

/// The functions that led here, innermost first, a line each.
std::vector<std::string> callStackSymbols();

}  // namespace dulm
