/*
 * Makes the User-Agent of hits from a fixed product name and the library's version.
 */
#include "tag_manager/hits/dispatch_util.h"

#include "analytics/hit_util.h"
#include "tag_manager/base/version.h"

namespace dulm {

std::string TAGDispatchUtil::userAgentString() { return DZWHitUtil::userAgentString("QuembaTagManager", TAGLibraryVersion); }

}  // namespace dulm
