#pragma once
#include "platform/storage/kept_file.h"
#include "platform/url/request.h"

namespace dulm {

/// Keeps the dictionaries against which servers compress their answers (SDCH), by host and as they came, headers and all. A dictionary has
/// two names, both from its digest: the phone offers it by one, the server says by the other which it has used. May be used on any thread.
class JEUSdchDictionaryManager : public NSObject {
public:
    struct Hashes {
        std::string client, server;
    };
    static JEUSdchDictionaryManager& sharedSdchDictManager() { return shared<JEUSdchDictionaryManager>(); }
    JEUSdchDictionaryManager();

    void fetchDictionariesForHTTPResponse(const NSHTTPURLResponse& response);  // those that it announces
    void fetchDictionaryAtURL(const NSURL& url);                               // always by HTTPS; kept only if it is what its name says
    static Hashes clientAndServerHashesForData(const Data& dictionary);
    void addMappingFromClientHash(const std::string& clientHash, const std::string& serverHash);
    void saveDictionary(const Data& dictionary, const std::string& name, const std::string& host);

    static std::optional<std::string> pathForDictionary(const std::string& name, const std::string& host);  // none for a host like ".."
    std::optional<Data> dictionaryForServerHash(const std::string& serverHash, const std::string& host);
    std::vector<std::string> namesOfAvailableDictionariesForHost(const std::string& host);

private:
    void didMake() override;
    void keepFetchedDictionary(const Data& dictionary, const NSURL& url);

    const QueueRef dispatchQueue_ = Queue::serial("SDCH dictionaries");  // owns what follows, and the files
    Dictionary serverClientMap_;
    std::map<std::string, std::vector<std::string>> availableDictionaries_;  // by host
    std::string lastDictionaryId_;
    std::optional<Data> lastDictionary_;
    KeptFile serverClientMapFile_;
};

}  // namespace dulm
