#pragma once
#include "voice/relay/text_search_listener.h"
#include "voice/relay/voice_search_listener.h"

namespace dulm {

/// Gets the watch's calls that the link doesn't answer itself, and takes each to its listener. Lives on the main thread.
class BXEQuembaRPCDispatcher : public NSObject, public BXRRPCServiceListener {
public:
    void handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& action,
                                    const Data& data) override;

private:
    BXRRPCServiceListener* listenerFor(const std::string& action) const;

    const std::shared_ptr<BXEVoiceSearchListener> voiceListener_ = make<BXEVoiceSearchListener>();
    const std::shared_ptr<BXETextSearchListener> textListener_ = make<BXETextSearchListener>();
};

}  // namespace dulm
