#pragma once

namespace dulm {

/// Those that `NSFileManager::setAside` has kept. To be called when a person goes: nobody can tell whose things they hold.
void removeDamagedFiles();

}  // namespace dulm
