/*
 * Fetches announced dictionaries, checks them against their names, and hands them out by server
 * hash or lists them by host. A fetched dictionary passes from the main queue through the hash
 * check to the serial queue, which records its mapping and writes its file. Lookups run
 * synchronously on that same queue, so they see the work that was queued before them. The map from
 * server to client hash is kept in a file of its own, apart from the dictionaries.
 */
#include "voice/search/sdch/dictionary_manager.h"

#include "analytics/gateway/analytics.h"
#include "fetcher/session/session_fetcher.h"
#include "foundation/categories/text_additions.h"
#include "foundation/config/file_paths.h"
#include "foundation/web/url_manipulation.h"
#include "platform/base/encoding.h"
#include "platform/system/security.h"

namespace dulm {

// Six bytes make exactly eight characters of Base64, without padding.
constexpr size_t bytesOfADictionaryHash = 6;

// "/sdch/ungWv48B.dct" gives "ungWv48B", and a bare "ungWv48B" stays the same. So an address and a
// hash lead to the same file.
static std::string nameOfDictionary(const std::string& path) {
    const std::string file = lastPathComponent(path);
    const std::string extension = pathExtension(file);
    return extension.empty() ? file : bxr_stringByStrippingSuffix(file, "." + extension);
}

// The system may empty the caches folder, while the map in the library folder stays. A mapping can
// therefore point to a file that is gone, and lookups must cope with that.
static std::optional<std::string> folderOfDictionaries(const std::string& host) {
    const auto folder = pathOfEntry(pathAppending(NSFileManager::defaultManager().cachesFolder(), "sdch"), host);
    return folder ? std::optional(pathAppending(*folder, "secure")) : std::nullopt;
}

// The kept file is given the queue and callbacks that use the map, so both members must stay
// declared before it. Content that isn't a dictionary is refused by returning false.
JEUSdchDictionaryManager::JEUSdchDictionaryManager()
    : serverClientMapFile_(*this, pathAppending(NSFileManager::defaultManager().libraryFolder(), "serverclientmap"),
                           {.takeIn =
                                [this](const Value& saved) {
                                    if (const auto* names = saved.getIf<Dictionary>())
                                        serverClientMap_.insert(names->begin(), names->end());
                                    return saved.getIf<Dictionary>() != nullptr;
                                },
                            .content = [this]() -> Value { return serverClientMap_; },
                            .queue = dispatchQueue_}) {}

void JEUSdchDictionaryManager::didMake() {
    dispatchQueue_->sync([this] { serverClientMapFile_.read(); });
}

std::optional<std::string> JEUSdchDictionaryManager::pathForDictionary(const std::string& name, const std::string& host) {
    const auto folder = folderOfDictionaries(host);
    return folder ? pathOfEntry(*folder, nameOfDictionary(name)) : std::nullopt;
}

// The client hash comes from bytes 0 to 5 of the SHA-256 digest, the server hash from bytes 6 to
// 11. The digest covers the dictionary's own headers as well, so they mustn't be stripped before
// this.
JEUSdchDictionaryManager::Hashes JEUSdchDictionaryManager::clientAndServerHashesForData(const Data& dictionary) {
    const std::string digest = sha256(dictionary.view());
    return {.client = base64FromBytes(digest.substr(0, bytesOfADictionaryHash), Base64::webSafe),
            .server = base64FromBytes(digest.substr(bytesOfADictionaryHash, bytesOfADictionaryHash), Base64::webSafe)};
}

// Fetching

void JEUSdchDictionaryManager::fetchDictionariesForHTTPResponse(const NSHTTPURLResponse& response) {
    const NSURL base = bxr_URLBySettingScheme(bxr_baseURL(response.URL), "https");
    const std::string announced = response.allHeaderFields.value("Get-Dictionary").value_or("");
    // A comma at the end leaves an empty piece, which would resolve to the base address itself and
    // fetch that as a dictionary.
    for (const std::string& reference : componentsSeparatedByWhitespaceAndSeparator(announced, ","))
        if (!reference.empty()) fetchDictionaryAtURL(base.resolve(reference));
}

void JEUSdchDictionaryManager::fetchDictionaryAtURL(const NSURL& anyURL) {
    const NSURL url = bxr_URLBySettingScheme(anyURL, "https");
    // When the manager is gone by the time the answer comes, the answer is dropped. A failed fetch
    // is reported and not repeated here.
    const auto fetched = weakly(this, [this, url](const std::optional<Data>& data, const NSError& error) {
        if (error) return JEUAnalytics::dictionaryFetchFailedForPath(url.absoluteString());
        keepFetchedDictionary(data.value_or(Data()), url);
    });
    mainQueue()->async([url, fetched] { BVKSessionFetcher::fetcherWithURL(url)->beginFetchWithCompletionHandler(fetched); });
}

void JEUSdchDictionaryManager::keepFetchedDictionary(const Data& dictionary, const NSURL& url) {
    const Hashes hashes = clientAndServerHashesForData(dictionary);
    // The name in the address must be the client hash of the bytes that came. On a mismatch
    // neither the mapping nor the file is written.
    if (hashes.client != nameOfDictionary(url.path())) return JEUAnalytics::clientHashFailedForPath(url.absoluteString());
    // Both calls put their work on the serial queue, so the mapping is in place before the file.
    // If writing then fails, a lookup finds the mapping but no file, and returns none.
    addMappingFromClientHash(hashes.client, hashes.server);
    saveDictionary(dictionary, hashes.client, std::string(url.host()));
}

// Keeping

void JEUSdchDictionaryManager::addMappingFromClientHash(const std::string& clientHash, const std::string& serverHash) {
    dispatchQueue_->async(weakly(this, [this, clientHash, serverHash] {
        serverClientMap_[serverHash] = clientHash;
        serverClientMapFile_.saveChange();
    }));
}

void JEUSdchDictionaryManager::saveDictionary(const Data& dictionary, const std::string& name, const std::string& host) {
    dispatchQueue_->async(weakly(this, [this, dictionary, name, host] {
        auto& files = NSFileManager::defaultManager();
        const auto path = pathForDictionary(name, host);
        // The list for this host is forgotten only once the file is written, so that the next
        // request for names reads the folder again and includes the new one.
        if (path && files.makeFolder(parentOfPath(*path)) && files.write(dictionary, *path)) availableDictionaries_.erase(host);
    }));
}

// Finding

std::optional<Data> JEUSdchDictionaryManager::dictionaryForServerHash(const std::string& serverHash, const std::string& host) {
    std::optional<Data> found;
    dispatchQueue_->sync([&] {
        // One dictionary stays in memory, the last that was found. A lookup that fails returns
        // early and leaves it in place for the next call.
        if (serverHash + host != lastDictionaryId_) {
            const auto mapped = serverClientMap_.find(serverHash);
            const auto path = mapped == serverClientMap_.end() ? std::nullopt : pathForDictionary(mapped->second.string(), host);
            if (!path) return;
            const auto bytes = NSFileManager::defaultManager().read(*path);
            if (!bytes) return;
            lastDictionary_ = *bytes;
            lastDictionaryId_ = serverHash + host;
        }
        found = lastDictionary_;
    });
    return found;
}

std::vector<std::string> JEUSdchDictionaryManager::namesOfAvailableDictionariesForHost(const std::string& host) {
    std::vector<std::string> names;
    dispatchQueue_->sync([&] {
        // Only a successful listing is remembered. A host whose folder can't be listed yet is
        // tried again at the next call. The file names are the client hashes, ready to be offered
        // as they are.
        if (!availableDictionaries_.contains(host)) {
            const auto folder = folderOfDictionaries(host);
            if (!folder) return;
            const auto listed = NSFileManager::defaultManager().list(*folder);
            if (!listed) return;
            availableDictionaries_[host] = *listed;
        }
        names = availableDictionaries_[host];
    });
    return names;
}

}  // namespace dulm
