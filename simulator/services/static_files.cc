/*
 * Keeps files in memory by path and serves them to GET requests, with a tag made from their bytes
 * so that a client can ask whether its copy still holds.
 */
#include "simulator/services/static_files.h"

#include "foundation/config/hosts.h"
#include "platform/base/encoding.h"
#include "platform/system/security.h"

namespace dulm::services {

// Putting a path again replaces the file and starts its count from zero.
void StaticFiles::put(const std::string& path, std::string bytes, std::string type) { files_[path] = {std::move(bytes), std::move(type)}; }

bool StaticFiles::serves(const Request& request) const { return request.host == hosts::staticFiles; }

ServerAnswer StaticFiles::answer(const Request& request) {
    if (request.method != "GET") return textAnswer(405, "Files can only be fetched.");
    const auto found = files_.find(request.path);
    if (found == files_.end()) return textAnswer(404, "There is no such file.");
    File& file = found->second;
    const std::string tag = '"' + lowercaseHex(sha1(file.bytes)) + '"';
    // Only an exact match, quotes included, gives 304, and that isn't counted as sent.
    if (request.fields.value("If-None-Match") == tag) return {.status = 304, .fields = {{"ETag", tag}}};
    ++file.timesSent;
    return {.fields = {{"Content-Type", file.type}, {"ETag", tag}}, .body = file.bytes};
}

Value StaticFiles::report() const {
    Dictionary counts;
    for (const auto& [path, file] : files_) counts[path] = file.timesSent;
    return counts;
}

}  // namespace dulm::services
