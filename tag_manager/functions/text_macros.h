#pragma once
#include "tag_manager/functions/function_call.h"

namespace dulm {

// The macros that make a text of the argument "arg0".

TAGValue TAGEncode(const TAGArguments& arguments);       // from "input_format" to "output_format"
TAGValue TAGHashMacro(const TAGArguments& arguments);    // its digest by "algorithm", in hexadecimal
TAGValue TAGJoinerMacro(const TAGArguments& arguments);  // the members of a list or a map, joined
TAGValue TAGRegexGroup(const TAGArguments& arguments);   // a group of the first match of the pattern "arg1"

}  // namespace dulm
