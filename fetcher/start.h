#pragma once

namespace dulm {

/// To be called once when the program starts: goes on with what the program before it was fetching in the background, and
/// lets the lower libraries read what an address holds.
void startFetching();

}  // namespace dulm
