#pragma once
#include "fetcher/session/session_fetcher.h"

namespace dulm {

// What the maker's static host serves for faces and packages: how it is fetched, and how its JSON is read. That JSON is a stranger's.

/// The file at that path below the folder, whose address ends in "/". The path may hold names that the watch or a host has chosen: all
/// of it counts as the names of folders and a file. None when it would leave the folder.
NSURL hostedFileURL(const NSURL& folder, const std::string& path);

/// Runs the fetcher in a background session. What it brings may be installed on the watch: so an address that
/// isn't https is an error, and so is an empty body. The completion comes later, on the main queue.
void fetchHostedFile(const std::shared_ptr<BVKSessionFetcher>& fetcher, std::function<void(const Result<Data>&)> completion);

/// ASCII letters, digits, "_" and ".", at least one: it may stand in a file's name and in an item's path.
bool isPackageName(const Value& name);

std::string textIn(const Value& json);                // empty for anything but a text
std::vector<std::string> textsIn(const Value& json);  // of an array, without its other members

}  // namespace dulm
