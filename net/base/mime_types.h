#pragma once
#include <string>
#include <string_view>

#include "net/runtime/files/file_path.h"

// Media types such as "text/html". What fails leaves its output alone.

namespace net {

bool MimeTypeFromExtension(std::string_view extension, std::string& type);  // without its dot, in any case
bool MimeTypeFromFile(const FilePath& path, std::string& type);

/// Splits "text/html". False unless there are two halves and both are tokens.
bool ParseMimeTypeWithoutParameter(std::string_view text, std::string* top_level_type, std::string* subtype);

/// A word as HTTP knows it: not empty, visible ASCII, no separator.
bool IsHttpToken(std::string_view text);

}  // namespace net
