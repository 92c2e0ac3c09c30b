#pragma once
#include "tag_manager/functions/function_call.h"

namespace dulm {

/// The tag that sends hits of the analytics library: its "analytics_fields" as they are, a transaction with its items, or a hit of
/// enhanced e-commerce. It sends everything or, when the data layer's maps are wrong, nothing. From its first firing on, that library
/// logs through the tag manager's logger.
void TAGTravenorAnalytics(TAGDataLayer& dataLayer, const TAGArguments& arguments);

}  // namespace dulm
