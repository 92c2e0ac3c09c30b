#pragma once
#include "tag_manager/runtime/expanded_resource.h"

namespace dulm::TAGSerialization {

// Default containers that are written by hand: a dictionary from the name of a macro to its constant value. Anything but a dictionary
// gives a container without macros. Lists, dates, bytes and nulls raise "NotSupportedException".

std::shared_ptr<TAGExpandedResource> expandedResourceFromDeserializedObject(const Value& object);
std::shared_ptr<TAGExpandedResource> expandResourceFromData(const Data& json);

}  // namespace dulm::TAGSerialization
