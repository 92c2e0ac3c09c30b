#pragma once
#include "simulator/watch/apps/app.h"
#include "simulator/watch/apps/sound.h"
#include "simulator/watch/bundle.h"

namespace dulm::watch {

/// Asks the phone, and shows what comes of it; after half a minute without an answer it gives up.
///
///     "speak"     a search; "dictate" wants only the words. The wearer hums for a second, at 440 Hz or so many "hertz"; 0 is silence
///     "type"      a search for that "text"; without one, the next of a few, some of which make the answer offer an action
///     "confirm"   agrees to the action that the last answer offers
///
/// Reports the "state" (idle, asking, answered, failed, confirming, done), how many "partials" came, the "words", the "answer", whether it
/// "offers" an action, and the phone's "error".
class Voice : public App {
public:
    explicit Voice(const std::shared_ptr<DataStore>& store) : App(store, "voice") {}

    bool act(const std::string& deed, const Value& details) override;
    void called(const std::string& action, const Data& payload) override;
    void lost() override;
    Value report() const override { return shown_; }

private:
    void begin();
    void awaitAnswer(const char* state);
    void speak(int32_t command, double hertz);
    void sendSound();
    void type(const std::string& text);
    void confirm();
    void command(int32_t command, Bundle fields = {});
    void hearReply(const Bundle& reply);
    void hearTypedAnswer(const Bundle& reply);
    void showResults(const Data& response);
    void end(const char* state, const std::string& why);

    int queries_ = 0;
    size_t typed_ = 0;  // without being told what
    std::string requestId_;
    Dictionary shown_{{"state", "idle"}};
    Data offeredAction_;
    Data unsentSound_;
    std::shared_ptr<Timer> microphone_, patience_;
};

}  // namespace dulm::watch
