#pragma once
#include "message_runtime/generated_message.h"

namespace dulm {

// The tag manager's copy of the runtime: the same code, the same bytes. What differs:
//
// - Its classes derive from TAGPBGeneratedMessage. As with any two classes, a message of one copy can't be merged into, compared
//   with or extended by one of the other.
// - An array of messages takes null, which is written as an empty message.
// - A text loses the byte order mark that it begins with.
// - Arrays name their exceptions TAGPB…, and an array whose delegate is a message that doesn't hold it raises.
//
// A definition file belongs to it when its class prefix begins with TAGP.

class TAGPBGeneratedMessage : public PBGeneratedMessage {
public:
    using PBGeneratedMessage::PBGeneratedMessage;
};

class TAGPBMutableArray : public PBMutableArray {
public:
    explicit TAGPBMutableArray(Elements elements = {}) : PBMutableArray(std::move(elements), PBCopy::TagManager) {}
};

using TAGPBExtensionField = PBExtensionField;
using TAGPBExtensionRegistry = PBExtensionRegistry;
using TAGPBUnknownFieldSet = PBUnknownFieldSet;

}  // namespace dulm
