#pragma once
#include "platform/base/data.h"
#include "platform/base/text.h"
#include "platform/dispatch/process.h"

namespace dulm {

enum NSStringEncoding { NSASCIIStringEncoding = 1, NSUTF8StringEncoding = 4, NSISOLatin1StringEncoding = 5 };

/// None when the bytes aren't text in that encoding.
std::optional<std::string> bxr_stringWithEncoding(const Data& data, NSStringEncoding encoding);
inline std::optional<std::string> jeu_UTF8StringValue(const Data& data) { return textFromUtf8(data.view()); }

/// Reads all that an address holds, on the calling thread; none when it can't. Whoever loads URLs sets it:
/// `shared<URLContents>().read = …`.
struct URLContents : NSObject {
    std::function<std::optional<Data>(const std::string& url)> read;
};

/// Waits for a download, but not longer than the time-out. What arrives later is dropped.
std::optional<Data> jeu_dataWithContentsOfURL(const std::string& url, Duration timeout);

}  // namespace dulm
