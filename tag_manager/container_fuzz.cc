// The input chooses a container (macros, predicates, tags and rules over a few names, so that they meet), spoils some of its
// positions and bytes, and chooses what is pushed. Nothing may crash or hang, and what is saved must be a version that works.
#include "tag_manager/testing/tag_world.h"

using namespace dulm;
using services::ContainerWriter;

namespace {

constexpr const char* names[] = {"a", "b", "c", "event"};
constexpr const char* macros[] = {"_c", "_v", "_e", "_enc", "_hsh", "_jn", "_r", "_reg", "_btcr", "_func", "_t", "_eq"};
constexpr const char* predicates[] = {"_cn", "_ew", "_eq", "_re", "_sw", "_ge", "_lt"};
constexpr const char* tags[] = {"_img", "_dlw", "_ta", "_func"};
constexpr const char* keys[] = {"arg0",
                                "arg1",
                                "value",
                                "name",
                                "url",
                                "min",
                                "max",
                                "group",
                                "escape",
                                "item_separator",
                                "input_format",
                                "output_format",
                                "algorithm",
                                "additional_params",
                                "push_after_evaluate",
                                "not_default_macro",
                                "unrepeatable",
                                "conversion_id",
                                "clear_data_layer_prefix",
                                "function_call_macro_name",
                                "enable_ecommerce",
                                "track_transaction",
                                "ecommerce_use_data_layer",
                                "ecommerce_macro_data",
                                "analytics_fields"};
// Several of these sit at an edge: "1e999" is beyond a double, "99999999999999999999d" starts with
// digits beyond 64 bits, and "(a*)*b" against the long run of a's is the classic pattern that
// makes a backtracking matcher take exponential time.
constexpr const char* texts[] = {"",
                                 "a",
                                 "b",
                                 "a.b",
                                 "event",
                                 "bvk",
                                 "lifetime",
                                 "bvk.url",
                                 "99999999999999999999d",
                                 "1e999",
                                 "-1e300",
                                 "(a*)*b",
                                 "(a)|b",
                                 "aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa",
                                 "base16",
                                 "base64",
                                 "backslash",
                                 "url",
                                 "x:?referrer=conv%3Da",
                                 "ecommerce",
                                 "impressions",
                                 "purchase",
                                 "products",
                                 "actionField",
                                 "dimension99999999999",
                                 "transactionId",
                                 "transactionProducts",
                                 "name",
                                 "quantity"};

// Turns the input into decisions, read byte by byte from the front, so the same input makes the
// same choices. Nested maps and lists are held in by a depth that falls with each level.
class Choices {
public:
    explicit Choices(std::string_view input) : input_(input) {}

    // Past the end each byte reads as 0, which means no more entries in a map and a plain text as
    // a value, so a short input still comes to an end.
    uint8_t byte() { return at_ < input_.size() ? input_[at_++] : 0; }
    // The bound must not be 0, and with a bound above 256 the upper outcomes would be out of
    // reach.
    size_t below(size_t bound) { return byte() % bound; }
    template <size_t count>
    std::string oneOf(const char* const (&words)[count]) {
        return words[below(count)];
    }

    int64_t number() {
        const uint64_t bits = byte();
        // The shift reaches all magnitudes and both signs with two bytes: 1 and 63 give the lowest
        // int64, and 3 and 62 give -2^62.
        return int64_t(bits << below(64));
    }

    std::string text() {
        // Seven of eight byte values take a word from the table, since random characters would
        // seldom make one that means something. The rest make up to 23 characters.
        if (below(8) < 7) return oneOf(texts);
        std::string made(below(24), ' ');
        // Staying below 128 keeps the text valid UTF-8, though control characters and NUL can
        // occur.
        for (char& character : made) character = char(byte() & 127);
        return made;
    }

    Dictionary map(int depth, bool inContainer) {
        Dictionary entries;
        for (size_t count = below(4); count > 0; --count) {
            const std::string key = text();
            // A key that is drawn twice keeps its last value, so the map can end up with fewer
            // entries than count.
            entries[key] = value(depth - 1, inContainer);
        }
        return entries;
    }

    Value value(int depth, bool inContainer) {
        // At depth 0 only kinds 0 to 5 are left, which hold no members; this is what ends the
        // recursion.
        const size_t kind = below(depth > 0 ? 9 : 6);
        if (kind == 0 || kind == 1) return text();
        if (kind == 2) return number();
        if (kind == 3) return below(2) == 0;
        // Outside a container there are no macros to refer to, so kinds 4 and 5 become null and a
        // number far beyond int64 instead.
        if (kind < 6 && !inContainer) return kind == 4 ? Value() : Value(1e300);
        if (kind == 4) return ContainerWriter::macro(oneOf(names));
        if (kind == 5) return ContainerWriter::macro(oneOf(names), {TAGPValue_Escaping::EscapeUri});
        if (kind == 6) return map(depth, inContainer);
        Array members(below(4));
        for (auto& member : members) member = value(depth - 1, inContainer);
        // Kind 8 is a joined value inside a container; outside one it is a plain list, like kind
        // 7.
        return kind == 7 || !inContainer ? Value(members) : ContainerWriter::joined(members);
    }

    Dictionary properties() {
        // An initializer list in braces is evaluated from left to right, so the bytes are used in
        // a fixed order. The four keys also occur in the table of keys, so the loop below can
        // replace these entries.
        Dictionary all{{"arg0", value(2, true)}, {"arg1", value(0, true)}, {"value", value(3, true)}, {"name", text()}};
        for (size_t count = below(4); count > 0; --count) {
            const std::string key = oneOf(keys);
            all[key] = value(3, true);
        }
        return all;
    }

private:
    std::string_view input_;
    size_t at_ = 0;
};

std::shared_ptr<TAGPSupplemental> chosenExperiment(Choices& choose) {
    const auto random = make<TAGPDzExperimentRandom>();
    random->setKey(choose.text());
    // Nothing puts the two bounds in order or keeps the lifetime positive, so an empty range and a
    // negative lifetime are among the cases.
    random->setMinRandom(choose.number());
    random->setMaxRandom(choose.number());
    random->setLifetimeInMilliseconds(choose.number());
    const auto supplemental = make<TAGPSupplemental>();
    supplemental->setName("dzExperiment:");
    supplemental->experimentSupplemental()->experimentRandomArray().add(random);
    supplemental->experimentSupplemental()->valueToPushArray().add(TAGTypes::objectToValue(choose.map(2, false)));
    return supplemental;
}

std::string chosenReply(Choices& choose) {
    ContainerWriter container("chosen");
    for (size_t count = choose.below(12); count > 0; --count) {
        // Drawn into variables first, because the order in which a call's arguments are evaluated
        // isn't fixed, and the same input must make the same container.
        const std::string name = choose.oneOf(names);
        const std::string function = choose.oneOf(macros);
        const int32_t macro = container.addMacro(name, function, choose.properties());
        // About half of the macros get no rule here.
        if (choose.below(2)) continue;
        ContainerWriter::Rule rule{.addMacros = {macro}};
        const std::string predicate = choose.oneOf(predicates);
        if (choose.below(2)) rule.unless = {container.addPredicate(predicate, choose.properties())};
        const std::string tag = choose.oneOf(tags);
        rule.addTags = {container.addTag(tag, choose.properties())};
        container.addRule(rule);
    }
    for (auto&& value : container.resource->valueArray()) {
        const auto links = value->getExistingExtension(TAGPServingValue::ext());
        // Adds a link of -128 to 127 that may point nowhere. The test is for 31 and not for 0, so
        // that an input that has run out spoils nothing.
        if (links && choose.below(32) == 31) links->listItemArray().add(int8_t(choose.byte()));
    }
    const auto reply = make<TAGPSupplementedResource>();
    reply->setResource(container.resource);
    if (choose.below(4) == 3) reply->supplementalArray().add(chosenExperiment(choose));
    std::string bytes = reply->data().string();
    // Only 5, 6 and 7 enter the loop, for one to three replaced bytes; with the other five
    // outcomes the reply stays whole.
    for (size_t count = choose.below(8); count > 4; --count) {
        // Scales the byte to the length, so the position is always inside: with 100 bytes, 255
        // gives 25500 / 256 = 99.
        const size_t at = choose.byte() * bytes.size() / 256;
        bytes[at] = char(choose.byte());
    }
    return bytes;
}

// Remembers only the latest answer, so after a refresh it tells about that refresh and not about
// the first load.
struct Outcome : TAGContainerCallback {
    bool wasAccepted = false;
    void containerRefreshSuccess(const Container&, TAGRefreshType) override { wasAccepted = true; }
    void containerRefreshFailure(const Container&, TAGRefreshFailure, TAGRefreshType) override { wasAccepted = false; }
};

void use(TAGContainer& container, Choices& choose) {
    for (size_t count = 1 + choose.below(3); count > 0; --count) {
        Dictionary update = choose.map(4, false);
        // Set after the map is chosen, so that every push is an event of the same name, whatever
        // the map held under that key.
        update["event"] = "a";
        try {
            TAGManager::instance()->dataLayer()->push(update);
        } catch (const NSException& exception) {
            // A container that keeps pushing to itself may be stopped with this exception. Any
            // other goes on up and ends the run as a finding.
            if (exception.name() != "TAGListenerPushLoop") throw;
        }
        for (const char* name : names) container.int64ForKey(name);
    }
}

}  // namespace

// Loads a known good version, offers the chosen reply as a refresh and uses the container, then
// relaunches without a network to see which version was kept. An accepted reply must survive the
// relaunch, and after a refused one "good" must still be there.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(bytes), size);
    Choices choose(input);
    TagWorld world;
    auto beSilent = [] {
        TAGLog::setLogger(nullptr);
        TAGLog::logger()->setLogLevel(TAGLogger::None);
    };
    beSilent();
    world.publish(ContainerWriter("good"));
    const auto outcome = std::make_shared<Outcome>();
    auto container = TAGManager::instance()->openContainerById(world.id, outcome);
    world.run(1s);

    // One first byte in eight makes the rest of the input the reply itself. An empty input reads
    // as 0 and never gets there, so substr(1) stays within bounds. The same bytes then also steer
    // use().
    const std::string reply = choose.below(8) == 7 ? std::string(input.substr(1)) : chosenReply(choose);
    world.network->on(hosts::https(hosts::tagManager, "/r"), [&](auto&) { return ServerAnswer{.body = reply}; });
    container->refresh();
    world.run(1s);
    use(*container, choose);
    const std::string expected = outcome->wasAccepted ? container->resourceVersion() : "good";
    // For an accepted reply this compares the version with itself, so it only bites after a
    // refusal. What it expects is tested again after the relaunch.
    if (container->resourceVersion() != expected) fail("a version that was refused is in use");

    container = nullptr;
    world.relaunch();
    beSilent();
    // With every request failing, the container that is opened next can only come from what was
    // saved.
    world.network->failOn("https://", NSURLErrorNotConnectedToInternet);
    container = world.open();
    if (container->isDefault() || container->resourceVersion() != expected) fail("the last good version is lost");
    for (const auto& complaint : world.complaints()) fail(complaint);
    return 0;
}
