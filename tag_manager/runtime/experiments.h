#pragma once
#include "messages/tag_manager/serving.proto.h"
#include "tag_manager/data_layer/data_layer.h"

namespace dulm::TAGExperimentMacroHelper {

/// Sets the data layer up for an experiment that came with a container: clears keys, pushes maps, and draws random variables. The caller
/// holds pushes. May raise as any push does.
void handleExperimentSupplemental(TAGDataLayer& dataLayer, const TAGPSupplemental& supplemental, TAGWorkBudget& budget);

}  // namespace dulm::TAGExperimentMacroHelper
