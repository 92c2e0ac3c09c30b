#pragma once
#include <functional>
#include <string>

namespace dulm {

/// Goes through all that the running phone does, as its user would, and tells in plain words what it sees. Answers whether all of it
/// worked. Call it on the phone's main thread, outside any job, once the application is launched: it runs the main loop while it waits.
bool takeTour(const std::function<void(const std::string&)>& say);

}  // namespace dulm
