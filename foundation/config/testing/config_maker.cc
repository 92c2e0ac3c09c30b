/*
 * Plays the server of configuration files for tests: puts a certificate among the resources and
 * answers fetches from a table of files.
 */
#include "foundation/config/testing/config_maker.h"

#include "platform/base/text.h"

namespace dulm {

ConfigMaker::ConfigMaker(const ConfigFolder& resources) { resources.write("Dulm.der", Data(certificate())); }

/// "/qv-config/com.quemba.dulm/1.6.10/ANY/Flags.plist" is "ANY/Flags.plist".
std::string ConfigMaker::pathBelowFolder(const std::string& path) {
    const auto parts = split(path, "/");
    // The leading slash makes parts[0] empty, so the folder is parts[1] and what follows the
    // version begins at parts[4].
    return parts.size() < 5 || parts[1] != "qv-config" ? "" : join({parts.begin() + 4, parts.end()}, "/");
}

XNConfigBackgroundUpdater::Fetch ConfigMaker::fetch() {
    return [this](const std::string& url, auto completion) {
        const std::string path = pathBelowFolder(url.substr(url.find("/qv-config")));
        fetched.push_back(path);
        const auto file = files.find(path);
        // A set failure outranks the files; a path that is not in the table answers 404.
        const auto answer = failure               ? Result<Data>(failure)
                            : file == files.end() ? Result<Data>(NSError("com.quemba.HTTPStatus", 404))
                                                  : Result<Data>(Data(file->second));
        // Answers later on the main queue, as a network would, and never before the fetch call has
        // returned.
        mainQueue()->after(100ms, [completion, answer] { completion(answer); });
    };
}

}  // namespace dulm
