#pragma once
#include "messages/tag_manager/serving.proto.h"
#include "tag_manager/runtime/expanded_resource.h"

namespace dulm::TAGResourceUtil {

/// What a message that holds a container has to be parsed with: without it, lists and maps have no members.
const PBExtensionRegistry& extensionRegistry();

/// Raises "InvalidResourceException", after logging why, for a position outside its list, a value that holds itself, and values that
/// nest deeper or unfold to more than any real container does.
std::shared_ptr<TAGExpandedResource> expandResource(const TAGPResource& resource);

}  // namespace dulm::TAGResourceUtil
