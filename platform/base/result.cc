#include "platform/base/result.h"

namespace dulm {

void throwFailedResultWasRead(const NSError& error) { throw std::logic_error("a failed result was read: " + error.description()); }

}  // namespace dulm
