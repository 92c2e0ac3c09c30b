#include "voice/relay/voice_module.h"

#include "phone_sources/notifications_controller.h"
#include "voice/relay/actions_manager.h"
#include "voice/relay/text_search_listener.h"
#include "voice/relay/voice_search_listener.h"
#include "voice/search/domain_manager.h"
#include "voice/search/search_query.h"
#include "watch_link/rpc/rpc_dispatcher.h"

namespace dulm {
namespace {

class SearchForOthers : public NSObject, public JEUAccountSearch, public BXEQueryOpener {
public:
    std::shared_ptr<NSObject> makeActionsManager() override { return make<BXESearchActionsManager>(); }
    std::string quembaSearchBaseURLString() override { return JEUSearchDomainManager::sharedInstance()->quembaSearchBaseURLString(); }
    std::string quembaSearchHost() override { return JEUSearchDomainManager::sharedInstance()->quembaSearchHost(); }
    void fetchSearchDomainCheckWithHost(const std::string& host, ResultCallback<JEUSearchDomainManager::Response> completion) override {
        JEUSearchDomainManager::sharedInstance()->fetchSearchDomainCheckWithHost(host, nullptr, std::move(completion));
    }

    void openQuery(const std::string& query) override {
        if (const NSURL url = JEUSearchQuery::searchQueryWithQueryString(query)->queryURL())
            UIApplication::sharedApplication().openURL(url.absoluteString());
    }
};

}  // namespace

template <class Listener>
static void answerCalls(std::initializer_list<const char*> actions) {
    for (auto* action : actions)
        BXRRpcDispatcher::sharedInstance().answer(action, [](const BXRRpcCall& call) { call.passTo(serviceInstance<Listener>()); });
}

void JEUVoiceModule::configure() {
    bindSingleton<BXEVoiceSearchListener>();
    bindSingleton<BXETextSearchListener>();
    JEUSearchQuery::allowInArchives();
    bindSingleton<JEUSearchDomainManager>();
    answerCalls<BXEVoiceSearchListener>({voice_protocol::voiceAction, voice_protocol::latencyAction});
    answerCalls<BXETextSearchListener>({textSearchAction});
    const auto search = make<SearchForOthers>();
    bindObject<JEUAccountSearch>(search);
    bindObject<BXEQueryOpener>(search);
}

void startListeningToQueries() { serviceInstance<BXEVoiceSearchListener>(); }

}  // namespace dulm
