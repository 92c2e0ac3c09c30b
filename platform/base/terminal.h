#pragma once
#include <unistd.h>

#include <atomic>
#include <string>

namespace dulm {

/// With a mark in place of each control character but tabs and line ends. What others have written, such as an event's title, would
/// command the terminal that shows it.
std::string forTerminal(const std::string& text);

/// Where `fail` says why the program stops.
inline std::atomic<int> lastWordsGoTo = STDERR_FILENO;

}  // namespace dulm
