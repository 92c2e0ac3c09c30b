#pragma once
#include "foundation/async/typed_promise.h"

namespace dulm {

// What the application itself asks of the maker's host of static files. Answers come on the main queue.

/// Calls with the address of a newer version when this one is no longer supported, as long as the process lives: it asks once a day, and
/// until there is an answer.
void whenUpdateIsRequired(std::function<void(const std::string& url)> required);

/// None when the host hasn't got it, or sends other bytes than those that the digest names.
Promise<std::optional<Data>> downloadAsset(const std::string& digest);

}  // namespace dulm
