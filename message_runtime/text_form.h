#pragma once
#include <string>
#include <string_view>

#include "message_runtime/generated_message.h"

namespace dulm {

// What messages look like to people: a line for each value under the definition's names, messages in braces, what wasn't
// known at the end.

std::string messageTextForm(const PBGeneratedMessage& message, const std::string& indent = "");
/// Reads that form back into the message; comments are left out. What isn't understood raises, with its line. A text shows
/// less than bytes hold: of a real number 6 or 15 digits, and of an unknown fixed number not whether a small one was wide.
void mergeTextForm(PBGeneratedMessage& message, std::string_view text, const PBExtensionRegistry* registry = nullptr);

std::string unknownFieldSetText(const PBUnknownFieldSet& fields, const std::string& indent = "");

void appendEscapedData(std::string_view bytes, std::string& out);   // other than printable ASCII as three octal digits
void appendEscapedString(std::string_view text, std::string& out);  // only quotes, backslashes, tabs and line ends

}  // namespace dulm
