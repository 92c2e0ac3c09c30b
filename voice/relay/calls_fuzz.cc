/*
 * Lets the fuzzer's bytes drive the voice relay in a simulated world, and calls fail when a
 * promise to the watch is broken. Each act takes its choices and its contents from the same input
 * until nothing is left; then time runs on and the totals are checked. The messages sent to the
 * watch are read whenever a spoken query starts and once at the end, with counts and typed ids
 * kept in between.
 */
#include "messages/link/rpc_request.proto.h"
#include "voice/relay/testing/relay_world.h"

namespace dulm {
namespace {

/// A watch that does what the input says, beside a network and a service that do too. It counts how often each query ends.
class WildWatch {
public:
    explicit WildWatch(std::string_view input) : input_(input) {
        if (byte() % 4 == 0) world_.signIn();
        while (!input_.empty()) doSomething();
        // Gives whatever is still pending time to end, so that background time still held now, or
        // a missing answer, counts as a failure.
        world_.run(11min);
        look();
        if (RelayWorld::backgroundTasks() > 0) fail("a query has kept its background time");
        // Earlier typed queries may stay unanswered, since a newer one can replace them; the last
        // may not.
        if (typed_ > 0 && !typedAnswers_.contains(std::to_string(typed_))) fail("the last typed query has no answer");
    }

private:
    using Bundle = watch::Bundle;

    // Yields 0 at the end of the input, so an act that was begun can still be finished.
    uint8_t byte() { return input_.empty() ? 0 : uint8_t(take(1)[0]); }
    std::string take(size_t count) {
        std::string taken(input_.substr(0, count));
        input_.remove_prefix(taken.size());
        return taken;
    }

    // Takes at least one byte, which is what brings the constructor's loop to its end.
    void doSomething() {
        switch (byte() % 12) {
            case 0:
                return command(byte() % 2 ? 9 : 1);
            case 1:
                return command(3);
            case 2:
            case 3:
                return command(byte() % 29);
            case 4:
                return RelayWorld::hum();
            case 5:
                return RelayWorld::call(
                    "/w6textsearch/run_search",
                    Bundle().add("text-query", format("%d", byte())).add(invocationId, std::to_string(++typed_)).payload());
            case 6:
                return callWithAnything();
            case 7:
                world_.speech->failsWithCode = byte() % 2;
                return;
            case 8:
                return byte() % 2 ? world_.speech.network->resetConnections() : world_.speech.blockStream(byte() % 2 ? ECONNREFUSED : 0);
            default:
                // Up to 255 times 15 ms, so nearly four seconds.
                return world_.run(byte() * 15ms);
        }
    }

    void command(int32_t number) {
        // Commands 1 and 9 start a spoken query, so the count of ends has to begin anew before
        // they are sent.
        if (number == 1 || number == 9) newQuery();
        const char* fields[] = {"2", "10", "8", "other"};
        RelayWorld::command(number,
                            Bundle().add(fields[byte() % 4], Data(take(byte() % 4 * byte()))).add(invocationId, std::string("call")));
    }

    void callWithAnything() {
        const Data payload(take(byte() % 64));
        const auto bundle = dataBundleFromData(payload);
        // Arbitrary bytes can happen to be a start command too. They are parsed here first so that
        // the count stays right; what can't be parsed counts as 0.
        if (const int32_t number = bundle ? valueInBundle(*bundle, "1")->valueInt() : 0; number == 1 || number == 9) newQuery();
        RelayWorld::call("/w6/rpc", payload);
    }

    void newQuery() {
        // Messages already sent belong to the query before, so they must be counted before the
        // reset.
        look();
        ends_ = 0;
    }

    void look() {
        for (const auto& sent : world_.take()) {
            const auto request = sent.message->rpcRequest();
            const Bundle reply(request->data_p());
            const int32_t kind = reply["1"]->valueInt();
            // Results, an error and a transcription each end a spoken query.
            if ((kind == 7 || kind == 8 || kind == 21) && ++ends_ > 1) fail("a spoken query has ended twice");
            if (request->action().starts_with("/w6textsearch") && !typedAnswers_.insert(reply[invocationId]->valueString()).second)
                fail("a typed query has two answers");
        }
    }

    static constexpr const char* invocationId = BXRDataBundleUtil::invocationIdField;
    std::string_view input_;
    RelayWorld world_;
    int ends_ = 0;
    size_t typed_ = 0;
    std::set<std::string> typedAnswers_;
};

}  // namespace
}  // namespace dulm

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    // The constructor does all the work, including the checks.
    const dulm::WildWatch watch({reinterpret_cast<const char*>(bytes), size});
    return 0;
}
