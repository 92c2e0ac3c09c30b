#pragma once
#include "messages/speech/w6.proto.h"
#include "messages/watch_search/tessaline_search.proto.h"
#include "simulator/services/service.h"
#include "simulator/services/speex_decoder.h"

namespace dulm::services {

/// Recognises nothing, and says so in its answers: it checks the stream, measures the sound and plays a script. Some words it
/// offers to carry out (offered_actions.h). It isn't reached by whole requests like the others, but through a SpeechServer.
class SpeechService : public Service {
public:
    explicit SpeechService(Services& all) : Service(all, "speech") {}

    // The script
    std::string words = "remind me to water the plants";         // what it claims to hear in any sound but silence
    std::shared_ptr<messages::TessalineSearchResponse> results;  // in place of its own
    int32_t failsWithCode = 0;                                   // where the results would come

    struct Query {
        std::string way;  // "TCP" or "HTTP"
        std::shared_ptr<messages::W6Request> opening;
        std::string user;  // the address, where a token came
        std::optional<std::string> typed;
        size_t samplesASecond = 8000, samples = 0, waves = 0;
        int loudest = 0;
        double hertz() const;
    };
    std::vector<std::shared_ptr<Query>> queries;
    std::function<void(std::string_view bytes)> onRequest;  // as it has come

    /// One stream. Use it only while the service is held.
    class Conversation {
    public:
        Conversation(SpeechService& service, std::string way) : service_(service), query_(std::make_shared<Query>(Query{std::move(way)})) {}
        std::string hear(std::string_view bytes);  // gives what it says to that
        bool isOver() const { return isOver_; }

    private:
        void hearRequest(const Data& bytes);
        void open(const std::shared_ptr<messages::W6Request>& request);
        void hearSound(const Data& sound);
        void finish();
        void sayWords(size_t count, bool isFinal);
        void sayResults(const std::string& words);
        void end(int32_t errorCode = 0, const std::string& why = "");
        void say(const messages::W6Response& response);

        SpeechService& service_;
        const std::shared_ptr<Query> query_;
        std::string unread_, unsaid_;
        std::unique_ptr<SpeexDecoder> decoder_ = std::make_unique<SpeexDecoder>();
        bool hasHeardPreface_ = false, waveIsUp_ = false, isOver_ = false;
    };

    bool serves(const Request&) const override { return false; }
    ServerAnswer answer(const Request&) override { return {}; }
    Value report() const override;  // of the last query its "way", "user", "samples" and "hertz"
};

}  // namespace dulm::services
