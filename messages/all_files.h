#pragma once
#include <vector>

#include "message_runtime/descriptor.h"

namespace dulm {

/// The tables of every definition file, for tools and tests (library messages_all). Whoever calls this has the whole
/// vocabulary in the program.
std::vector<const PBFile*> allMessageFiles();

}  // namespace dulm
