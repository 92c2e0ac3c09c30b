#pragma once

namespace dulm {

/// What the first launch of a version has to do about what the one before has left. Does nothing at other launches.
void performUpgradeTasks();
void updateNumberOfLaunchesOfCurrentVersion();

}  // namespace dulm
